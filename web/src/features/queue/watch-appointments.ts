import { messageOf } from '@common/error-text.ts'
import { pointerRest } from '@/core/input'
import { getFirestoreDb } from '@/core/realtime'
import type { QueueAppointment } from './appointment'
import type { AppointmentFilter } from './appointment-list'
import { dayQuery } from './day-query'

/** The database accepts this many combinations of "in" values in one query. */
const MAX_IN_VALUES = 30
const MAX_QUERIES = 3

const UNREACHABLE = "Can't reach the queue. Check your connection."

const doctorsPerQuery = (statuses: number) => Math.max(1, Math.floor(MAX_IN_VALUES / Math.max(1, statuses)))

/** Which filters the database applies. The rest are applied on the client. */
export function planAppointmentQuery(statuses: number, doctors: number) {
  if (statuses <= MAX_IN_VALUES && doctors <= doctorsPerQuery(statuses) * MAX_QUERIES)
    return 'status-and-doctor'
  return doctors <= MAX_IN_VALUES * MAX_QUERIES ? 'doctor-only' : 'unfiltered'
}

export interface AppointmentWatcher {
  /** Called once every query has delivered, and at each change. */
  onList: (appointments: QueueAppointment[]) => void
  onError: (message: string, isPermissionError: boolean) => void
}

const PERMISSION_ERROR =
  /permission-denied|unauthenticated|PERMISSION_DENIED|Missing or insufficient permissions/

/** Whether a new sign-in to the database may help. */
export const isPermissionError = (error: unknown) =>
  PERMISSION_ERROR.test(`${(error as { code?: string }).code} ${messageOf(error)}`)

/** Subscribes to one day's appointments until the returned function is called. */
export function watchAppointments(filter: AppointmentFilter, watcher: AppointmentWatcher): () => void {
  const stops: (() => void)[] = []
  let isStopped = false
  let mergeTimer: ReturnType<typeof setTimeout> | undefined

  const stop = () => {
    isStopped = true
    clearTimeout(mergeTimer)
    for (const stopQuery of stops) stopQuery()
  }
  // Without one of its queries the list would be incomplete, so the others end too.
  const fail = (error: unknown, fallback: string) => {
    if (isStopped) return
    stop()
    const message = messageOf(error, fallback)
    watcher.onError(message, isPermissionError(error))
  }

  const listen = async () => {
    const db = await getFirestoreDb()
    const { workspaceId, doctors, statuses, dayStart } = filter
    const plan = planAppointmentQuery(statuses.length, doctors.length)
    const size = {
      'status-and-doctor': doctorsPerQuery(statuses.length),
      'doctor-only': MAX_IN_VALUES,
      unfiltered: doctors.length,
    }[plan]
    const count = Math.ceil(doctors.length / size)
    const queries = await Promise.all(
      Array.from({ length: count }, (_, index) =>
        dayQuery(db, {
          workspaceId,
          dayStart,
          statuses: plan === 'status-and-doctor' ? statuses : undefined,
          doctors: plan === 'unfiltered' ? undefined : doctors.slice(index * size, (index + 1) * size),
        }),
      ),
    )
    const [{ onSnapshot }, { AppointmentList }] = await Promise.all([
      import('firebase/firestore'),
      import('./appointment-list'),
    ])
    if (isStopped) return
    const list = new AppointmentList(filter)
    const states = Array<'waiting' | 'delivered' | 'unreachable'>(count).fill('waiting')

    let shownIds = ''
    const readIds = () => String(list.read().map(({ id }) => id))
    const merge = async () => {
      // The doctor may be on the way to a card, and another would come under the click
      if (shownIds && shownIds !== readIds()) await pointerRest()
      if (isStopped) return
      mergeTimer = undefined
      if (states.includes('unreachable')) watcher.onError(UNREACHABLE, false)
      else if (!states.includes('waiting')) {
        shownIds = readIds()
        watcher.onList(list.read())
      }
    }
    for (const [index, live] of queries.entries()) {
      const stopQuery = onSnapshot(
        live,
        // Otherwise the server's confirmation of an empty list would never arrive.
        { includeMetadataChanges: true },
        (snapshot) => {
          const changed = snapshot.docChanges().flatMap(({ type, doc }) => (type === 'removed' ? [] : doc))
          list.update(
            index,
            snapshot.docs.map(({ id }) => id),
            changed,
          )
          // Offline, the client reads from its cache, and an empty cache says nothing about the queue.
          states[index] = snapshot.empty && snapshot.metadata.fromCache ? 'unreachable' : 'delivered'
          mergeTimer ??= setTimeout(() => void merge())
        },
        (error) => fail(error, 'Failed to listen to appointments'),
      )
      stops.push(stopQuery)
    }
  }
  listen().catch((error: unknown) => fail(error, 'Failed to setup appointments listener'))
  return stop
}
