import { withAuthRetry } from '@/core/request'
import { scribeService } from '@/features/recording/engine'

/** One session of a patient's history. */
export interface SessionHistoryEntry {
  txn_id: string
  /** A date string; empty or absent when it is unknown. */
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
  if (response?.status_code !== 200) return null
  const all = response.data ?? []
  return { sessions: all.filter(({ txn_id }) => txn_id !== sessionId), hasMore: all.length >= count }
}
