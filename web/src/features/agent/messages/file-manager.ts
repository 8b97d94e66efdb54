import { isWebPage } from '@common/is-web-page.ts'
import { FileError, normalizeError } from '../errors'
import type { PresignedUploadTarget } from '../protocol/envelope'

/** A file must be smaller than this. */
export const MAX_FILE_SIZE = 3 * 1024 * 1024
export const MAX_FILES_PER_MESSAGE = 3
export const UPLOAD_FAILED_TEXT = 'Failed to upload files to presigned URL'
const UPLOAD_LIMIT_MS = 120_000
const ACCEPTED_TYPES = new Set(['application/pdf', 'image/jpeg', 'image/png', 'image/jpg'])

const validateFile = (file: File) => ACCEPTED_TYPES.has(file.type) && file.size < MAX_FILE_SIZE

/** The URL is presigned, so send neither cookies nor a token. */
function buildUploadRequest({ fields }: PresignedUploadTarget, file: File): RequestInit {
  if (!fields) {
    const headers = { 'Content-Type': file.type, 'x-ms-blob-type': 'BlockBlob' }
    return { method: 'PUT', headers, body: file, credentials: 'omit' }
  }
  const body = new FormData()
  for (const [name, value] of Object.entries(fields)) body.append(name, value)
  body.append('file', file)
  return { method: 'POST', body, credentials: 'omit' }
}

/** Holds a message's files and text from the announcement until the platform returns the upload targets. */
export class Filemanager {
  private pendingFiles: File[] = []
  private pendingMessage = ''

  /** Replaces the pending files. Files of the wrong type or size are dropped, as long as one is left. */
  setFilesForUpload(files: File[], message = ''): void {
    this.clearPendingFilesState()
    this.pendingFiles = files.filter(validateFile)
    if (this.pendingFiles.length === 0)
      throw new FileError('File not supported', { context: { stage: 'setFilesForUpload' } })
    if (message.trim()) this.pendingMessage = message
  }

  getPendingFileState(): { files: File[]; message: string; formats: string[]; sizes: number[] } {
    const files = this.pendingFiles
    return {
      files,
      message: this.pendingMessage,
      formats: files.map((file) => file.type),
      sizes: files.map((file) => file.size),
    }
  }

  clearPendingFilesState(): void {
    this.pendingFiles = []
    this.pendingMessage = ''
  }

  /**
   * Returns the ids of the targets that received a file, with the text that belongs to them. Fails unless all files were
   * uploaded: the agent would answer from the others, and nobody would notice. Files and text are taken together, since
   * another message can become pending during the upload.
   */
  async uploadFilesToPresignedUrl(
    targets: PresignedUploadTarget[],
  ): Promise<{ ids: string[]; message: string }> {
    const { files, message } = this.getPendingFileState()
    this.clearPendingFilesState()
    const context = { stage: 'uploadFilesToPresignedUrl' }
    const pairs = files.flatMap((file, i) => (targets[i]?.url?.trim() ? [{ file, target: targets[i] }] : []))
    if (pairs.length === 0 || pairs.length < files.length)
      throw new FileError('No valid presigned URLs provided', { context })

    const ids: string[] = []
    try {
      for (const [i, { file, target }] of pairs.entries()) {
        const response = await fetch(target.url, {
          ...buildUploadRequest(target, file),
          signal: AbortSignal.timeout(UPLOAD_LIMIT_MS),
        })
        const { ok, status, statusText } = response
        if (!ok || isWebPage(await response.text()))
          throw new FileError(`Failed to upload ${file.name} to URL ${i + 1}: ${status} ${statusText}`, {
            context,
          })
        ids.push(target.id)
      }
    } catch (error) {
      throw normalizeError(error, FileError, UPLOAD_FAILED_TEXT, { context })
    }
    return { ids, message }
  }
}
