/**
 * Keeps two windows from generating the same note at once. Without local storage every run gets the lease.
 */
import { getStorage } from '@/core/platform'

const HOLDS_MS = 180_000
const RENEW_AFTER_MS = 45_000

/** A time in the future is as old: the clock was set back after it. */
const ageOf = (time: number) => Math.abs(Date.now() - time)

export interface RunLease {
  /** Called on every event, so the lease of a stalled stream expires. */
  renewRunLease(): void
  release(): void
}

/** Null while another run holds the lease, unless `overrule` is set. */
export function acquireRunLease(documentId: string, runId: string, overrule: boolean): RunLease | null {
  const key = `agui-run-lease:${documentId}`
  const { local } = getStorage()
  const read = () => ignoringErrors(() => local.get(key))?.split(':') ?? []
  let writtenAt = 0
  const write = () => {
    writtenAt = Date.now()
    ignoringErrors(() => local.set(key, `${runId}:${writtenAt}`))
  }
  const isOwn = () => read()[0] === runId
  const release = () => {
    window.removeEventListener('pagehide', release)
    if (isOwn()) ignoringErrors(() => local.remove(key))
  }

  if (!overrule && ageOf(Number(read()[1])) < HOLDS_MS) return null
  write()
  // A run ends with its page, and the next page should not have to wait minutes for it.
  window.addEventListener('pagehide', release)
  return {
    renewRunLease() {
      if (ageOf(writtenAt) >= RENEW_AFTER_MS && isOwn()) write()
    },
    release,
  }
}

function ignoringErrors<T>(access: () => T): T | undefined {
  try {
    return access()
  } catch {
    return undefined
  }
}
