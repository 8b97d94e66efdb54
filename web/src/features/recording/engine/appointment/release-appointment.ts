import { isRecordingEndable, sessionOf, useAppStore } from '@/core/store'
import { getAppointmentIdForSession } from './appointment-scribe-sessions'

/**
 * Clears the queue's appointment if its session never started recording. Otherwise it would block the queue's
 * record buttons, and be completed by the next patient's recording.
 */
export function releaseUnrecordedAppointment(sessionId: string): void {
  const { queueRecordingAppointmentId, setQueueRecordingAppointmentId } = useAppStore.getState()
  const isOwn = getAppointmentIdForSession(sessionId) === queueRecordingAppointmentId
  if (isOwn && !isRecordingEndable(sessionOf(sessionId))) setQueueRecordingAppointmentId(null)
}
