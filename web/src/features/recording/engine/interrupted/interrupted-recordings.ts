import { singleFlightByKey } from '@common/single-flight.ts'
import { tellDoctor } from '@/core/messages'
import { getBlobStore } from '@/core/platform'
import { withAuthRetry } from '@/core/request'
import {
  changeSession,
  recordingSessionId,
  sessionOf,
  useAppStore,
  type SessionContent,
  type SessionError,
} from '@/core/store'
import { completeAppointmentOf } from '../appointment/appointment-scribe-sessions'
import { reportCutOffRecording, wasCutOffWithAudio } from './cut-off-recording'
import { hasSendingFailed, setSessionError } from '../session/session-error'
import { finishRecording, tellOfUnsentAudio } from '../ending/finish-recording'
import { whenNotRecorded } from '../running/live-recordings'
import { downloadLocalAudio } from './local-audio-store'
import { hasPendingCancel, repeatPendingCancels } from './pending-cancels'
import { isNotEnded, isSessionBusy } from '../recording-phase'
import { scribeService } from '../scribe-service'
import { warnIfForAnother } from '../session/patient-warning'
import { readSessionDetails } from '../session/session-loader'
import { pollForNotes } from '../ending/session-poll'

/** Finishes recordings that were cut short by a reload or a quit. */
export function resumeInterruptedRecordings(): void {
  for (const sessionId of Object.keys(useAppStore.getState().sessionV2ContentById))
    void resumeInterruptedRecording(sessionId)
  searchHistory()
  window.addEventListener('online', () => {
    resumeFailedUploads()
    // A network that has just connected often refuses the first requests.
    setTimeout(resumeFailedUploads, 10_000)
  })
}

/** Not left to "Try again", which only the failed session's own page offers. */
function resumeFailedUploads(): void {
  for (const [sessionId, session] of Object.entries(useAppStore.getState().sessionV2ContentById))
    if (hasSendingFailed(session)) void resumeInterruptedRecording(sessionId)
}

/** The app often starts before the network is up, so a failed search is retried when it comes online. */
function searchHistory(): void {
  reportCutOffRecording().catch((error: unknown) =>
    console.error('The note of a recording is unreadable:', error),
  )
  void resumeFromHistory()
    .catch((error: unknown) => console.error('Unfinished recordings could not be looked for:', error))
    .then(() => isSearchComplete || window.addEventListener('online', searchHistory, { once: true }))
}

/** Those of several busy days: what an old failure left unsent is only found here. */
const RECENT_SESSIONS = 300

let isSearchComplete = false

/** False until the service has listed the unfinished recordings, so it stays false after an offline start. */
export const areInterruptedRecordingsKnown = () => isSearchComplete

/** After a restart the store is empty, so only the service knows which sessions are unfinished. */
async function resumeFromHistory(): Promise<void> {
  isSearchComplete = false
  await repeatPendingCancels()
  const { ok, data } = await withAuthRetry(
    () => scribeService.getSessionHistory({ txn_count: RECENT_SESSIONS }),
    'get unfinished sessions',
  )
  if (!ok || !data) return
  let isComplete = true
  for (const { txn_id, user_status } of data) {
    if (!isNotEnded(user_status) || hasPendingCancel(txn_id)) continue
    const isOurs = await wasRecordedHere(txn_id)
    if (isOurs === null) isComplete = false
    if (!isOurs) continue
    // The page may have opened it meanwhile.
    if (sessionOf(txn_id)?.created_at || (await readSessionDetails(txn_id)))
      void resumeInterruptedRecording(txn_id)
    else isComplete = false
  }
  isSearchComplete = isComplete
}

/** A crash may leave no copy of a chunk that had already arrived at the service. Null if that can't be found out now. */
const wasRecordedHere = async (sessionId: string): Promise<boolean | null> =>
  (await hasCopies(sessionId)) || wasCutOffWithAudio(sessionId).catch(() => false)

const hasCopies = (sessionId: string) =>
  getBlobStore()
    .has(sessionId)
    .catch(() => false)

/**
 * Resumes a session after a reload: uploads the remaining audio from the local copies, ends the session and
 * waits for its notes. Without local copies it was not recorded here, and may still be recording elsewhere.
 */
export const resumeInterruptedRecording = singleFlightByKey(async (sessionId: string): Promise<void> => {
  const session = sessionOf(sessionId)
  if (!session || isSessionBusy(session) || hasPendingCancel(sessionId)) return
  if (isNotEnded(session.user_status)) {
    if (!(await wasRecordedHere(sessionId)) || isSessionBusy(sessionOf(sessionId))) return
  } else if (!isWithoutResults(session)) {
    // The program may have been closed before the results came
    if (session.phase === 'output' && session.user_status === 'commit') completeAppointmentOf(sessionId)
    return
  }

  changeSession(sessionId, { phase: 'processing', error: null })
  if (isNotEnded(session.user_status) && !(await endIfNeeded(sessionId, session.error)))
    return tellOfUnsentAudio(sessionId)
  await pollForNotes(sessionId)
})

/** The service has its audio, and may still be working on it. */
const isWithoutResults = ({ phase, user_status, transcript, documents }: SessionContent) =>
  phase === 'output' && user_status === 'commit' && transcript.length + documents.length === 0

async function endIfNeeded(sessionId: string, failure: SessionError | null): Promise<boolean> {
  const before = sessionOf(sessionId)
  const details = await whenNotRecorded(sessionId, () => readSessionDetails(sessionId).catch(() => null))
  // Another computer may have changed the patient while this one was offline
  warnIfForAnother(sessionId, before, sessionOf(sessionId)?.patient_details)
  if (!details) {
    setSessionError(
      sessionId,
      failure ?? { code: 'upload_failed', message: 'Some audio chunks failed to upload.' },
    )
    return false
  }
  if (details.user_status === 'cancelled') {
    if (failure?.failed_files?.length) tellOfRefusedAudio(sessionId)
    forget(sessionId)
    return false
  }
  if (isNotEnded(details.user_status)) return finishRecording(sessionId)
  if (failure?.failed_files?.length) tellOfRefusedAudio(sessionId)
  return true
}

/** While this computer had no network, another one ended or discarded the session. */
function tellOfRefusedAudio(sessionId: string): void {
  tellDoctor({
    id: `refused-${sessionId}`,
    sessionId,
    text: 'A recording could not be sent',
    details: 'Another computer ended the session before this one could send its audio.',
    action: { label: 'Download recording', onClick: () => void downloadLocalAudio(sessionId) },
  })
}

/** The doctor had discarded it. */
function forget(sessionId: string): void {
  const store = useAppStore.getState()
  store.clearSessionV2Content(sessionId)
  if (recordingSessionId() === sessionId) store.clearRecordingSessionId()
}
