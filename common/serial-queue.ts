/**
 * Runs work one piece after the other, in the order in which it was given. A failure rejects its own call only.
 *
 *     const writes = new SerialQueue()
 *     await writes.run(() => save(a))
 */
export class SerialQueue {
  private last: Promise<unknown> = Promise.resolve()
  private waiting = 0

  /** How many pieces are running or waiting. */
  get size(): number {
    return this.waiting
  }

  run<T>(work: () => Promise<T>): Promise<T> {
    this.waiting++
    const result = this.last.then(work)
    this.last = result.then(
      () => this.waiting--,
      () => this.waiting--,
    )
    return result
  }

  /** Settles when everything that was given so far has ended. */
  async idle(): Promise<void> {
    await this.last
  }
}
