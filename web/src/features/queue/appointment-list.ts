import {
  compareAppointments,
  signatureOf,
  toAppointment,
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
  /** `shown` is replaced only when the signature changes; `latest` has the current sort values. */
  private readonly known = new Map<string, { shown: QueueAppointment; latest: QueueAppointment }>()
  private list: QueueAppointment[] = []

  constructor(filter: AppointmentFilter) {
    this.filter = filter
  }

  /** Takes one query's snapshot: the ids of all its documents, and those that were added or modified. */
  update(query: number, ids: string[], changed: AppointmentDocument[]): void {
    this.idsByQuery[query] = ids
    for (const document of changed) {
      const latest = toAppointment(document.id, document.data(), this.filter.ownOid)
      const before = this.known.get(document.id)?.shown
      const shown = before && signatureOf(before) === signatureOf(latest) ? before : latest
      this.known.set(document.id, { shown, latest })
    }
  }

  /** The same array as last time when nothing visible has changed. */
  read(): QueueAppointment[] {
    const { statuses, doctors, sortOrders } = this.filter
    // An appointment that moves to another doctor can be in two queries for a moment.
    const next = [...new Set(this.idsByQuery.flat())]
      .flatMap((id) => this.known.get(id) ?? [])
      .filter(({ latest }) => statuses.includes(latest.status) && doctors.includes(latest.doctor_oid))
      .sort((a, b) => compareAppointments(a.latest, b.latest, sortOrders))
      .map(({ shown }) => shown)
    if (next.length !== this.list.length || next.some((one, index) => one !== this.list[index]))
      this.list = next
    return this.list
  }
}
