/** Logs the recording calls to the console when enabled. */
export class ScribeTracker {
  private readonly enabled: boolean
  /**
   * Stays empty until `setTransactionId` is called, and is logged with each entry as `session`.
   */
  private transactionId = ''

  constructor(enabled: boolean) {
    this.enabled = enabled
  }

  setTransactionId(id: string): void {
    this.transactionId = id
  }

  addBreadcrumb(category: string, message: string, data: object): void {
    this.write(`${category}: ${message}`, data)
  }

  captureEvent(name: string, data: object): void {
    this.write(name, data)
  }

  /**
   * Both logging methods end here, so `enabled` is checked in one place. A `session` key in `data`
   * replaces the stored id.
   */
  private write(text: string, data: object): void {
    if (this.enabled) console.debug(`[NalvoScribe] ${text}`, { session: this.transactionId, ...data })
  }
}
