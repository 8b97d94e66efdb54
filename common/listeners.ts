/**
 * A set of listeners where `add` returns an unsubscribe function:
 *
 *     const statusChanged = new Listeners<[status: string]>()
 *     const stop = statusChanged.add((status) => { … })
 *     statusChanged.emit('connected')
 *
 * A listener that throws does not stop the others; its error goes to `onFailure`.
 */
export class Listeners<Args extends unknown[] = []> {
  private readonly all = new Set<{ call: (...args: Args) => void }>()
  private readonly onFailure: (error: unknown) => void

  constructor(onFailure: (error: unknown) => void = (error) => console.error('A listener failed', error)) {
    this.onFailure = onFailure
  }

  get size(): number {
    return this.all.size
  }

  add(listener: (...args: Args) => void): () => void {
    const entry = { call: listener }
    this.all.add(entry)
    return () => {
      this.all.delete(entry)
    }
  }

  emit(...args: Args): void {
    for (const entry of Array.from(this.all)) {
      try {
        entry.call(...args)
      } catch (error) {
        this.onFailure(error)
      }
    }
  }

  clear(): void {
    this.all.clear()
  }
}
