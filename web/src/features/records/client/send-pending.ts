import { withTimeLimit } from '@common/time-limit.ts'
import { createRecordsClient } from './create-records-client'
import { recordsDb } from './db/records-db'
import { hasRecordsDb } from './db/schema'
import { whenSynced } from './sync-manager'

export async function hasPendingRows(): Promise<boolean> {
  if (!(await hasRecordsDb())) return false
  return (await recordsDb.getPendingRecordsCount()) + (await recordsDb.getPendingCasesCount()) > 0
}

/** Syncs for up to `limitMs`. False when an upload or a change is still unsent. */
export async function sendPending(limitMs: number): Promise<boolean> {
  const isPending = () => withTimeLimit(limitMs, hasPendingRows)
  if (!(await isPending())) return true
  // A new client starts a sync.
  createRecordsClient()
  await withTimeLimit(limitMs, whenSynced).catch(() => {})
  return !(await isPending().catch(() => true))
}
