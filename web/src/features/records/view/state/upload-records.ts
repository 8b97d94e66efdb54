/*
 * Uploads files in batches and writes the progress to the store's upload queue. `uploadRecords`
 * queues the entries and sets aside unsupported files, then passes the rest to `send` one batch at
 * a time. `send` matches the answers to its files and throws if the call as a whole failed, which
 * lets the caller collect the error and go on.
 */
import { UPLOAD_LIMITS, type BatchRequestItem } from '../../client'
import { getRecordsClient, makeUploadItem, type RecordsViewStore } from '../../kit'

interface UploadEntry {
  file: File
  documentType: string
  documentDateMs: number
  tags?: string[]
  caseIds?: string[]
}

interface Upload extends UploadEntry {
  id: string
  contentType: string
}

const OFFLINE = "No internet connection. Your upload will retry automatically when you're back online."

const TYPE_BY_EXTENSION = new Map([
  ['pdf', 'application/pdf'],
  ['png', 'image/png'],
  ['jpg', 'image/jpeg'],
  ['jpeg', 'image/jpeg'],
])

/**
 * The file's own type wins if it is accepted, else the extension decides: `6.JPG` without a type
 * becomes `image/jpeg`. Undefined means unsupported.
 */
function contentTypeOf({ type, name }: File): string | undefined {
  if (UPLOAD_LIMITS.validContentTypes.includes(type.toLowerCase())) return type.toLowerCase()
  return TYPE_BY_EXTENSION.get(name.toLowerCase().split('.').at(-1)!)
}

const toBatchRequest = (upload: Upload): BatchRequestItem => ({
  documentType: upload.documentType,
  documentDate: Math.floor(upload.documentDateMs / 1000),
  ...(upload.tags?.length && { tags: upload.tags }),
  ...(upload.caseIds?.length && { cases: upload.caseIds }),
  files: [{ contentType: upload.contentType, file_size: upload.file.size }],
})

async function send(store: RecordsViewStore, uploads: Upload[]): Promise<void> {
  const { bid, patientId, uploadQueue } = store.getState()
  for (const { id } of uploads) uploadQueue.updateProgress(id, 0)
  try {
    const { message, batch_response: answers } = await getRecordsClient().addDocument({
      bid,
      patientId,
      batchRequests: uploads.map(toBatchRequest),
      files: uploads.map(({ file }) => [file]),
      filenames: uploads.map(({ file }) => [file.name]),
    })
    if (message === 'queued_offline' || !answers?.length) throw new Error(OFFLINE)
    for (const [index, { id }] of uploads.entries()) {
      // Answers belong to files by position, so a file without an answer counts as failed.
      const response = answers[index]
      if (!response || response.error_details) uploadQueue.markFailed(id)
      else uploadQueue.markCompleted(id, response.document_id ?? '')
    }
  } catch (error) {
    for (const { id } of uploads) uploadQueue.markFailed(id)
    throw error
  }
}

/**
 * Keeps ids unique when two files have the same name.
 */
let uploadCount = 0

/** Each entry's outcome goes to the store's upload queue. A failure stops no other file, and is thrown at the end. */
export async function uploadRecords(store: RecordsViewStore, entries: UploadEntry[]): Promise<void> {
  const { uploadQueue } = store.getState()
  const failures: unknown[] = []
  // The whole selection is queued before the first send.
  const uploads = entries.flatMap((entry): Upload[] => {
    const id = `upload-${++uploadCount}-${entry.file.name}`
    const contentType = contentTypeOf(entry.file)
    uploadQueue.add(makeUploadItem(id, entry.file))
    if (contentType) return [{ ...entry, id, contentType }]
    uploadQueue.markFailed(id)
    failures.push(new Error(`${entry.file.name} is not a PDF, JPG or PNG file.`))
    return []
  })
  // `splice` empties the array from the front, so the loop ends; with a limit of five, seven files
  // go as five and two.
  while (uploads.length > 0)
    await send(store, uploads.splice(0, UPLOAD_LIMITS.maxBatches)).catch((error) => failures.push(error))
  // Unsupported files are recorded before sending starts, so their error comes ahead of an offline
  // one.
  if (failures.length > 0) throw failures[0]
}
