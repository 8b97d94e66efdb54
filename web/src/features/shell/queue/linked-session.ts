import { startOfDay } from '@common/local-day.ts'
import {
  changeSession,
  isBlankSession,
  isUnwrittenSession,
  recordingSessionId,
  sessionOf,
  useAppStore,
} from '@/core/store'
import type { QueueAppointment } from '@/features/queue'
import {
  isOutdated,
  isPartnerAgentSource,
  loadSessionDetails,
  markContextSynced,
  seedPartnerContext,
  sessionsBeingDeleted,
  whenCreated,
} from '@/features/recording/engine'
import { hasPendingUnlink } from '../pending-session-unlinks'
import { patientNameOf, type QueueItem } from './queue-handoff'
import { appointmentIdOf } from './recorded-appointment'

/** The session that the doctor already has for an appointment. */
export async function findReusableSession(
  appointment: QueueAppointment,
): Promise<{ sessionId: string } | 'none' | 'load-failed'> {
  const { loggedInUserDetails, sessionV2ContentById } = useAppStore.getState()
  const isLinked = (id: string) =>
    !sessionsBeingDeleted.has(id) && !hasPendingUnlink(id, loggedInUserDetails?.oid ?? '')
  const isReusable = (id: string) => {
    const session = sessionOf(id)
    return appointmentIdOf(session) === appointment.id && session?.created_at !== '' && isLinked(id)
  }
  // On a slow network, the doctor may click again while the session is being created
  if (appointmentIdOf(sessionOf(recordingSessionId())) === appointment.id)
    await whenCreated(recordingSessionId())
  const [link] = appointment.scribe_sessions
  const latest = link?.txn_id
  const current = sessionOf(recordingSessionId())
  // Another computer may have begun today's in the place of one that was prepared on an earlier day. Or the doctor looked
  // here for notes that were made on the wrong card, and has moved them since.
  const isReplaced =
    latest !== recordingSessionId() &&
    (((link?.created_at ?? 0) >= startOfDay().getTime() && isOutdated(current)) ||
      (link?.completed && current && isUnwrittenSession(current)))
  if (isReusable(recordingSessionId()) && !isReplaced) return { sessionId: recordingSessionId() }

  if (latest && isLinked(latest)) {
    // After one lost request, a recording would go on without what a nurse had typed there
    for (let attempt = 0; attempt < 2 && !isReusable(latest); attempt++)
      await loadSessionDetails(latest).catch((error: unknown) =>
        console.error("[queue] Failed to load the appointment's session:", error),
      )
    return isReusable(latest) ? { sessionId: latest } : 'load-failed'
  }
  const sessionId = Object.keys(sessionV2ContentById).find(isReusable)
  return sessionId ? { sessionId } : 'none'
}

/**
 * A relative may have been seen on the patient's card after them, and has no card of their own. The card still opens the
 * visit of the patient whom it names.
 */
export async function findOwnVisit({ patient_oid, scribe_sessions }: QueueAppointment, latestId: string) {
  const patientOf = (id: string) => sessionOf(id)?.patient_details?.oid
  if (sessionOf(latestId)?.phase !== 'output' || !patientOf(latestId)) return latestId
  for (const { txn_id } of [{ txn_id: latestId }, ...scribe_sessions]) {
    if (!patientOf(txn_id)) await loadSessionDetails(txn_id).catch(() => {})
    if (patientOf(txn_id) === patient_oid) return txn_id
  }
  return latestId
}

/**
 * True for a session that was prepared for somebody other than the appointment's patient: either the session's patient
 * was changed or unlinked, or the front desk has corrected the appointment's.
 */
export function isPreparedForAnother(sessionId: string, { patient_oid, patientInfo }: QueueItem): boolean {
  const session = sessionOf(sessionId)
  if (session?.phase !== 'idle' || !patient_oid) return false
  const oid = (session.ui.patient_being_linked ?? session.patient_details)?.oid
  // A patient without a name looks unlinked once the session has been loaded again
  return oid ? oid !== patient_oid : patientNameOf(patientInfo) !== '' && isBlankSession(session)
}

export const setTeleLink = (sessionId: string, { tele_link }: QueueAppointment) =>
  changeSession(sessionId, { tele_link })

export function makeCurrentSession(sessionId: string): void {
  const store = useAppStore.getState()
  store.setRecordingSessionId(sessionId)
  store.setNewSessionId(sessionId)
  store.setSidebarActiveTab('my_queue')
}

/** Imports the booking partner's summary, if that has not succeeded for this session yet. */
export async function syncPartnerContext(sessionId: string, appointment: QueueAppointment): Promise<void> {
  const { source, conversation_id } = appointment.partner_meta ?? {}
  const isSynced = appointment.scribe_sessions.some(
    (link) => link.txn_id === sessionId && link.context_synced,
  )
  if (isSynced || !conversation_id || !isPartnerAgentSource(source)) return
  if (sessionOf(sessionId)?.ui.context_summary_loading) return
  if (await seedPartnerContext(sessionId, conversation_id)) await markContextSynced(appointment.id, sessionId)
}
