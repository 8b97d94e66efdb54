import { getVoiceApiHost } from '@/core/hosts'
import { apiResult, handleAuthDead } from '@/core/request'
import type { SessionPatient } from '@/core/store'
import { telemetry } from '@/core/telemetry'
import { formatDateTime } from '@/core/ui'
import { toSessionPatient } from '@/features/patient'
import { addDays } from '@/features/queue'
import { isRangeSet, type DayRange } from './date-range'

interface HistoryEntry {
  txn_id: string
  /** Epoch seconds, as a number or string, or a date string. */
  created_at?: string | number | null
  processing_status?: string
  patient_details?: object | null
  additional_data?: unknown
}

export interface PastSessionItem extends HistoryEntry {
  patient_details: SessionPatient | null
  /** `created_at` as shown. Formatted once, since the list is regrouped with every slice. */
  day: string
  time: string
}

const FAILED = 'Failed to fetch session history'

/** One slice of the doctor's sessions, newest first. */
export async function fetchTransactionHistory(
  offset: number,
  count: number,
  range: DayRange,
): Promise<{ entries: PastSessionItem[] } | { error: string }> {
  const query = new URLSearchParams({
    count: String(count),
    offset: String(offset),
    ...(range.from && { from_date: new Date(range.from).toISOString() }),
    ...(range.to && { to_date: new Date(addDays(range.to, 1) - 1).toISOString() }),
  })
  const result = await apiResult<{ data?: unknown } | null>(
    `${getVoiceApiHost()}/transaction/history?${query}`,
  )
  if (result.ok) {
    const entries = Array.isArray(result.data?.data) ? (result.data.data as HistoryEntry[]) : []
    return { entries: entries.map(toItem) }
  }
  if (result.status_code === 403) {
    handleAuthDead()
    return { error: 'Authentication required. Please login again.' }
  }
  const extra = { action: 'transaction_history', offset, has_date_range: isRangeSet(range) }
  telemetry.error(new Error(result.error), { domain: 'api', component: 'voice', extra })
  return { error: FAILED }
}

function toItem(entry: HistoryEntry): PastSessionItem {
  const { date, time } = formatDateTime(entry.created_at ?? '')
  return { ...entry, patient_details: toSessionPatient(entry.patient_details), day: date, time }
}
