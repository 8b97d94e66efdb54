/** Sends at most one message per interval. Of those held back, only the latest is sent. */
export class ProgressThrottle {
  private lastSentAt = 0
  private pending?: object
  private timer?: ReturnType<typeof setTimeout>
  private readonly send: (message: object) => void
  private readonly intervalMs: number

  constructor(send: (message: object) => void, intervalMs: number) {
    this.send = send
    this.intervalMs = intervalMs
  }

  push(message: object): void {
    this.pending = message
    if (this.timer !== undefined) return
    const wait = this.lastSentAt + this.intervalMs - Date.now()
    if (wait <= 0) this.flush()
    else this.timer = setTimeout(() => this.flush(), wait)
  }

  flush(): void {
    const message = this.pending
    clearTimeout(this.timer)
    this.timer = this.pending = undefined
    if (!message) return
    this.lastSentAt = Date.now()
    this.send(message)
  }
}
