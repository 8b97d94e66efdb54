import { isRecord } from '@common/is-record.ts'
import { fieldText } from '@common/outside-data.ts'
import { readScribeSessions, type ScribeSessionLink } from '@/features/recording/engine'

export interface SortOrder {
  sort_field: string
  ascending_order: boolean
}

/**
 * What a card of the queue shows or acts on, from a document of the realtime database's "appointments". A change to any
 * of these fields renders the card again, so leave out what no card needs.
 */
export interface QueueAppointment {
  id: string
  patient_oid: string
  doctor_oid: string
  /** "BK" booked, "CK" checked in, "OG" ongoing, "CM" or "CMNP" visit ended, and others. */
  status: string
  /** When the patient is due. */
  full_date: Date
  encounter_id: string | undefined
  /** "tele" for a teleconsultation. */
  mode: string
  tele_link: string | null
  partner_meta: { source: string | undefined; conversation_id: string | undefined } | null
  /** The signed-in doctor's sessions for this appointment, newest first. */
  scribe_sessions: ScribeSessionLink[]
}

/** An appointment with the values that it can be sorted by. */
export interface ListedAppointment {
  appointment: QueueAppointment
  sortValues: ReadonlyMap<string, number | null>
}

export const hasVisitEnded = ({ status }: Pick<QueueAppointment, 'status'>) =>
  status === 'CM' || status === 'CMNP'

const SORT_FIELDS = [
  'start_time',
  'visit_checkin',
  'visit_start',
  'visit_end',
  'end_time',
  'full_date',
  'created_at',
  'updated_at',
  'date',
]

function millisOf(value: unknown): number | null {
  if (typeof value === 'number') return value
  return (value as { toMillis?: () => number } | null | undefined)?.toMillis?.() ?? null
}

const dateOf = (value: unknown) => new Date(millisOf(value) ?? Date.now())

export function toAppointment(id: string, data: Record<string, unknown>, ownOid: string): QueueAppointment {
  const { vc_meta, partner_meta } = data
  return {
    id,
    patient_oid: fieldText(data['patient_oid']),
    doctor_oid: fieldText(data['doctor_oid']),
    status: fieldText(data['status']),
    full_date: dateOf(data['full_date']),
    encounter_id: fieldText(data['aid']) || undefined,
    mode: fieldText(data['mode']),
    tele_link: (isRecord(vc_meta) && fieldText(vc_meta['meet_link'])) || null,
    partner_meta: isRecord(partner_meta)
      ? {
          source: fieldText(partner_meta['source']) || undefined,
          conversation_id: fieldText(partner_meta['conversation_id']) || undefined,
        }
      : null,
    scribe_sessions: readScribeSessions(data, ownOid),
  }
}

export const sortValuesOf = (data: Record<string, unknown>) =>
  new Map(SORT_FIELDS.map((field) => [field, millisOf(data[field])]))

/** By time when there are no sort orders. A missing value sorts last in both directions. */
export function compareAppointments(
  a: ListedAppointment,
  b: ListedAppointment,
  orders: readonly SortOrder[],
) {
  if (orders.length === 0) return a.appointment.full_date.getTime() - b.appointment.full_date.getTime()
  for (const { sort_field, ascending_order } of orders) {
    const first = a.sortValues.get(sort_field) ?? null
    const second = b.sortValues.get(sort_field) ?? null
    if (first === second) continue
    if (first === null || second === null) return first === null ? 1 : -1
    return ascending_order ? first - second : second - first
  }
  return 0
}
