import { isRecord } from '@common/is-record.ts'
import { readScribeSessions, type ScribeSessionLink } from '@/features/recording/engine'

export interface SortOrder {
  sort_field: string
  ascending_order: boolean
}

/** One document of the realtime database's "appointments". */
export interface QueueAppointment {
  id: string
  patient_oid: string
  doctor_oid: string
  /** The workspace. */
  bid: string
  /** "BK" booked, "CK" checked in, "OG" ongoing, "CM" or "CMNP" visit ended, and others. */
  status: string
  /** When the patient is due. */
  full_date: Date
  date: Date
  created_at: Date
  last_action: string
  visit_type: string
  archive: boolean
  encounter_id: string | undefined
  /** "tele" for a teleconsultation. */
  mode: string
  tele_link: string | null
  partner_meta: { source?: string; conversation_id?: string } | null
  /** The signed-in doctor's sessions for this appointment, newest first. */
  scribe_sessions: ScribeSessionLink[]
  sort_values: ReadonlyMap<string, number | null>
}

export const hasVisitEnded = ({ status }: QueueAppointment) => status === 'CM' || status === 'CMNP'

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

const textOf = (value: unknown) => (typeof value === 'string' || typeof value === 'number' ? `${value}` : '')
const dateOf = (value: unknown) => new Date(millisOf(value) ?? Date.now())

export function toAppointment(id: string, data: Record<string, unknown>, ownOid: string): QueueAppointment {
  const { vc_meta, partner_meta } = data
  return {
    id,
    patient_oid: textOf(data['patient_oid']),
    doctor_oid: textOf(data['doctor_oid']),
    bid: textOf(data['bid']),
    status: textOf(data['status']),
    full_date: dateOf(data['full_date']),
    date: dateOf(data['date']),
    created_at: dateOf(data['created_at']),
    last_action: textOf(data['last_action']),
    visit_type: textOf(data['visit_type']) || 'REG',
    archive: data['archive'] === true,
    encounter_id: textOf(data['aid']) || undefined,
    mode: textOf(data['mode']),
    tele_link: (isRecord(vc_meta) && textOf(vc_meta['meet_link'])) || null,
    partner_meta: isRecord(partner_meta) ? partner_meta : null,
    scribe_sessions: readScribeSessions(data, ownOid),
    sort_values: new Map(SORT_FIELDS.map((field) => [field, millisOf(data[field])])),
  }
}

/** Everything that a card shows or acts on. A change to other fields is not worth a render. */
export const signatureOf = (appointment: QueueAppointment): string =>
  JSON.stringify([
    appointment.status,
    appointment.full_date.getTime(),
    appointment.scribe_sessions.map((link) => [link.txn_id, link.context_synced, link.completed]),
    appointment.patient_oid,
    appointment.doctor_oid,
    appointment.mode,
    appointment.tele_link,
    appointment.encounter_id,
    appointment.partner_meta?.source,
    appointment.partner_meta?.conversation_id,
  ])

/** By time when there are no sort orders. A missing value sorts last in both directions. */
export function compareAppointments(a: QueueAppointment, b: QueueAppointment, orders: readonly SortOrder[]) {
  if (orders.length === 0) return a.full_date.getTime() - b.full_date.getTime()
  for (const { sort_field, ascending_order } of orders) {
    const first = a.sort_values.get(sort_field) ?? null
    const second = b.sort_values.get(sort_field) ?? null
    if (first === second) continue
    if (first === null || second === null) return first === null ? 1 : -1
    return ascending_order ? first - second : second - first
  }
  return 0
}
