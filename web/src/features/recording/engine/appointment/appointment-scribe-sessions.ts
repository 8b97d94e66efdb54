/** Links from an appointment to the sessions recorded for it. They are stored on the appointment. */
import { getFirestoreDb } from '@/core/realtime'
import { changeSession, sessionOf, useAppStore } from '@/core/store'
import { warnOfPatient } from '../session/patient-warning'

export interface ScribeSessionLink {
  /** The session's id. */
  txn_id: string
  /** The partner's summary has been written to the session's Context document. */
  context_synced: boolean
  /** The recording has been processed. */
  completed: boolean
  /** In epoch milliseconds. */
  created_at: number
}

/** A doctor's links, the newest first. Malformed entries are left out. */
export function readScribeSessions(appointment: unknown, doctorOid: string | undefined): ScribeSessionLink[] {
  const links = doctorOid ? partOf(appointment, 'meta_data', 'scribe_sessions', doctorOid) : null
  return (Array.isArray(links) ? (links as unknown[]) : [])
    .flatMap((link) => {
      const txn_id = partOf(link, 'txn_id')
      if (typeof txn_id !== 'string' || !txn_id) return []
      const created_at = partOf(link, 'created_at')
      return {
        txn_id,
        context_synced: partOf(link, 'context_synced') === true,
        completed: partOf(link, 'completed') === true,
        created_at: typeof created_at === 'number' ? created_at : 0,
      }
    })
    .sort((a, b) => b.created_at - a.created_at)
}

function partOf(value: unknown, ...path: string[]): unknown {
  return path.reduce<unknown>(
    (part, key) => (part as Record<string, unknown> | null | undefined)?.[key],
    value,
  )
}

/** The appointment that a session belongs to, from the session's record or its history entry. */
export function getAppointmentIdForSession(
  sessionId: string,
  session?: { additional_data?: unknown } | null,
): string | null {
  const own = sessionOf(sessionId)?.additional_data['a_id']
  const given = partOf(session, 'additional_data', 'a_id')
  return [own, given].find((id): id is string => typeof id === 'string' && id !== '') ?? null
}

const linkedHere = new Set<string>()

export async function linkSessionToAppointment(appointmentId: string, sessionId: string): Promise<boolean> {
  linkedHere.add(sessionId)
  let isOpenedTwice = false
  const isLinked = await changeLinks(appointmentId, (links) => {
    const now = Date.now()
    const others = links.filter((link) => link.txn_id !== sessionId)
    // Computers' clocks differ, and this link must be the newest
    const created_at = Math.max(now, (others[0]?.created_at ?? 0) + 1)
    // Two computers can open a card at the same time, and neither sees the other's link
    isOpenedTwice = others.some(
      (link) => !linkedHere.has(link.txn_id) && Math.abs(now - link.created_at) < 15_000,
    )
    return [{ txn_id: sessionId, context_synced: false, completed: false, created_at }, ...others]
  })
  if (isOpenedTwice) warnOfPatient(sessionId, sessionOf(sessionId)?.patient_details?.username)
  return isLinked
}

export const markContextSynced = (appointmentId: string, sessionId: string) =>
  changeLinks(appointmentId, withFlag(sessionId, 'context_synced'))

export const markSessionCompleted = (appointmentId: string, sessionId: string) =>
  changeLinks(appointmentId, withFlag(sessionId, 'completed'))

/** Call when a session's recording has been processed, so that its card in the queue shows it. */
export function completeAppointmentOf(
  sessionId: string,
  appointmentId = getAppointmentIdForSession(sessionId),
): void {
  if (!appointmentId) return
  useAppStore.getState().addCompletedQueueAppointment(appointmentId)
  void markSessionCompleted(appointmentId, sessionId)
}

/** With `unlessCompleted`, the link of a processed session stays. */
export function unlinkSessionFromAppointment(
  appointmentId: string,
  sessionId: string,
  unlessCompleted = false,
): Promise<boolean> {
  // The links that remain tell whether another session has completed it.
  useAppStore.getState().removeCompletedQueueAppointment(appointmentId)
  return changeLinks(appointmentId, (links) => {
    const others = links.filter((link) => link.txn_id !== sessionId || (unlessCompleted && link.completed))
    return others.length === links.length ? null : others
  })
}

/** Call when an appointment has lost a session's link: its patient is waiting again. */
export function forgetCompletedSession(appointmentId: string, sessionId: string): void {
  useAppStore.getState().removeCompletedQueueAppointment(appointmentId)
  if (getAppointmentIdForSession(sessionId) !== appointmentId || sessionOf(sessionId)?.phase !== 'output')
    return
  changeSession(sessionId, ({ additional_data }) => ({ additional_data: { ...additional_data, a_id: null } }))
}

/** Null leaves the appointment as it is. */
type LinksChange = (links: ScribeSessionLink[]) => ScribeSessionLink[] | null

const withFlag =
  (sessionId: string, flag: 'context_synced' | 'completed'): LinksChange =>
  (links) =>
    links.some((link) => link.txn_id === sessionId && !link[flag])
      ? links.map((link) => (link.txn_id === sessionId ? { ...link, [flag]: true } : link))
      : null

/** True when the change is written or not needed, which includes an appointment that no longer exists. */
async function changeLinks(appointmentId: string, change: LinksChange): Promise<boolean> {
  const doctorOid = useAppStore.getState().loggedInUserDetails?.oid
  if (!appointmentId || !doctorOid) return false
  try {
    const db = await getFirestoreDb()
    const { doc, FieldPath, runTransaction } = await import('firebase/firestore')
    const appointment = doc(db, 'appointments', appointmentId)
    await runTransaction(db, async (transaction) => {
      const found = await transaction.get(appointment)
      const links = found.exists() ? change(readScribeSessions(found.data(), doctorOid)) : null
      if (links)
        transaction.update(appointment, new FieldPath('meta_data', 'scribe_sessions', doctorOid), links)
    })
    return true
  } catch (error) {
    console.error('Failed to update appointment scribe sessions:', error)
    return false
  }
}
