import { addExpiredSignOutHold } from '@/core/request'

const RETRY_AFTER_MS = 10_000

const failedSaves = new Map<string, () => Promise<boolean>>()
let timer: ReturnType<typeof setTimeout> | undefined

// Without a valid login every attempt would fail, and show its warning again
addExpiredSignOutHold(() => {
  failedSaves.clear()
  return false
})

/**
 * Repeats a failed save when the network returns, and regularly until it resolves to true. A later call with the same
 * key replaces it.
 */
export function retrySaveLater(key: string, save: () => Promise<boolean>): void {
  failedSaves.set(key, save)
  timer ??= setTimeout(retryNow, RETRY_AFTER_MS)
  window.addEventListener('online', retryNow)
}

function retryNow(): void {
  clearTimeout(timer)
  timer = undefined
  const due = Array.from(failedSaves)
  failedSaves.clear()
  for (const [key, save] of due)
    void save().then((isSaved) => isSaved || failedSaves.has(key) || retrySaveLater(key, save))
}
