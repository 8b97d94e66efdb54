import { noteChange } from '../db/changes'
import type { TaggedRecord } from '../db/record-table'
import type { RecordsDb } from '../db/records-db'
import type { LocalRecord } from '../db/schema'
import { errorLogFields } from '../errors'
import { documentPath } from '../paths'
import { recordsInFlight } from './locks'
import { withoutUndefined, type RecordsRepository } from './repository'

interface DeleteDocumentOptions {
  documentId: string
  patientId: string
  bid?: string
}

interface EditDocumentOptions extends DeleteDocumentOptions {
  data: {
    documentType?: string
    documentDate?: number
    /** Whether the record is linked to the patient's ABHA account. */
    ndhm?: boolean
    cases?: string[]
    tags?: string[]
  }
}

const editBody = ({ row, tags }: TaggedRecord) => ({
  dt: row.documentType,
  dd_e: row.documentDate,
  cases: row.caseIDs,
  tg: tags.length > 0 ? tags : undefined,
  ndhm: row.isAbhaLinked,
})

/** Never rejects: with a cache, an edit that can't be sent waits for the next sync. */
export async function editDocument(repo: RecordsRepository, options: EditDocumentOptions): Promise<void> {
  const { db } = repo
  const { documentId, data } = options
  const { documentType, documentDate, ndhm, cases, tags } = data
  let oid = options.patientId
  const log = () => repo.logger.of('update', 'records', { patientOid: oid })
  try {
    const fields = withoutUndefined({ documentType, documentDate, isAbhaLinked: ndhm, caseIDs: cases })
    const row = await db?.updateRecord(documentId, () => ({ fields: { ...fields, isEdited: true }, tags }))
    oid = row?.oid ?? oid
    const sent = await recordsInFlight.run([documentId], async () => {
      if (db && row) return sendRecordEdit(repo, db, documentId)
      const body = { dt: documentType, dd_e: documentDate, cases, tg: tags, ndhm }
      await repo.call('PATCH', documentPath(documentId), oid, body)
      return body
    })
    if (sent) log().success('network', { documentId, documentType: sent.dt, caseIDs: sent.cases })
  } catch (error) {
    repo.report(error)
    log().failure('network', { documentId, ...errorLogFields(error) })
  }
}

export const hasEditToSend = (row: LocalRecord) =>
  row.isEdited && row.syncState === 'upload_success' && !row.isArchived

/**
 * Sends the current row, and returns the body; null when no edit is pending. The caller must hold the
 * record's lock.
 */
export async function sendRecordEdit(repo: RecordsRepository, db: RecordsDb, id: string) {
  const record = await db.getTaggedRecord(id)
  if (!record || !hasEditToSend(record.row)) return null
  const body = editBody(record)
  await repo.call('PATCH', documentPath(id), record.row.oid, body)
  noteChange('record', id)
  // An edit made meanwhile is still pending.
  await db.updateRecord(id, (now) =>
    JSON.stringify(editBody(now)) === JSON.stringify(body) ? { fields: { isEdited: false } } : null,
  )
  return body
}

/**
 * Never rejects: with a cache the record leaves the lists at once, and the service is notified when it can be
 * reached.
 */
export async function deleteDocument(repo: RecordsRepository, options: DeleteDocumentOptions): Promise<void> {
  const { db } = repo
  const { documentId } = options
  let oid = options.patientId
  const log = () => repo.logger.of('delete', 'records', { patientOid: oid })
  try {
    const row = await db?.markArchived(documentId)
    oid = row?.oid ?? oid
    if (row && !isUnknownToService(row)) log().success('database', { documentId })
    const where = await recordsInFlight.run([documentId], async () => {
      if (db && row) return sendRecordDeletion(repo, db, documentId)
      await repo.remove(documentPath(documentId), oid)
      return 'network'
    })
    if (where) log().success(where, { documentId, documentType: row?.documentType, caseIDs: row?.caseIDs })
  } catch (error) {
    repo.report(error)
    log().failure('network', { documentId, ...errorLogFields(error) })
  }
}

const isUnknownToService = (row: LocalRecord) =>
  row.syncState === 'upload_failure' && row.updatedAt === undefined

/**
 * Returns where the record was deleted; null when it is gone already. The caller must hold the record's lock.
 */
export async function sendRecordDeletion(repo: RecordsRepository, db: RecordsDb, id: string) {
  const row = await db.getRecord(id)
  if (!row?.isArchived) return null
  const where = isUnknownToService(row) ? 'database' : 'network'
  if (where === 'network') await repo.remove(documentPath(id), row.oid)
  await db.deleteRecord(id)
  return where
}
