import { fieldText } from '@common/outside-data.ts'
import { startOfDay } from '@common/local-day.ts'
import { getFirestoreDb } from '@/core/realtime'
import { useAppStore } from '@/core/store'
import { toAppointment, type QueueAppointment } from './appointment'
import { addDays } from './days'

/** Reads the signed-in doctor's appointments of today whose visit has not ended. */
export async function readWaitingAppointments(): Promise<QueueAppointment[]> {
  const doctor = useAppStore.getState().loggedInUserDetails
  const oid = fieldText(doctor?.oid)
  const db = await getFirestoreDb()
  const { collection, getDocs, orderBy, query, where } = await import('firebase/firestore')
  const today = startOfDay()
  const { docs } = await getDocs(
    query(
      collection(db, 'appointments'),
      where('bid', '==', fieldText(doctor?.['b-id'])),
      where('archive', '==', false),
      where('full_date', '>=', today),
      where('full_date', '<', new Date(addDays(today.getTime(), 1))),
      where('status', 'in', ['OG', 'CK', 'BK']),
      where('doctor_oid', 'in', [oid]),
      orderBy('full_date'),
    ),
  )
  return docs.map((document) => toAppointment(document.id, document.data(), oid))
}
