import { fieldText } from '@common/outside-data.ts'
import { startOfDay } from '@common/local-day.ts'
import { getFirestoreDb } from '@/core/realtime'
import { useAppStore } from '@/core/store'
import { toAppointment, type QueueAppointment } from './appointment'
import { dayQuery } from './day-query'

/** Reads a doctor's appointments of today whose visit has not ended; by default those of the signed-in doctor. */
export async function readWaitingAppointments(doctorOid = ''): Promise<QueueAppointment[]> {
  const doctor = useAppStore.getState().loggedInUserDetails
  const oid = fieldText(doctor?.oid)
  const waiting = await dayQuery(await getFirestoreDb(), {
    workspaceId: fieldText(doctor?.['b-id']),
    dayStart: startOfDay().getTime(),
    statuses: ['OG', 'CK', 'BK'],
    doctors: [doctorOid || oid],
  })
  const { getDocs } = await import('firebase/firestore')
  const { docs } = await getDocs(waiting)
  return docs.map((document) => toAppointment(document.id, document.data(), oid))
}
