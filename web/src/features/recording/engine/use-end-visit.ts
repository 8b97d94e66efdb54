import { useMemo } from 'react'
import { getFirestoreDb } from '@/core/realtime'
import { recordingSessionId, sessionOf, useAppStore } from '@/core/store'
import { endRecording } from './end-recording'
import { isRecordingEndable } from './recording-phase'

export const useEndVisit = () => useMemo(() => ({ endVisit }), [])

/** Marks an appointment as completed, after its recording has been ended and processed. */
async function endVisit(appointmentId: string): Promise<boolean> {
  const store = useAppStore.getState()
  const session = sessionOf(recordingSessionId())
  const isRecorded =
    store.queueRecordingAppointmentId === appointmentId || session?.additional_data['a_id'] === appointmentId
  if (isRecorded) {
    if (isRecordingEndable(session)) await endRecording()
    // The next patient's recording may run by now.
    if (useAppStore.getState().queueRecordingAppointmentId === appointmentId)
      store.setQueueRecordingAppointmentId(null)
  }
  try {
    const db = await getFirestoreDb()
    const { doc, runTransaction } = await import('firebase/firestore')
    // Offline, a plain update would show as done at once and then wait forever; a transaction fails.
    await runTransaction(
      db,
      async (transaction) => {
        transaction.update(doc(db, 'appointments', appointmentId), { status: 'CMNP' })
      },
      { maxAttempts: 2 },
    )
    // Not added to the completed appointments: the live queue shows it, and the front desk may reopen the visit.
    return true
  } catch (error) {
    console.error('Failed to update appointment status:', error)
    return false
  }
}
