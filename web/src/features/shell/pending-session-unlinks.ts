/**
 * Sessions whose link must still be removed from their appointment: the page that recorded them was closed.
 */
import { getStorage } from '@/core/platform'

/**
 * A record counts only if all three IDs are non-empty strings; isPendingUnlink checks this on both
 * reading and adding.
 */
export interface PendingSessionUnlink {
  appointmentId: string
  sessionId: string
  /** The doctor who recorded the session. */
  oid: string
}

const KEY = 'nalvoscribe.pending_session_unlinks'

export function readPendingUnlinks(): PendingSessionUnlink[] {
  try {
    // A missing key reads as an empty list, and text that isn't valid JSON ends in the catch.
    // Malformed entries are dropped one by one, so a bad record doesn't cost the good ones.
    const stored: unknown = JSON.parse(getStorage().local.get(KEY) ?? '[]')
    return Array.isArray(stored) ? stored.filter(isPendingUnlink) : []
  } catch {
    return []
  }
}

export function writePendingUnlinks(unlinks: PendingSessionUnlink[]): void {
  const { local } = getStorage()
  if (unlinks.length) local.set(KEY, JSON.stringify(unlinks))
  else local.remove(KEY)
}

/**
 * Without a doctor's ID the result is empty, and storage isn't read.
 */
export const pendingUnlinksForUser = (oid: string) =>
  oid ? readPendingUnlinks().filter((unlink) => unlink.oid === oid) : []

export const hasPendingUnlink = (sessionId: string, oid: string) =>
  pendingUnlinksForUser(oid).some((unlink) => unlink.sessionId === sessionId)

/**
 * Goes by session alone, whichever doctor recorded it, unlike the two lookups above.
 */
export const removePendingUnlink = (sessionId: string) =>
  writePendingUnlinks(readPendingUnlinks().filter((unlink) => unlink.sessionId !== sessionId))

/** Replaces an earlier record of the same session. */
export function addPendingUnlink(unlink: PendingSessionUnlink): void {
  // The next read would drop an incomplete record anyway, so it must not replace a good one here.
  if (!isPendingUnlink(unlink)) return
  const others = readPendingUnlinks().filter((other) => other.sessionId !== unlink.sessionId)
  writePendingUnlinks([...others, unlink])
}

function isPendingUnlink(value: unknown): value is PendingSessionUnlink {
  // Destructuring null or undefined would throw, hence the empty object.
  const { appointmentId, sessionId, oid } = (value ?? {}) as Record<string, unknown>
  return [appointmentId, sessionId, oid].every((text) => typeof text === 'string' && text !== '')
}
