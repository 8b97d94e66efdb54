import { tellDoctor } from '@/core/messages'
import { recordingSession, useAppStore } from '@/core/store'
import { isRecordingEndable } from '../recording-phase'

export const START_FAILED = 'Failed to start recording. Please try again.'

/** The doctor may already be speaking to the patient, in the belief that it is recorded. */
export function tellNotStarted(sessionId: string, reason = START_FAILED): void {
  tellDoctor({
    id: 'recording-not-started',
    sessionId,
    isLosing: true,
    text: 'The recording has not started',
    details: reason,
    isOver: () => isRecordingEndable(recordingSession(useAppStore.getState())),
  })
}
