import { getFirestoreDb } from '@/core/realtime'
import { addDays } from '@/features/queue'
import { maySend, readAppointment } from './appointment-delivery'

interface CompletedWatch {
  workspaceId: string
  doctorOid: string
  dayStart: number
  /** The server has responded; changes count from now on. */
  onPrimed: () => void
  onCandidate: (appointmentId: string) => void
  onError: (error: unknown) => void
}

/**
 * Reports the doctor's appointments that are completed, or marked AUTO_SEND, from now on. Returns the
 * unsubscribe function.
 */
export function watchCompletedAppointments(watch: CompletedWatch): () => void {
  let isStopped = false
  let stopQuery = () => {}

  async function listen(): Promise<void> {
    const db = await getFirestoreDb()
    const { collection, onSnapshot, orderBy, query, where } = await import('firebase/firestore')
    if (isStopped) return
    const completed = query(
      collection(db, 'appointments'),
      where('bid', '==', watch.workspaceId),
      where('archive', '==', false),
      where('full_date', '>=', new Date(watch.dayStart)),
      where('full_date', '<', new Date(addDays(watch.dayStart, 1))),
      where('status', '==', 'CM'),
      where('rx_created_by', '==', watch.doctorOid),
      orderBy('full_date'),
    )
    let isPrimed = false
    stopQuery = onSnapshot(
      completed,
      // Without this, a server snapshot that equals the cache would never arrive.
      { includeMetadataChanges: true },
      (snapshot) => {
        // The first snapshots may come from the cache. The first server snapshot then lists old appointments
        // as "added".
        if (!isPrimed) {
          isPrimed = !snapshot.metadata.fromCache
          if (isPrimed) watch.onPrimed()
          return
        }
        for (const { type, doc } of snapshot.docChanges()) {
          const state = readAppointment(doc.data()).prescription_whatsapp_status
          if ((type === 'added' && maySend(state)) || (type === 'modified' && state === 'AUTO_SEND'))
            watch.onCandidate(doc.id)
        }
      },
      watch.onError,
    )
  }

  listen().catch(watch.onError)
  return () => {
    isStopped = true
    stopQuery()
  }
}
