import { hadNoResponse } from '../errors'

/** Serialises work that uses the same key. Page-wide, because all clients share one database. */
class KeyedLock {
  private readonly last = new Map<string, Promise<unknown>>()
  private readonly failsTogether: (error: unknown) => boolean

  /** Work that waits for other work doesn't start after such an error of that, but fails with it. */
  constructor(failsTogether: (error: unknown) => boolean = () => false) {
    this.failsTogether = failsTogether
  }

  isHeld(key: string): boolean {
    return this.last.has(key)
  }

  run<T>(keys: readonly string[], work: () => Promise<T>): Promise<T> {
    const result = Promise.allSettled(keys.flatMap((key) => this.last.get(key) ?? []))
      .then((earlier) => {
        const failed = earlier.find((one) => one.status === 'rejected' && this.failsTogether(one.reason))
        if (failed?.status === 'rejected') throw failed.reason
        return work()
      })
      .finally(() => {
        for (const key of keys) if (this.last.get(key) === result) this.last.delete(key)
      })
    for (const key of keys) this.last.set(key, result)
    return result
  }
}

/** Held while a row is being sent: nothing goes out twice, and a deletion never overtakes its upload. */
export const recordsInFlight = new KeyedLock()
export const casesInFlight = new KeyedLock()

/**
 * Held while a patient's list is fetched, so that a second listing starts from the first one's watermark. Without a
 * response to the first, the second fails too instead of hanging as long.
 */
export const listings = new KeyedLock(hadNoResponse)
