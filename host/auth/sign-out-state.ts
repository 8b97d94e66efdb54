/**
 * Blocks token refreshes from a sign-out until the next sign-in. A refresh that was in flight at the sign-out must not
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

  /** Returns a function that tells whether the doctor has signed out since this call. */
  watch(): () => boolean {
    const before = this.count
    return () => this.signedOut || this.count !== before
  }
}
