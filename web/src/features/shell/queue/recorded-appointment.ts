import { recordingSession, type AppStore, type SessionContent } from '@/core/store'
import { isSessionBusy } from '@/features/recording/engine'

export function appointmentIdOf(session: SessionContent | undefined): string | null {
  // Another computer has discarded it, or begun today's in its place
  if (session?.user_status === 'cancelled') return null
  const id = session?.additional_data['a_id']
  return typeof id === 'string' && id ? id : null
}

/** The appointment of the session that is being recorded, or is about to be. */
export const recordedAppointmentId = (state: AppStore) =>
  appointmentIdOf(recordingSession(state)) ?? state.queueRecordingAppointmentId

export const isQueueRecordingBusy = (state: AppStore) =>
  recordedAppointmentId(state) !== null && isSessionBusy(recordingSession(state))
