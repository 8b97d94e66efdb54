/**
 * Between a sign-out and the next sign-in no token is refreshed, and a refresh that a sign-out overtook must not
 * sign the doctor back in.
 */
export class SignOutState {
  private signedOut = false
  private count = 0

  get active(): boolean {
    return this.signedOut
  }

  begin(): void {
    this.signedOut = true
    this.count++
  }

  /** The doctor has signed in. */
  end(): void {
    this.signedOut = false
  }

  /** Gives a test that tells whether a sign-out came since. */
  watch(): () => boolean {
    const before = this.count
    return () => this.signedOut || this.count !== before
  }
}
