import type { DescribeResponse, SmartReport } from '../types'
import { storeChanged, type ChangedSince } from './changes'
import { upsertTags, removeContent } from './record-table'
import {
  inTransaction,
  nowInSeconds,
  openRecordsDb,
  RECORD_STORES,
  type LocalRecord,
  type StoredFile,
} from './schema'

export type CachedFile = StoredFile & { fileData: Blob }

const holdsBytes = (file: StoredFile): file is CachedFile => file.fileData !== undefined

/** Until a record is uploaded, its cached files are the only copy. */
const isOnlyCopy = (row: LocalRecord | undefined) => row !== undefined && row.syncState !== 'upload_success'

/** A record's content: its files and its smart report. */
export const contentTable = {
  /** The record's files when all of them are stored, else none. */
  async getCachedFiles(id: string): Promise<CachedFile[]> {
    const files = (await (await openRecordsDb()).get('record_meta', id))?.files ?? []
    return files.every(holdsBytes) ? files : []
  },

  async getSmartReport(id: string): Promise<SmartReport | null> {
    const row = await (await openRecordsDb()).get('smart_reports', id)
    return row ? { verified: row.verified, unverified: row.unverified } : null
  },

  /** Replaces the stored files of each given type, so pass all files of a type at once. Counts as a visit. */
  upsertRecordMeta: (documentID: string, files: StoredFile[], wasChangedMeanwhile: () => boolean) =>
    inTransaction(['records', 'record_meta'], async (transaction) => {
      const store = transaction.objectStore('record_meta')
      const [row, stored] = await Promise.all([
        transaction.objectStore('records').get(documentID),
        store.get(documentID),
      ])
      if (files.length === 0 || wasChangedMeanwhile() || isOnlyCopy(row)) return
      const kept = stored?.files.filter((old) => !files.some((file) => file.fileType === old.fileType)) ?? []
      await store.put({ documentID, files: [...kept, ...files], lastVisit: nowInSeconds() })
    }),

  stampLastVisit: (id: string) =>
    inTransaction(['record_meta'], async (transaction) => {
      const store = transaction.objectStore('record_meta')
      const meta = await store.get(id)
      if (meta) await store.put({ ...meta, lastVisit: nowInSeconds() })
    }),

  /** Stores a describe response, except its files. A FHIR record keeps neither files nor report. */
  async storeDescription(id: string, response: DescribeResponse, hasFhir: boolean, changed: ChangedSince) {
    const isWritten = await inTransaction(RECORD_STORES, async (transaction) => {
      const row = await transaction.objectStore('records').get(id)
      if (changed('content', id)) return false
      const keepsEdit = Boolean(row?.isEdited) || changed('record', id)
      if (!keepsEdit) await upsertTags(transaction, id, response.tags)
      if (hasFhir && !isOnlyCopy(row)) await removeContent(transaction, id)
      if (!hasFhir && response.smart_report) {
        const { verified, unverified } = response.smart_report
        await transaction.objectStore('smart_reports').put({ documentID: id, verified, unverified })
      }
      if (!row) return false
      await transaction.objectStore('records').put(describedRow(row, response, keepsEdit))
      return true
    })
    if (isWritten) storeChanged.records.emit()
  },
}

const describedRow = (row: LocalRecord, response: DescribeResponse, keepsEdit: boolean): LocalRecord => ({
  ...row,
  ...(!keepsEdit && {
    documentType: response.document_type ?? row.documentType,
    documentDate: response.document_date_epoch ?? row.documentDate,
  }),
  source: response.source || row.source,
  isSmart: Boolean(response.smart_report),
  isAnalyzing: false,
})
