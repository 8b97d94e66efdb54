import { fieldText } from '@common/outside-data.ts'
import { startOfDay } from '@common/local-day.ts'
import { getFirestoreDb } from '@/core/realtime'
import { useAppStore } from '@/core/store'
import { toAppointment, type QueueAppointment } from './appointment'
import { dayQuery } from './day-query'

/** Reads today's appointments whose visit has not ended: the signed-in doctor's, and those of another one. */
export async function readWaitingAppointments(otherOid = ''): Promise<QueueAppointment[]> {
  const doctor = useAppStore.getState().loggedInUserDetails
  const oid = fieldText(doctor?.oid)
  const waiting = await dayQuery(await getFirestoreDb(), {
    workspaceId: fieldText(doctor?.['b-id']),
    dayStart: startOfDay().getTime(),
    statuses: ['OG', 'CK', 'BK'],
    doctors: [...new Set([oid, otherOid || oid])],
  })
  const { getDocs } = await import('firebase/firestore')
  const { docs } = await getDocs(waiting)
  return docs.map((document) => toAppointment(document.id, document.data(), oid))
}
