import { AnalyticsEventType } from '@/core/enums'
import { tellDoctor } from '@/core/messages'
import { changeSession, isOnlyAnotherSessionOnScreen, recordingSessionId } from '@/core/store'
import { logBlocked, telemetry } from '@/core/telemetry'
import { playAudioCue } from './audio-cues'
import { hasLostMicrophone, reportMicrophone } from './microphone-loss'
import { endSilence } from './recording-events'
import { scribeService } from '../scribe-service'

/** Acts on the recording session, whatever its phase. The caller checks that it can be paused. */
export const pauseRecording = () => change('pause', 'paused')
export const resumeRecording = () => change('resume', 'recording')

function change(action: 'pause' | 'resume', phase: 'paused' | 'recording'): void {
  const session_id = recordingSessionId()
  telemetry.log({
    name: `${action}_recording_requested`,
    properties: { session_id: session_id || 'none' },
  })
  if (!session_id) {
    logBlocked(`${action}_recording`, session_id, 'no_session')
    return
  }
  // A recording that was paused at its length limit goes on, as it does with "Continue session".
  changeSession(session_id, phase === 'recording' ? { phase, error: null } : { phase })
  const type = action === 'pause' ? AnalyticsEventType.PAUSE_RECORDING : AnalyticsEventType.RESUME_RECORDING
  telemetry.log({ name: 'scribeweb_new_session', type, properties: { session_id } })
  playAudioCue('pause')
  if (action === 'resume') {
    // The time spent paused is not silence.
    endSilence()
    // The message about a microphone lost during the pause may not have been seen
    if (hasLostMicrophone(session_id)) reportMicrophone(session_id, false)
  }
  const result = action === 'pause' ? scribeService.pauseRecording() : scribeService.resumeRecording()
  if (result.ok) {
    // The patient on screen is not the one who is recorded
    if (action === 'resume' && isOnlyAnotherSessionOnScreen(session_id))
      tellDoctor({ sessionId: session_id, kind: 'info', text: 'The recording goes on.' })
    return
  }
  console.error(`${action}Recording failed:`, result.message)
  // Never show "recording" while the recorder is still paused.
  if (action === 'resume' && result.is_paused) changeSession(session_id, { phase: 'paused' })
}
