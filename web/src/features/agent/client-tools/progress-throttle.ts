/** Sends at most one message per interval. Of those held back, only the latest is sent. */
export class ProgressThrottle {
  /**
   * Makes the first wait negative, so the first message goes out at once.
   */
  private lastProgressSentAt = -Infinity
  private pendingProgress?: object
  private progressTimer?: ReturnType<typeof setTimeout>
  private readonly send: (message: object) => void
  private readonly intervalMs: number

  constructor(send: (message: object) => void, intervalMs: number) {
    this.send = send
    this.intervalMs = intervalMs
  }

  push(message: object): void {
    this.pendingProgress = message
    // The running timer will send the message just stored.
    if (this.progressTimer !== undefined) return
    // With an interval of 250, last sent at 1000 and now 1100, the wait is 150.
    const wait = this.lastProgressSentAt + this.intervalMs - performance.now()
    if (wait <= 0) this.flush()
    else this.progressTimer = setTimeout(() => this.flush(), wait)
  }

  flush(): void {
    const message = this.pendingProgress
    // Cleared before sending, so nothing goes out twice and the next push starts a new wait.
    clearTimeout(this.progressTimer)
    this.progressTimer = this.pendingProgress = undefined
    if (!message) return
    this.lastProgressSentAt = performance.now()
    this.send(message)
  }
}
