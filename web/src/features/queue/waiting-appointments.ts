import { fieldText } from '@common/outside-data.ts'
import { startOfDay } from '@common/local-day.ts'
import { getFirestoreDb } from '@/core/realtime'
import { useAppStore } from '@/core/store'
import { toAppointment, type QueueAppointment } from './appointment'
import { dayQuery } from './day-query'

async function readAppointment(id: string): Promise<QueueAppointment> {
  const db = await getFirestoreDb()
  const { doc, getDoc } = await import('firebase/firestore')
  const document = await getDoc(doc(db, 'appointments', id))
  return toAppointment(id, document.data() ?? {}, fieldText(useAppStore.getState().loggedInUserDetails?.oid))
}

/**
 * Reads the appointments whose visit has not ended: the signed-in doctor's, and those of another one. They are today's, or
 * those of a later day if the opened one is from its queue.
 */
export async function readWaitingAppointments(openedId: string, otherOid = ''): Promise<QueueAppointment[]> {
  const doctor = useAppStore.getState().loggedInUserDetails
  const oid = fieldText(doctor?.oid)
  const { full_date } = await readAppointment(openedId)
  const db = await getFirestoreDb()
  const { getDocs } = await import('firebase/firestore')
  const waiting = await dayQuery(db, {
    workspaceId: fieldText(doctor?.['b-id']),
    dayStart: Math.max(startOfDay().getTime(), startOfDay(full_date).getTime()),
    statuses: ['OG', 'CK', 'BK'],
    doctors: [...new Set([oid, otherOid || oid])],
  })
  const { docs } = await getDocs(waiting)
  return docs.map((document) => toAppointment(document.id, document.data(), oid))
}
