import { withTimeLimit } from '@common/time-limit.ts'
import {
  changeSession,
  recordingSession,
  recordingSessionId,
  sessionOf,
  useAppStore,
  type PendingQueueHandoff,
} from '@/core/store'
import type { QueueAppointment } from '@/features/queue'
import {
  chooseSession,
  isRecordingEndable,
  loadSessionDetails,
  recordNewSession,
  sessionsBeingDeleted,
  startRecording,
  whileStarting,
} from '@/features/recording/engine'
import { hasPendingUnlink } from '../pending-session-unlinks'
import { endLiveRecording } from '../recording-session'
import { appointmentIdOf } from './recorded-appointment'

const store = useAppStore.getState

/** The newest sessions of the patients in the tray, by appointment. */
export const traySessions = new Map<string, string>()

/** The returned function tells whether the doctor has begun another session since. The card's must not take its place. */
export function watchQueue(): () => boolean {
  const before = recordingSessionId()
  return () => store().sidebarActiveTab !== 'my_queue' && recordingSessionId() !== before
}

/** Another computer may have prepared or recorded the visit. False if that can't be read. */
export async function readLinkedSession(sessionId: string | undefined): Promise<boolean> {
  const isKnown = () => !!sessionOf(sessionId ?? '')?.created_at
  if (!sessionId || hasPendingUnlink(sessionId, store().loggedInUserDetails?.oid ?? '')) return true
  // Tried twice, since a recording would go on without the session's context
  for (let attempt = 0; attempt < 2 && !isKnown(); attempt++)
    await loadSessionDetails(sessionId).catch((error: unknown) =>
      console.error("[queue] Failed to load the appointment's session:", error),
    )
  return isKnown()
}

export const waitingSessionOf = ({ appointmentId, patient }: PendingQueueHandoff) =>
  chooseSession({ by: 'appointment', appointmentId: appointmentId ?? '', patientOid: patient?.oid })

/** Records an appointment's patient, from their card or the tray. Resolves once that runs, or has failed. */
export const recordAppointment = (
  handoff: PendingQueueHandoff,
  linkedId: string | undefined,
  openPage: (address: string) => void,
  isNew = false,
) =>
  whileStarting(async () => {
    endLiveRecording()
    store().setSidebarActiveTab('my_queue')
    const hasLeft = watchQueue()
    const known = waitingSessionOf(handoff)
    if (!isNew && (!known || known.needsRenewal))
      await withTimeLimit(5000, () => readLinkedSession(linkedId)).catch(() => {})
    if (hasLeft() || isRecordingEndable(recordingSession(store()))) return
    const waiting = isNew ? null : waitingSessionOf(handoff)
    if (waiting) {
      makeCurrentSession(waiting.sessionId, handoff.teleLink)
      store().setQueueRecordingAppointmentId(handoff.appointmentId)
    }
    const started = waiting ? startRecording(waiting.sessionId) : recordNewSession(handoff)
    store().setSidebarActiveTab('my_queue')
    openPage('/new-session')
    await started
  })

export function makeCurrentSession(sessionId: string, tele_link: string | null): void {
  if (tele_link) changeSession(sessionId, { tele_link })
  store().setRecordingSessionId(sessionId)
  store().setNewSessionId(sessionId)
  store().setSidebarActiveTab('my_queue')
}

/**
 * The newest session of an appointment, for its card to open. The patient's own comes first; another patient's only
 * counts once it was used.
 */
export async function newestSessionOf(
  { id, patient_oid, scribe_sessions }: QueueAppointment,
  hasEnded: boolean,
): Promise<string | null> {
  const linked = scribe_sessions.map(({ txn_id }) => txn_id)
  // The database with the links may be out of reach
  const known = Object.keys(store().sessionV2ContentById).reverse()
  let anyones: string | null = null
  for (const sessionId of new Set([...linked, ...known])) {
    if (linked.includes(sessionId)) await readLinkedSession(sessionId)
    const session = sessionOf(sessionId)
    if (!session || appointmentIdOf(session) !== id || sessionsBeingDeleted.has(sessionId)) continue
    if (!patient_oid || session.patient_details?.oid === patient_oid) return sessionId
    if (hasEnded || session.phase !== 'idle') anyones ??= sessionId
  }
  return anyones
}
