/*
 * Fetches one slice of the session history and turns the untyped reply into list items. Failures
 * come back as an error text in the result, so callers test for that and need no catch for a
 * refused request. Each item also remembers which patient the store named at request time, which
 * later tells whether the list or the store has the newer link.
 */
import { fieldText, recordOf, recordsOf, type OutsideRecord } from '@common/outside-data.ts'
import { getVoiceApiHost } from '@/core/hosts'
import { apiResult, handleForbidden } from '@/core/request'
import { useAppStore, type SessionContent, type SessionPatient } from '@/core/store'
import { telemetry } from '@/core/telemetry'
import { formatDateTime } from '@/core/ui'
import { toSessionPatient } from '@/features/patient'
import { addDays } from '@/features/queue'
import { isRangeSet, type DayRange } from './date-range'

export interface PastSessionItem {
  txn_id: string
  processing_status: string
  patient_details: SessionPatient | null
  /** Whom the store named when the list was requested. */
  stored_patient: SessionPatient | null | undefined
  additional_data: unknown
  /** When it was created, as shown. Formatted once, since the list is regrouped with every slice. */
  day: string
  time: string
}

/**
 * The store's patient is newer than the list's if they were linked or unlinked since. Else another computer may have
 * corrected them.
 */
export const linkedPatientOf = (item: PastSessionItem, session: SessionContent | undefined) =>
  session?.created_at && session.patient_details !== item.stored_patient
    ? session.patient_details
    : item.patient_details

const FAILED = 'Failed to fetch session history'

/** One slice of the doctor's sessions, newest first. */
export async function fetchTransactionHistory(
  offset: number,
  count: number,
  range: DayRange,
): Promise<{ entries: PastSessionItem[]; receivedCount: number } | { error: string }> {
  // The end of a range is the start of its last day, so the query extends it to that day's last
  // millisecond. An end of 5 March 00:00 is sent as 5 March 23:59:59.999 local time, written in
  // UTC. A bound that isn't set is left out of the query.
  const query = new URLSearchParams({
    count: String(count),
    offset: String(offset),
    ...(range.from && { from_date: new Date(range.from).toISOString() }),
    ...(range.to && { to_date: new Date(addDays(range.to, 1) - 1).toISOString() }),
  })
  // Read before the request goes out. A patient linked while the reply is on its way then differs
  // from the remembered one, and the store's link wins. Reading it afterwards would hide that
  // change.
  const { sessionV2ContentById: stored } = useAppStore.getState()
  const result = await apiResult<unknown>(`${getVoiceApiHost()}/transaction/history?${query}`)
  if (result.ok) {
    const { data } = recordOf(result.data)
    if (!Array.isArray(data)) return { error: FAILED }
    // Entries without an id are dropped, but the received count still includes them. With 10
    // received and 1 dropped, the caller gets 9 items and moves its offset by 10, in step with the
    // server.
    const entries = recordsOf(data)
      .map((entry) => toItem(entry, stored))
      .filter(({ txn_id }) => txn_id)
    return { entries, receivedCount: data.length }
  }
  // A refusal gets its own message and returns before the telemetry below, so it isn't logged as
  // an error here.
  if (result.status_code === 403) {
    void handleForbidden()
    return { error: 'Authentication required. Please login again.' }
  }
  const extra = { action: 'transaction_history', offset, has_date_range: isRangeSet(range) }
  telemetry.error(new Error(result.error), { domain: 'api', component: 'voice', extra })
  return { error: FAILED }
}

/**
 * The remembered patient is undefined if the store doesn't hold the session, and null if the store
 * holds it with no patient linked.
 */
function toItem(entry: OutsideRecord, stored: Record<string, SessionContent>): PastSessionItem {
  const { date, time } = formatDateTime(fieldText(entry['created_at']))
  const txn_id = fieldText(entry['txn_id'])
  return {
    txn_id,
    stored_patient: stored[txn_id]?.patient_details,
    processing_status: fieldText(entry['processing_status']),
    patient_details: toSessionPatient(entry['patient_details']),
    additional_data: entry['additional_data'],
    day: date || 'Unknown date',
    time,
  }
}
