/** The two ways to get notes without a live recording. Each resolves to an error message, or to null when processing has started. */
import { withAuthRetry } from '@/core/request'
import { changeSession, recordingSessionId, sessionOf, wasNeverCreated } from '@/core/store'
import { telemetry } from '@/core/telemetry'
import {
  createSession,
  isSessionBusy,
  scribeService,
  sessionsWithUpload,
  startBackgroundPoll,
  whenCreated,
} from '@/features/recording/engine'

export const AUDIO_UPLOAD_MIME_TYPES = [
  'audio/mp3',
  'audio/ogg',
  'audio/m4a',
  'audio/mpeg',
  'audio/mp4',
  'audio/wav',
  'video/mp4',
  'audio/x-m4a',
]
export const AUDIO_UPLOAD_EXTENSIONS = ['.mp3', '.mp4', '.m4a', '.wav', '.ogg']

/**
 * The type or the ending is enough: 'visit.OGG' with an empty type passes by its lower-cased name,
 * and 'visit' of type audio/wav by its type. The content is not looked at.
 */
export const isAcceptedAudio = ({ type, name }: File) =>
  AUDIO_UPLOAD_MIME_TYPES.includes(type) ||
  AUDIO_UPLOAD_EXTENSIONS.some((extension) => name.toLowerCase().endsWith(extension))

const NO_SESSION = 'Failed to start session. Please try again.'

/** The host can start a recording at any moment, so this is checked again after every request. */
function isFree(sessionId: string): boolean {
  // An id that the store does not know counts as not free, so callers need no separate check for
  // it.
  const session = sessionOf(sessionId)
  return session !== undefined && !isSessionBusy(session) && !wasNeverCreated(session)
}

function awaitNotes(sessionId: string): null {
  // If a recording has taken the session meanwhile, its phase is left alone and no poll is
  // started. The result is null even then, because the server has already accepted the request.
  if (isFree(sessionId)) {
    changeSession(sessionId, { phase: 'processing', error: null })
    startBackgroundPoll(sessionId)
  }
  return null
}

export function processAudio(sessionId: string, audioFile: File): Promise<string | null> {
  // An error thrown in any step becomes a message, so callers have one rule: a string is a failure
  // and null is success.
  return sendAudio(sessionId, audioFile).catch((error: unknown) => {
    console.error('processAudio error:', error)
    const extra = { session_id: recordingSessionId(), network_online: navigator.onLine }
    telemetry.error(error, { domain: 'recording', component: 'upload_audio', extra })
    return 'Failed to process audio. Please try again.'
  })
}

/**
 * Picks the session that receives the file. One that is already created and is not the recording
 * session is used directly; in the other cases createSession is asked for one, with the recording
 * session's patient. Null means that there is none to use.
 */
async function targetOfAudio(sessionId: string): Promise<string | null> {
  const recordingId = recordingSessionId()
  if (sessionId !== recordingId && sessionOf(sessionId)?.created_at) return sessionId
  return createSession({ patient_details: sessionOf(recordingId)?.patient_details, upload_type: 'single' })
}

/** Resolves to an error message, or null. */
async function sendAudio(sessionId: string, audioFile: File): Promise<string | null> {
  // The target can differ from sessionId, so the steps below must use target alone.
  const target = await targetOfAudio(sessionId)
  if (!target || !isFree(target)) return NO_SESSION

  // The target may be an existing session that was not created as 'single', so the type is set
  // here before any file is sent.
  const patched = await setUploadType(target, 'single')
  if (!patched.success) return patched.error.message || 'Failed to prepare session. Please try again.'
  let isSent = false
  // From here on startRecording turns this session away. The entry stays after a successful upload
  // and is removed only if the file was not sent.
  sessionsWithUpload.add(target)
  try {
    const problem = await uploadFile(target, audioFile)
    if (problem) return problem
    isSent = true
  } finally {
    // The doctor may record the consultation instead.
    if (!isSent) {
      // Reached by a returned problem as well as by a thrown error. The catch on the reset keeps
      // its failure from replacing the message or error of the upload itself.
      sessionsWithUpload.delete(target)
      await setUploadType(target, 'chunked').catch(() => {})
    }
  }

  // Both counts are 1 because exactly one file was sent. This comes after the finally block, so a
  // refusal here leaves the session marked as having an upload.
  const ended = await withAuthRetry(
    () => scribeService.endSession({ audio_files_sent: 1, audio_files_uploaded: 1 }, target),
    'end session after audio upload',
  )
  return ended.success
    ? awaitNotes(target)
    : ended.error.message || 'Failed to end session. Please try again.'
}

const setUploadType = (sessionId: string, upload_type: 'single' | 'chunked') =>
  withAuthRetry(
    () => scribeService.patchSessionStatus({ upload_type }, sessionId),
    'patch session upload_type',
  )

/** Resolves to an error message, or null. */
async function uploadFile(target: string, audioFile: File): Promise<string | null> {
  const details = await withAuthRetry(
    () => scribeService.getSessionDetails(target, true, 'v2'),
    'get session details for audio upload',
  )
  // The value is an object that is handed on whole to processPreRecordedAudio, so an object
  // without keys is treated like a missing one.
  const upload = details.data?.['upload_url'] as Record<string, unknown> | undefined
  if (!details.ok || !upload || Object.keys(upload).length === 0)
    return 'Failed to get upload URL. Please try again.'
  // Last check before the file goes out; getSessionDetails has taken time in which a recording may
  // have begun.
  if (!isFree(target)) return NO_SESSION

  telemetry.log({ name: 'upload_audio_to_notes', properties: { session_id: target } })
  const sent = await withAuthRetry(
    () => scribeService.processPreRecordedAudio({ upload, audioFile }),
    'process pre-recorded audio',
  )
  if (!sent.ok) return sent.message || 'Failed to upload audio. Please try again.'
  // The file has arrived, but a session that is being recorded must not be ended. Returning a
  // message here stops sendAudio before endSession and makes it undo its mark and the upload type.
  return isFree(target) ? null : NO_SESSION
}

export function processTranscript(sessionId: string, transcript: string): Promise<string | null> {
  return sendTranscript(sessionId, transcript).catch((error: unknown) => {
    console.error('processTranscript error:', error)
    const extra = { session_id: sessionId, network_online: navigator.onLine }
    telemetry.error(error, { domain: 'processing', component: 'upload_transcript', extra })
    return 'Failed to process transcription. Please try again.'
  })
}

async function sendTranscript(sessionId: string, transcript: string): Promise<string | null> {
  // Gives the id to use from here on, since the server's id can replace the one passed in. Unlike
  // the audio path, this one does not call createSession.
  const txn_id = await whenCreated(sessionId)
  if (!txn_id || !isFree(txn_id)) return NO_SESSION
  telemetry.log({ name: 'upload_transcript_to_notes', properties: { session_id: txn_id } })
  let isAccepted = false
  // Marked before the request, so that no recording can start while the transcript is being
  // converted.
  sessionsWithUpload.add(txn_id)
  try {
    const response = await withAuthRetry(
      () => scribeService.convertTranscriptionToTemplate({ txn_id, transcript }),
      'convert transcription to template',
    )
    // A response can be ok and still report failure in its body: ok true with status 'failed' and
    // an error message 'Too short' returns 'Too short', and without a message the fixed text is
    // used.
    isAccepted = response.ok && response['status'] !== 'failed'
    if (isAccepted) return awaitNotes(txn_id)
    const error = response['error'] as { message?: string } | undefined
    return error?.message || 'Failed to convert transcription.'
  } finally {
    // Runs after a return and after a throw alike. A refused transcript frees the session for a
    // recording or another try. The upload type needs no reset, as this path does not change it.
    if (!isAccepted) sessionsWithUpload.delete(txn_id)
  }
}
