import { tellDoctor } from '@/core/messages'
import { recordingSession, sessionOf, useAppStore } from '@/core/store'
import { isRecordingEndable, isSessionBusy } from '../recording-phase'

export const START_FAILED = 'Failed to start recording. Please try again.'

/** Whose message is shown. It has taken the place of an earlier session's, which must not end it. */
let latestId = ''

/** The doctor may already be speaking to the patient, in the belief that it is recorded. */
export function tellNotStarted(sessionId: string, reason = START_FAILED): void {
  latestId = sessionId
  tellDoctor({
    id: 'recording-not-started',
    sessionId,
    isLosing: true,
    text: 'The recording has not started',
    details: reason,
    // Its notes may be made from a transcript instead
    isOver: () =>
      isRecordingEndable(recordingSession(useAppStore.getState())) || isSessionBusy(sessionOf(latestId)),
  })
}
