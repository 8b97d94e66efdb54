import { fieldText } from '@common/outside-data.ts'
import { startOfDay } from '@common/local-day.ts'
import { getFirestoreDb } from '@/core/realtime'
import { useAppStore } from '@/core/store'
import { toAppointment, type QueueAppointment } from './appointment'
import { dayQuery } from './day-query'

/**
 * Reads the appointments whose visit has not ended: the signed-in doctor's, and those of another one. They are today's, or
 * those of a later day if the opened one is from its queue.
 */
export async function readWaitingAppointments(openedId: string, otherOid = ''): Promise<QueueAppointment[]> {
  const doctor = useAppStore.getState().loggedInUserDetails
  const oid = fieldText(doctor?.oid)
  const db = await getFirestoreDb()
  const { doc, getDoc, getDocs } = await import('firebase/firestore')
  const opened = await getDoc(doc(db, 'appointments', openedId))
  const { full_date } = toAppointment(openedId, opened.data() ?? {}, oid)
  const waiting = await dayQuery(db, {
    workspaceId: fieldText(doctor?.['b-id']),
    dayStart: Math.max(startOfDay().getTime(), startOfDay(full_date).getTime()),
    statuses: ['OG', 'CK', 'BK'],
    doctors: [...new Set([oid, otherOid || oid])],
  })
  const { docs } = await getDocs(waiting)
  return docs.map((document) => toAppointment(document.id, document.data(), oid))
}
