import type { PersistStorage, StorageValue } from 'zustand/middleware'
import { merged } from './change'

interface StorageArea {
  get: (key: string) => string | null
  /** False if the storage is full. */
  set: (key: string, value: string) => boolean
  remove: (key: string) => void
}

const WRITE_EVERY_MS = 1000

interface ThrottledStorage<S> extends PersistStorage<S> {
  /** Writes the pending state now. */
  flush: () => void
  /** Drops the pending state and stops writing, so that cleared data does not come back. */
  stop: () => void
}

/**
 * Persists a store's state at most once a second, and when the page unloads: serialising a few megabytes takes
 * longer than the gap between two frames of a recording.
 *
 * A failed write, for example to a full storage, does not throw: the state in memory stays, and
 * `onFailure` is called once. `beforeWrite` runs once per write, not once per change.
 */
export function throttledStorage<S extends object>(
  area: () => StorageArea,
  onFailure: (error: unknown) => void,
  beforeWrite: (state: S) => S = (state) => state,
): ThrottledStorage<S> {
  let waiting: { name: string; value: StorageValue<S> } | null = null
  let last: S | null = null
  let timer: ReturnType<typeof setTimeout> | undefined
  let stopped = false
  let failed = false

  const flush = () => {
    clearTimeout(timer)
    timer = undefined
    if (!waiting) return
    const { name, value } = waiting
    waiting = null
    try {
      const text = JSON.stringify({ ...value, state: beforeWrite(value.state) })
      if (!area().set(name, text)) throw new DOMException('The storage is full', 'QuotaExceededError')
    } catch (error) {
      if (!failed) onFailure(error)
      failed = true
    }
  }

  globalThis.addEventListener?.('pagehide', flush)

  return {
    getItem: (name) => {
      try {
        return JSON.parse(area().get(name) ?? 'null') as StorageValue<S> | null
      } catch {
        return null
      }
    },
    setItem: (name, value) => {
      if (stopped || (last && merged(last, value.state) === last)) return
      last = value.state
      waiting = { name, value }
      timer ??= setTimeout(flush, WRITE_EVERY_MS)
    },
    removeItem: (name) => {
      waiting = null
      last = null
      area().remove(name)
    },
    flush,
    stop: () => {
      stopped = true
      waiting = null
      clearTimeout(timer)
    },
  }
}
