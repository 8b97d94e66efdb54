interface Pending<T> {
  resolve(value: T): void
  reject(error: Error): void
}

/**
 * Requests that wait for a reply, matched by id. Each has a time limit, and a late or unknown reply is ignored.
 *
 *     const reply = pending.wait(id, { limitMs: 15_000, timeoutError, send: () => bridge.send(message) })
 *     bridge.onResponse((message) => pending.resolve(message.id, message))
 */
export class PendingReplies<T> {
  private readonly byId = new Map<string, Pending<T>>()

  /** `send` runs once the reply can be received. If it throws, the request fails with that error. A limit of 0 means none. */
  wait(id: string, options: { limitMs: number; timeoutError: () => Error; send?: () => void }): Promise<T> {
    return new Promise((resolve, reject) => {
      const timeOut = () => this.reject(id, options.timeoutError())
      const timer = options.limitMs > 0 ? setTimeout(timeOut, options.limitMs) : undefined
      const settling =
        <V>(settle: (value: V) => void) =>
        (value: V) => {
          clearTimeout(timer)
          this.byId.delete(id)
          settle(value)
        }
      this.byId.set(id, { resolve: settling(resolve), reject: settling(reject) })
      try {
        options.send?.()
      } catch (error) {
        this.reject(id, error instanceof Error ? error : new Error(String(error)))
      }
    })
  }

  resolve(id: string, value: T): void {
    this.byId.get(id)?.resolve(value)
  }

  reject(id: string, error: Error): void {
    this.byId.get(id)?.reject(error)
  }

  rejectAll(errorFor: (id: string) => Error): void {
    for (const id of Array.from(this.byId.keys())) this.reject(id, errorFor(id))
  }
}
