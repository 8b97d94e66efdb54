/*
 * Builds the Firestore query for one workspace's unarchived appointments of one local day, without
 * running it.
 */
import type { Firestore, Query } from 'firebase/firestore'
import type { AppointmentFilter } from './appointment-list'
import { addDays } from './days'

type DayFilter = Pick<AppointmentFilter, 'workspaceId' | 'dayStart'> & {
  /**
   * Leave this out rather than pass an empty list: Firestore rejects `in` without values.
   */
  statuses?: string[] | undefined
  doctors?: string[] | undefined
}

/** One day's appointments in the order of their times. Without statuses or doctors, those of all. */
export async function dayQuery(
  db: Firestore,
  { workspaceId, dayStart, statuses, doctors }: DayFilter,
): Promise<Query> {
  const { collection, orderBy, query, where } = await import('firebase/firestore')
  // The end is exclusive, so an appointment at midnight belongs to one day only. `addDays` counts
  // calendar days, which also fits days of 23 or 25 hours.
  return query(
    collection(db, 'appointments'),
    where('bid', '==', workspaceId),
    where('archive', '==', false),
    where('full_date', '>=', new Date(dayStart)),
    where('full_date', '<', new Date(addDays(dayStart, 1))),
    ...(statuses ? [where('status', 'in', statuses)] : []),
    ...(doctors ? [where('doctor_oid', 'in', doctors)] : []),
    orderBy('full_date'),
  )
}
