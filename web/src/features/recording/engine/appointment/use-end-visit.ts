import { useMemo } from 'react'
import { getFirestoreDb } from '@/core/realtime'
import { keepPageDuring } from '@/core/request'
import { recordingSessionId, sessionOf, useAppStore } from '@/core/store'
import { endRecording } from '../ending/end-recording'
import { isRecordingEndable } from '../recording-phase'

export const useEndVisit = () => useMemo(() => ({ endVisit }), [])

/** Marks an appointment as completed, after its recording has been ended and processed. */
async function endVisit(appointmentId: string): Promise<boolean> {
  const store = useAppStore.getState()
  const session = sessionOf(recordingSessionId())
  const isRecorded =
    store.queueRecordingAppointmentId === appointmentId || session?.additional_data['a_id'] === appointmentId
  if (isRecorded) {
    if (isRecordingEndable(session)) await unlessPageCloses(endRecording())
    // The next patient's recording may run by now.
    if (useAppStore.getState().queueRecordingAppointmentId === appointmentId)
      store.setQueueRecordingAppointmentId(null)
  }
  return keepPageDuring(() => markAsEnded(appointmentId))
}

async function markAsEnded(appointmentId: string): Promise<boolean> {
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

/** A quit doesn't wait for the notes. It is held up once, so that the visit can still be marked as ended. */
function unlessPageCloses(work: Promise<void>): Promise<void> {
  return new Promise((resolve) => {
    const onUnload = (event: Event) => {
      event.preventDefault()
      resolve()
    }
    const onDone = () => {
      window.removeEventListener('beforeunload', onUnload)
      resolve()
    }
    window.addEventListener('beforeunload', onUnload, { once: true })
    work.then(onDone, onDone)
  })
}
