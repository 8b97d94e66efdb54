import { noteChange } from '../db/changes'
import type { RecordsDb } from '../db/records-db'
import { isCasePending, nowInSeconds, type LocalCase } from '../db/schema'
import { errorLogFields } from '../errors'
import { casePath, CASES } from '../paths'
import type { CaseFields } from '../types'
import { casesInFlight } from './locks'
import { withoutUndefined, type RecordsRepository } from './repository'

interface CreateCaseOptions {
  data: CaseFields & { id: string; display_name: string }
  bid: string
  patientId: string
}

interface DeleteCaseOptions {
  caseId: string
  patientId: string
  bid?: string
}

interface UpdateCaseOptions extends DeleteCaseOptions {
  data: CaseFields
}

const caseBody = (row: LocalCase): CaseFields => ({
  display_name: row.caseName,
  type: row.caseType,
  occurred_at: row.occurredAt,
})

/** With a cache, a care context that can't be sent waits for the next sync. Without one, that is a failure. */
export function createCase(
  repo: RecordsRepository,
  { data, bid, patientId }: CreateCaseOptions,
): Promise<{ id: string }> {
  const { db } = repo
  return casesInFlight.run([data.id], async () => {
    await db?.upsertCases([data], () => ({
      caseID: data.id,
      bid,
      oid: patientId,
      caseName: data.display_name,
      caseType: data.type,
      status: 'A',
      isArchived: false,
      isRemoteCreated: false,
      isEdited: false,
      createdAt: data.occurred_at ?? nowInSeconds(),
      occurredAt: data.occurred_at,
    }))
    try {
      const response = await repo.call<{ id?: string }>('POST', CASES, patientId, data)
      await db?.patchCase(data.id, () => ({ isRemoteCreated: true }))
      return { ...response, id: response?.id || data.id }
    } catch (error) {
      repo.report(error)
      if (!db) throw error
      return { id: data.id }
    }
  })
}

/** Returns whether it was still pending. The caller must hold the care context's lock. */
export async function sendCaseCreation(repo: RecordsRepository, db: RecordsDb, id: string): Promise<boolean> {
  const row = await db.getCase(id)
  if (!row || row.isRemoteCreated) return false
  await repo.call('POST', CASES, row.oid, { id, ...caseBody(row) })
  await db.patchCase(id, () => ({ isRemoteCreated: true }))
  return true
}

/** Never rejects: with a cache, an edit that can't be sent waits for the next sync. */
export async function updateCase(repo: RecordsRepository, options: UpdateCaseOptions): Promise<void> {
  const { db } = repo
  const { caseId, data } = options
  const fields = withoutUndefined({
    caseName: data.display_name,
    caseType: data.type,
    occurredAt: data.occurred_at,
  })
  try {
    let before: LocalCase | undefined
    await db?.patchCase(caseId, (row) => {
      before = row
      return { ...fields, isEdited: true }
    })
    await casesInFlight.run([caseId], async () => {
      if (db && before) await sendCaseEdit(repo, db, caseId, isCasePending(before) ? undefined : before)
      else await repo.call('PATCH', casePath(caseId), options.patientId, data)
    })
  } catch (error) {
    repo.report(error)
  }
}

export const hasCaseEditToSend = (row: LocalCase) => row.isEdited && row.isRemoteCreated && !row.isArchived

/**
 * Sends the current row, and returns whether an edit was pending. Given the service's version of the row,
 * sends only the fields that differ. The caller must hold the care context's lock.
 */
export async function sendCaseEdit(
  repo: RecordsRepository,
  db: RecordsDb,
  id: string,
  confirmed?: LocalCase,
) {
  const row = await db.getCase(id)
  if (!row || !hasCaseEditToSend(row)) return false
  const body = caseBody(row)
  const known: Record<string, unknown> = { ...(confirmed && caseBody(confirmed)) }
  const changes = Object.entries(body).filter(([field, value]) => value !== known[field])
  await repo.call('PATCH', casePath(id), row.oid, Object.fromEntries(changes))
  noteChange('case', id)
  // An edit made meanwhile is still pending.
  await db.patchCase(id, (now) =>
    JSON.stringify(caseBody(now)) === JSON.stringify(body) ? { isEdited: false } : null,
  )
  return true
}

/** Never rejects. The care context's records are kept. */
export async function deleteCase(repo: RecordsRepository, options: DeleteCaseOptions): Promise<void> {
  const { db } = repo
  const { caseId } = options
  let oid = options.patientId
  const log = () => repo.logger.of('delete', 'cases', { patientOid: oid })
  try {
    const row = await db?.markCaseArchived(caseId)
    oid = row?.oid ?? oid
    const params = { caseId, caseName: row?.caseName, caseType: row?.caseType }
    if (db) log().success('database', params)
    const isSent = await casesInFlight.run([caseId], async () => {
      if (db && row) return sendCaseDeletion(repo, db, caseId)
      await repo.remove(casePath(caseId), oid)
      return true
    })
    if (isSent) log().success('network', params)
  } catch (error) {
    repo.report(error)
    log().failure('network', { caseId, ...errorLogFields(error) })
  }
}

/** Returns whether it was still pending. The caller must hold the care context's lock. */
export async function sendCaseDeletion(repo: RecordsRepository, db: RecordsDb, id: string): Promise<boolean> {
  const row = await db.getCase(id)
  if (!row?.isArchived) return false
  await repo.remove(casePath(id), row.oid)
  await db.deleteCase(id)
  return true
}
