import { SerialQueue } from '@common/serial-queue.ts'
import type { RecordsDb } from './db/records-db'
import type { LocalCase, LocalRecord } from './db/schema'
import { errorLogFields, UploadFailedError } from './errors'
import type { OperationLog, RecordsLogEvent } from './logger'
import { hasCaseEditToSend, sendCaseCreation, sendCaseDeletion, sendCaseEdit } from './repository/case-edits'
import { casesInFlight, recordsInFlight } from './repository/locks'
import { hasEditToSend, sendRecordDeletion, sendRecordEdit } from './repository/record-edits'
import type { RecordsRepository } from './repository/repository'
import { postFiles, requestForms } from './repository/uploads'

/** One run at a time in the page, whichever client starts it. */
const runs = new SerialQueue()

/** Resolves when the runs started so far have ended. */
export const whenSynced = () => runs.idle()

/** Sends one row, and returns whether to log that as done. */
type Send = (id: string, log: OperationLog) => Promise<unknown>

/**
 * Sends the database's pending changes; the flags on the rows are its queue. The service assigns a request to
 * the business of its token, so rows of any other business wait until the doctor switches back to it.
 */
export class RecordsSyncManager {
  private readonly repo: RecordsRepository
  private readonly db: RecordsDb
  private readonly signedInBid: () => string | undefined
  private running = false

  constructor(repo: RecordsRepository, db: RecordsDb, signedInBid: () => string | undefined) {
    this.repo = repo
    this.db = db
    this.signedInBid = signedInBid
  }

  /** Tries each pending row once. Returns at once while a run of this manager is in progress. */
  async syncAll(): Promise<void> {
    if (this.running) return
    this.running = true
    try {
      await runs.run(() => this.run())
    } finally {
      this.running = false
    }
  }

  private async run(): Promise<void> {
    const log = this.repo.logger.of('create', 'records')
    log.success('network')
    // A care context must exist before a record references it.
    await this.syncPendingCaseCreates()
    await this.syncPendingRecordUploads()
    await Promise.all(
      [
        this.syncPendingCaseEdits(),
        this.syncPendingCaseDeletes(),
        this.syncPendingRecordEdits(),
        this.syncPendingRecordDeletes(),
      ].map((phase) => phase.catch((error: unknown) => this.repo.report(error))),
    )
    log.success('network', undefined, 'sync completed')
  }

  private async syncPendingCaseCreates(): Promise<void> {
    const rows = this.own(await this.db.getAllCases()).filter((row) => !row.isRemoteCreated)
    const cases = rows.map(({ caseID, caseName, caseType }) => ({ caseID, caseName, caseType }))
    await this.phase('create', rows, (id) => sendCaseCreation(this.repo, this.db, id), { cases })
  }

  private async syncPendingRecordUploads(): Promise<void> {
    const states = ['uploading', 'upload_failure'] as const
    const rows = await Promise.all(states.map((state) => this.db.getRecordsBySyncState(state)))
    // Skip what `addDocument` is sending right now.
    const due = this.own(rows.flat()).filter(
      (row) => !row.isArchived && !recordsInFlight.isHeld(row.documentID),
    )
    await this.phase('create', due, (id, log) => this.upload(id, log))
  }

  private async syncPendingCaseEdits(): Promise<void> {
    const rows = this.own(await this.db.getAllCases()).filter(hasCaseEditToSend)
    await this.phase('update', rows, (id) => sendCaseEdit(this.repo, this.db, id))
  }

  private async syncPendingCaseDeletes(): Promise<void> {
    const rows = this.own(await this.db.getArchivedCases())
    await this.phase('delete', rows, (id) => sendCaseDeletion(this.repo, this.db, id))
  }

  private async syncPendingRecordEdits(): Promise<void> {
    const rows = this.own(await this.db.getEditedRecords()).filter(hasEditToSend)
    await this.phase('update', rows, (id) => sendRecordEdit(this.repo, this.db, id))
  }

  private async syncPendingRecordDeletes(): Promise<void> {
    const rows = this.own(await this.db.getArchivedRecords())
    await this.phase('delete', rows, (id) => sendRecordDeletion(this.repo, this.db, id))
  }

  private own<Row extends { bid: string }>(rows: Row[]): Row[] {
    const bid = this.signedInBid()
    return rows.filter((row) => row.bid === bid)
  }

  /** Sends rows of one kind, one at a time. A row that fails stays pending. */
  private async phase(
    action: RecordsLogEvent['eventType'],
    rows: LocalCase[] | LocalRecord[],
    send: Send,
    details?: object,
  ): Promise<void> {
    if (!rows[0]) return
    const { logger } = this.repo
    const [entity, idField, lock] =
      'caseID' in rows[0]
        ? (['cases', 'caseID', casesInFlight] as const)
        : (['records', 'documentID', recordsInFlight] as const)
    logger.of(action, entity).success('network', { count: rows.length, ...details })
    for (const row of rows) {
      // A run can outlast the sign-in that it began under.
      if (row.bid !== this.signedInBid()) return
      const id = 'caseID' in row ? row.caseID : row.documentID
      const log = logger.of(action, entity, { patientOid: row.oid, bid: row.bid })
      try {
        if (await lock.run([id], () => send(id, log))) log.success('network', { [idField]: id })
      } catch (error) {
        this.repo.report(error)
        log.failure('network', { [idField]: id, ...errorLogFields(error) })
      }
    }
  }

  /** Logs its own outcome. */
  private async upload(documentID: string, log: OperationLog): Promise<void> {
    const { repo, db } = this
    const record = await db.getTaggedRecord(documentID)
    if (!record || record.row.syncState === 'upload_success' || record.row.isArchived) return
    const { oid, documentType, documentDate, title, caseIDs, uploadFields } = record.row
    const files = await db.getCachedFiles(documentID)
    if (files.length === 0) return log.failure('database', { documentID })

    const item = {
      ...uploadFields,
      document_id: documentID,
      documentType,
      documentDate,
      title,
      tags: record.tags.length > 0 ? record.tags : undefined,
      cases: caseIDs.length > 0 ? caseIDs : undefined,
      files: files.map(({ contentType, fileData }) => ({ contentType, file_size: fileData.size })),
    }
    const response = await requestForms(repo, [item], oid).catch(async (error: unknown) => {
      await db.patchRecord(documentID, { syncState: 'upload_failure' }).catch(() => {})
      throw error
    })
    const [entry] = response.batch_response
    if (!entry || entry.error_details) return

    const errors = await postFiles(repo, files, entry)
    const allOk = errors.length === 0
    await db.patchRecord(documentID, { syncState: allOk ? 'upload_success' : 'upload_failure' })
    log[allOk ? 'success' : 'failure']('network', { documentID, allOk, documentType, caseIDs })
    if (!allOk) repo.report(new UploadFailedError(errors.map((error) => ({ documentId: documentID, error }))))
  }
}
