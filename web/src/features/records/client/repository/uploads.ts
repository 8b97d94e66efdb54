/*
 * Takes new records from the caller to the service and its file storage, by way of the cache when
 * there is one. Adding documents stores the rows, asks the service for presigned forms, posts the
 * files to them and writes the outcome to each row's sync state. The sync reuses the form request
 * and the posting step for rows left as 'uploading' or 'upload_failure'. Answers are matched to
 * uploads, and forms to files, by position, so these arrays must keep their order throughout.
 */
import { isRecord } from '@common/is-record.ts'
import type { CachedFile } from '../db/content-table'
import type { RecordsDb } from '../db/records-db'
import { nowInSeconds, type LocalRecord } from '../db/schema'
import {
  hasStatus,
  NalvoCareApiError,
  StorageLimitExceededError,
  UploadFailedError,
  type UploadFailure,
} from '../errors'
import { makeThumbnail } from '../files'
import type { OperationLog } from '../logger'
import { DOCUMENTS, patientHeader } from '../paths'
import type { AuthorizationEntry, AuthorizationResponse, BatchRequestItem, FileContent } from '../types'
import { recordsInFlight } from './locks'
import type { RecordsRepository } from './repository'
import { validateBatchRequests } from './upload-limits'

interface AddDocumentOptions {
  batchRequests: BatchRequestItem[]
  /** For each item, its files in the order of its `files` entries. */
  files: FileContent[][]
  filenames?: string[][]
  bid: string
  patientId: string
}

interface UploadFileOptions {
  presignedUrl: string
  fields: Record<string, string>
  file: FileContent
  filename?: string
}

interface Upload {
  document_id: string
  item: BatchRequestItem
  files: CachedFile[]
}

export async function obtainAuthorization(
  repo: RecordsRepository,
  { batchRequests, patientId }: Pick<AddDocumentOptions, 'batchRequests' | 'patientId'>,
): Promise<AuthorizationResponse> {
  // Runs outside `reporting`, so a bad batch rejects without passing through it, unlike in
  // `addDocument`.
  validateBatchRequests(batchRequests)
  return repo.reporting(requestForms(repo, batchRequests, patientId))
}

export const uploadFile = (
  repo: RecordsRepository,
  { presignedUrl, fields, file, filename = 'upload' }: UploadFileOptions,
) => repo.reporting(repo.network.uploadToS3(presignedUrl, fields, file, filename))

/**
 * Keeps the records and their files in the cache, then sends them. When the service can't be reached they
 * wait for the next sync, and the result's message is "queued_offline".
 */
export function addDocument(repo: RecordsRepository, options: AddDocumentOptions) {
  return repo.reporting(storeAndSend(repo, options))
}

async function storeAndSend(repo: RecordsRepository, options: AddDocumentOptions) {
  const { bid, patientId } = options
  validateBatchRequests(options.batchRequests)
  // The ids are settled here, before anything is stored, because the lock, the cached row and the
  // request must all use the same one. A missing file also throws here, while there is still
  // nothing to undo.
  const uploads = options.batchRequests.map((item, index) => toUpload(item, index, options))
  const tempIds = uploads.map((upload) => upload.document_id)
  const log = repo.logger.of('create', 'records', { patientOid: patientId, bid })
  // Locked before the rows exist, or a sync could pick them up and send them too.
  return recordsInFlight.run(tempIds, async () => {
    if (repo.db) {
      await storeUploads(repo.db, uploads, options)
      log.success('database', { count: uploads.length, tempIds })
    }
    const items = uploads.map(({ item }) => item)
    let response: AuthorizationResponse
    try {
      // Only this request can lead to queueing. A failure to post the files comes later, from
      // `sendFiles`, and rejects the whole call.
      response = await requestForms(repo, items, patientId)
    } catch (error) {
      return queueOrRefuse(repo, tempIds, error, log)
    }
    await sendFiles(repo, uploads, response, log)
    return response
  })
}

function toUpload(item: BatchRequestItem, index: number, { files, filenames }: AddDocumentOptions): Upload {
  const document_id = item.document_id ?? crypto.randomUUID()
  const contents = files[index] ?? []
  // Extra contents are ignored; too few are refused, which makes the lookup by `place` below
  // sound.
  if (contents.length < item.files.length)
    throw new NalvoCareApiError(
      `Batch[${index}]: ${item.files.length} files are declared, but ${contents.length} were given.`,
    )
  return {
    document_id,
    item: { ...item, document_id },
    files: item.files.map(({ contentType }, place) => {
      const content = contents[place]!
      // The declared type was checked; a picked file often has none of its own.
      const fileData = new Blob([content], { type: contentType })
      // `postFiles` sends this as the file name. Without a given name, the second file of the
      // first item becomes "file-0-1".
      const documentURI = filenames?.[index]?.[place] ?? `file-${index}-${place}`
      return {
        documentURI,
        fileType: contentType === 'application/pdf' ? 'PDF' : 'IMG',
        contentType,
        fileData,
      }
    }),
  }
}

async function storeUploads(db: RecordsDb, uploads: Upload[], { bid, patientId }: AddDocumentOptions) {
  await db.upsertRecords(uploads, ({ document_id, item, files }) => {
    // Fields with a place of their own in the row are taken out. The rest go to `uploadFields`,
    // which the sync spreads back into its request, so a caller's extra fields survive a retry.
    const {
      document_id: _id,
      files: _files,
      documentType,
      documentDate,
      title,
      tags,
      cases,
      ...others
    } = item
    // The row starts as 'uploading', a state that the sync looks for, so an upload cut off by a
    // closed page is picked up again.
    const row: LocalRecord = {
      documentID: document_id,
      bid,
      oid: patientId,
      documentType: documentType ?? '',
      documentDate,
      title,
      uploadDate: nowInSeconds(),
      fileTypes: [],
      isSmart: false,
      isAnalyzing: false,
      isArchived: false,
      isEdited: false,
      isAbhaLinked: false,
      syncState: 'uploading',
      caseIDs: cases ?? [],
      uploadFields: others,
    }
    return { row, tags, files }
  })
  // Not awaited: the upload doesn't wait for thumbnails, and a failure leaves the record without a
  // local one. The first file exists because validation refuses an empty list.
  for (const { document_id, files } of uploads)
    makeThumbnail(files[0]!.fileData)
      .then((thumbnail) => thumbnail && db.upsertLocalThumbnail(document_id, thumbnail))
      .catch(() => {})
}

async function queueOrRefuse(
  repo: RecordsRepository,
  tempIds: string[],
  error: unknown,
  log: OperationLog,
): Promise<AuthorizationResponse> {
  const { db } = repo
  // A full quota is the one refusal that drops the rows. Any other failure, including a 403 with a
  // different code, keeps them for a later sync.
  if (
    hasStatus(error, 403) &&
    isRecord(error.responseBody) &&
    error.responseBody['code'] === 'STORAGE_LIMIT_EXCEEDED'
  ) {
    if (db) await Promise.all(tempIds.map((id) => db.deleteRecord(id)))
    log.failure('network', { tempIds }, 'storage limit exceeded')
    throw new StorageLimitExceededError()
  }
  // Without a cache nothing could send it later.
  if (!db) throw error
  // Reported here because the caller gets a normal result instead of a rejection.
  repo.report(error)
  log.failure('network', { tempIds }, 'offline — queued for retry')
  await Promise.all(
    tempIds.map((id) => db.patchRecord(id, { syncState: 'upload_failure', isAnalyzing: false })),
  )
  return { error: false, message: 'queued_offline', batch_response: [] }
}

async function sendFiles(
  repo: RecordsRepository,
  uploads: Upload[],
  response: AuthorizationResponse,
  log: OperationLog,
): Promise<void> {
  // The uploads run side by side. `postFiles` returns its errors instead of rejecting, so a failed
  // file in one record doesn't cut short the others.
  const outcomes = uploads.map(async ({ document_id, files }, index): Promise<UploadFailure[]> => {
    const entry = response.batch_response[index]
    // An item that the service refused is not a storage failure: its row is left as it is, and the
    // caller finds the details in the returned response.
    if (entry?.error_details) return []
    const errors = await postFiles(repo, files, entry)
    const isStored = errors.length === 0
    // Written before the error is thrown below, so a record with even one failed file is already
    // marked for the next sync.
    await repo.db?.patchRecord(document_id, {
      syncState: isStored ? 'upload_success' : 'upload_failure',
      isAnalyzing: isStored,
    })
    return errors.map((error) => ({ documentId: document_id, error }))
  })
  const failures = (await Promise.all(outcomes)).flat()
  if (failures.length > 0) {
    log.failure('network', { failures: failures.map(({ documentId }) => documentId) }, 'S3 upload failed')
    throw new UploadFailedError(failures)
  }
  log.success('network', {
    count: uploads.length,
    documentIds: uploads.map((upload) => upload.document_id),
    documentTypes: uploads.map(({ item }) => item.documentType ?? ''),
    caseIDs: [...new Set(uploads.flatMap(({ item }) => item.cases ?? []))],
  })
}

/** Asks for one presigned storage form per file. */
export async function requestForms(
  repo: RecordsRepository,
  items: BatchRequestItem[],
  oid: string,
): Promise<AuthorizationResponse> {
  // The service uses short names for three of the fields. Everything else, such as `document_id`
  // and `files`, passes through under its own name.
  const batch_request = items.map(({ documentType, documentDate, tags, ...others }) => ({
    ...others,
    dt: documentType,
    dd_e: documentDate,
    tg: tags,
  }))
  const body = { batch_request }
  const response = await repo.network.request<Partial<AuthorizationResponse>>(
    'POST',
    DOCUMENTS,
    body,
    patientHeader(oid),
  )
  // A response without a list becomes an empty one. `sendFiles` then finds no entry, and each file
  // fails for want of a form instead of a crash on `undefined`.
  return { ...response, batch_response: response?.batch_response ?? [] }
}

/** Posts each file to its form, and returns the failures. A file without a form counts as failed. */
export async function postFiles(
  repo: RecordsRepository,
  files: CachedFile[],
  entry: AuthorizationEntry | undefined,
): Promise<unknown[]> {
  // The callback is async, so a missing form turns into a rejection of this one post, and the
  // other files are still sent.
  const posts = files.map(async ({ fileData, documentURI }, place) => {
    const form = entry?.forms?.[place]
    if (!form) throw new NalvoCareApiError(`The records service gave no storage form for file ${place}`)
    await repo.network.uploadToS3(form.url, form.fields, fileData, documentURI)
  })
  return (await Promise.allSettled(posts)).flatMap((post) =>
    post.status === 'rejected' ? [post.reason as unknown] : [],
  )
}
