import {
  compareAppointments,
  sortValuesOf,
  toAppointment,
  type ListedAppointment,
  type QueueAppointment,
  type SortOrder,
} from './appointment'

export interface AppointmentFilter {
  workspaceId: string
  /** The signed-in doctor, whose session links are read. */
  ownOid: string
  doctors: string[]
  statuses: string[]
  sortOrders: SortOrder[]
  /** Local midnight, in epoch milliseconds. */
  dayStart: number
}

interface AppointmentDocument {
  id: string
  data: () => Record<string, unknown>
}

/**
 * Merges the snapshots of several live queries into one sorted list, preserving the identity of unchanged
 * appointments.
 */
export class AppointmentList {
  private readonly filter: AppointmentFilter
  private readonly idsByQuery: string[][] = []
  private readonly known = new Map<string, ListedAppointment>()
  private list: QueueAppointment[] = []

  constructor(filter: AppointmentFilter) {
    this.filter = filter
  }

  /** Takes one query's snapshot: the ids of all its documents, and those that were added or modified. */
  update(query: number, ids: string[], changed: AppointmentDocument[]): void {
    this.idsByQuery[query] = ids
    for (const document of changed) {
      const data = document.data()
      const latest = toAppointment(document.id, data, this.filter.ownOid)
      const before = this.known.get(document.id)?.appointment
      const appointment = before && JSON.stringify(before) === JSON.stringify(latest) ? before : latest
      this.known.set(document.id, { appointment, sortValues: sortValuesOf(data) })
    }
  }

  /** The same array as last time when nothing visible has changed. */
  read(): QueueAppointment[] {
    const { statuses, doctors, sortOrders } = this.filter
    // An appointment that moves to another doctor can be in two queries for a moment.
    const next = [...new Set(this.idsByQuery.flat())]
      .flatMap((id) => this.known.get(id) ?? [])
      .filter(
        ({ appointment: { status, doctor_oid } }) =>
          statuses.includes(status) && doctors.includes(doctor_oid),
      )
      .sort((a, b) => compareAppointments(a, b, sortOrders))
      .map(({ appointment }) => appointment)
    if (next.length !== this.list.length || next.some((one, index) => one !== this.list[index]))
      this.list = next
    return this.list
  }
}
