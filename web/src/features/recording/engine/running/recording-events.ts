import { tellDoctor } from '@/core/messages'
import { changeSession, recordingSessionId, sessionOf, useAppStore } from '@/core/store'
import { telemetry } from '@/core/telemetry'
import type { CallbackPayloads } from '../../sdk'
import { audioLevel } from './audio-level'
import { hasLostMicrophone, reportMicrophone } from './microphone-loss'
import { scribeService } from '../scribe-service'
import { getSDK } from '../sdk-provider'

type AudioEvent = CallbackPayloads['onAudioEvent']
type UploadEvent = CallbackPayloads['onUploadEvent']

const SHOWN_LEVELS = 35
/** One comes every 10 s. They are counted, because the computer's clock may jump. */
const SILENCE_WARNINGS = 30

let followers = 0
/** Silence in the current recording. Reset by speech, by a resume and by the automatic pause. */
let silenceWarnings = 0

/**
 * Writes the recorder's events to the store. Every recording stays subscribed from its start until its end
 * completes, whichever page is shown. Callers share one subscription, so nothing is counted twice.
 */
export function followRecordings(): () => void {
  const sdk = getSDK()
  silenceWarnings = 0
  if (followers++ === 0) {
    sdk.registerCallback('onAudioEvent', onAudioEvent)
    sdk.registerCallback('onUploadEvent', onUploadEvent)
  }
  let following = true
  return () => {
    if (!following) return
    following = false
    if (--followers > 0) return
    sdk.removeCallback('onAudioEvent', onAudioEvent)
    sdk.removeCallback('onUploadEvent', onUploadEvent)
  }
}

/**
 * The previous recording may still be uploading while the next one runs, so use the event's own session id.
 */
const sessionIdOf = (event: { sessionId?: string }) => event.sessionId ?? recordingSessionId()

function onAudioEvent(event: AudioEvent): void {
  const session_id = sessionIdOf(event)
  if (!session_id) return
  switch (event.type) {
    case 'frame_processed':
      changeSession(session_id, ({ phase, session_duration, audio_amplitudes }) =>
        // At the length limit the recorder drops what it hears
        phase === 'error'
          ? {}
          : {
              session_duration: session_duration + event.data.duration,
              audio_amplitudes: [...audio_amplitudes.slice(1 - SHOWN_LEVELS), audioLevel(event.data.frame)],
            },
      )
      break
    case 'user_speech':
      changeSession(session_id, { is_speaking: event.data.isSpeaking })
      if (event.data.isSpeaking && session_id === recordingSessionId()) endSilence()
      break
    case 'silence_warning':
      if (session_id === recordingSessionId()) warnOfSilence(session_id)
      break
    case 'microphone_change':
      reportMicrophone(session_id, event.data.isConnected)
      break
    case 'chunk_ready': {
      const { fileName } = event.data
      changeSession(session_id, ({ uploaded_chunks: known }) =>
        known.includes(fileName) ? {} : { uploaded_chunks: [...known, fileName] },
      )
      telemetry.log({ name: 'chunk_ready', properties: { fileName, session_id } })
    }
  }
}

function onUploadEvent(event: UploadEvent): void {
  const session_id = sessionIdOf(event)
  if (!session_id) return
  if (event.type === 'progress') {
    const { successCount: success, totalCount: total } = event.data
    changeSession(session_id, { upload_progress: { success, total } })
    return
  }
  const { fileName, error } = event.data
  console.error('Upload failed:', fileName, error)
  telemetry.log({
    name: 'chunk_upload_failed',
    properties: { fileName, session_id, network_online: navigator.onLine, error_message: error },
  })
}

export function endSilence(): void {
  silenceWarnings = 0
  const { warningScreen, clearWarningInfo } = useAppStore.getState()
  if (warningScreen === 'recording') clearWarningInfo()
}

/** Warns of silence, and pauses a recording that has been silent for about five minutes. */
function warnOfSilence(sessionId: string): void {
  // At its length limit nothing is recorded, whether anybody speaks or not.
  if (sessionOf(sessionId)?.phase !== 'recording') {
    silenceWarnings = 0
    return
  }
  const { setWarningInfo, clearWarningInfo } = useAppStore.getState()
  if (++silenceWarnings < SILENCE_WARNINGS) {
    const message = "Your voice isn't audible. Please speak a little louder."
    if (!hasLostMicrophone(sessionId)) setWarningInfo({ screen: 'recording', message })
    return
  }
  silenceWarnings = 0
  clearWarningInfo()
  changeSession(sessionId, { phase: 'paused' })
  scribeService.pauseRecording()
  tellDoctor({
    id: 'silence-pause',
    sessionId,
    isLosing: true,
    text: 'The recording was paused',
    details: 'Nobody was heard for five minutes. Press "Resume" to go on recording.',
    isOver: () => sessionOf(sessionId)?.phase !== 'paused',
  })
}
