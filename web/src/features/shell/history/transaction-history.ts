import { fieldText, recordOf, recordsOf, type OutsideRecord } from '@common/outside-data.ts'
import { getVoiceApiHost } from '@/core/hosts'
import { apiResult, handleForbidden } from '@/core/request'
import type { SessionContent, SessionPatient } from '@/core/store'
import { telemetry } from '@/core/telemetry'
import { formatDateTime } from '@/core/ui'
import { toSessionPatient } from '@/features/patient'
import { addDays } from '@/features/queue'
import { isRangeSet, type DayRange } from './date-range'

export interface PastSessionItem {
  txn_id: string
  processing_status: string
  patient_details: SessionPatient | null
  additional_data: unknown
  /** When it was created, as shown. Formatted once, since the list is regrouped with every slice. */
  day: string
  time: string
}

/** The store's copy of a session is newer than the list, even when its patient was unlinked. */
export const linkedPatientOf = (item: PastSessionItem, session: SessionContent | undefined) =>
  session?.created_at ? session.patient_details : item.patient_details

const FAILED = 'Failed to fetch session history'

/** One slice of the doctor's sessions, newest first. */
export async function fetchTransactionHistory(
  offset: number,
  count: number,
  range: DayRange,
): Promise<{ entries: PastSessionItem[]; receivedCount: number } | { error: string }> {
  const query = new URLSearchParams({
    count: String(count),
    offset: String(offset),
    ...(range.from && { from_date: new Date(range.from).toISOString() }),
    ...(range.to && { to_date: new Date(addDays(range.to, 1) - 1).toISOString() }),
  })
  const result = await apiResult<unknown>(`${getVoiceApiHost()}/transaction/history?${query}`)
  if (result.ok) {
    const { data } = recordOf(result.data)
    if (!Array.isArray(data)) return { error: FAILED }
    const entries = recordsOf(data)
      .map(toItem)
      .filter(({ txn_id }) => txn_id)
    return { entries, receivedCount: data.length }
  }
  if (result.status_code === 403) {
    void handleForbidden()
    return { error: 'Authentication required. Please login again.' }
  }
  const extra = { action: 'transaction_history', offset, has_date_range: isRangeSet(range) }
  telemetry.error(new Error(result.error), { domain: 'api', component: 'voice', extra })
  return { error: FAILED }
}

function toItem(entry: OutsideRecord): PastSessionItem {
  const { date, time } = formatDateTime(fieldText(entry['created_at']))
  return {
    txn_id: fieldText(entry['txn_id']),
    processing_status: fieldText(entry['processing_status']),
    patient_details: toSessionPatient(entry['patient_details']),
    additional_data: entry['additional_data'],
    day: date || 'Unknown date',
    time,
  }
}
