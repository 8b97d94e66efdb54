/**
 * Runs jobs one at a time, in order. A failing job rejects only its own call.
 *
 *     const writes = new SerialQueue()
 *     await writes.run(() => save(a))
 */
export class SerialQueue {
  private last: Promise<unknown> = Promise.resolve()
  private waiting = 0

  /** The number of running and queued jobs. */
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

  /** Resolves when all jobs queued so far have finished. */
  async idle(): Promise<void> {
    await this.last
  }
}

/** Runs the jobs of each key one at a time, in order: `const inOrder = serialByKey(); await inOrder(id, () => save(a))`. */
export function serialByKey() {
  const queues = new Map<string, SerialQueue>()
  return <T>(key: string, work: () => Promise<T>): Promise<T> => {
    const queue = queues.get(key) ?? new SerialQueue()
    queues.set(key, queue)
    return queue.run(work)
  }
}
