import { changeSession, isRecordingEndable, sessionOf, useAppStore } from '@/core/store'
import { getAppointmentIdForSession, unlinkSessionFromAppointment } from './appointment-scribe-sessions'

/**
 * Clears the queue's appointment if its session never started recording. Otherwise it would block the queue's
 * record buttons, and be completed by the next patient's recording.
 */
export function releaseUnrecordedAppointment(sessionId: string): void {
  const { queueRecordingAppointmentId, setQueueRecordingAppointmentId } = useAppStore.getState()
  const isOwn = getAppointmentIdForSession(sessionId) === queueRecordingAppointmentId
  if (isOwn && !isRecordingEndable(sessionOf(sessionId))) setQueueRecordingAppointmentId(null)
}

/**
 * Call if the doctor has left the session before its recording ran. The patient still waits, but its end would complete the
 * appointment.
 */
export function giveAppointmentBack(sessionId: string): void {
  releaseUnrecordedAppointment(sessionId)
  const appointmentId = getAppointmentIdForSession(sessionId)
  if (!appointmentId) return
  changeSession(sessionId, ({ additional_data }) => ({ additional_data: { ...additional_data, a_id: null } }))
  void unlinkSessionFromAppointment(appointmentId, sessionId)
}
