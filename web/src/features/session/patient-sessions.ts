import { fieldText, recordsOf } from '@common/outside-data.ts'
import { withAuthRetry } from '@/core/request'
import { scribeService } from '@/features/recording/engine'

/** One session of a patient's history. */
export interface SessionHistoryEntry {
  txn_id: string
  /** As the service sent it; empty or absent when it is unknown. */
  created_at?: string | undefined
  /** The id of a consultation mode. */
  mode?: string | undefined
}

interface PatientSessions {
  /** Excludes the session on screen. */
  sessions: SessionHistoryEntry[]
  hasMore: boolean
}

/** The patient's most recent sessions; null if they could not be read. */
export async function fetchPatientSessions(
  request: { sessionId: string; patientOid: string; count: number },
  label: string,
): Promise<PatientSessions | null> {
  const { sessionId, patientOid: oid, count } = request
  const response = await withAuthRetry(
    () => scribeService.getSessionHistory({ txn_count: count, oid }),
    label,
  ).catch(() => null)
  if (!response?.ok) return null
  const data: unknown = response.data
  if (!Array.isArray(data)) return null
  const sessions = recordsOf(data).map(({ txn_id, created_at, mode }) => ({
    txn_id: fieldText(txn_id),
    created_at: fieldText(created_at),
    mode: fieldText(mode),
  }))
  return {
    sessions: sessions.filter(({ txn_id }) => txn_id && txn_id !== sessionId),
    hasMore: data.length >= count,
  }
}
