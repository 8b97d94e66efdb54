/*
 * Sends one finished audio file through the same upload function as recorded chunks and returns
 * the service's reply with its HTTP status. The arguments are checked first, so bad input throws
 * before anything is sent.
 */
import { ValidationError } from './errors'
import type { UploadTarget } from './protocol/records'
import type { ProtocolTransport } from './protocol/transport'
import type { WithStatus } from './results'
import { uploadChunkFile } from './storage'

export interface UploadedFile {
  fileName: string
  status: number
  headers: Record<string, string>
  response: unknown
}

/** Uploads a whole recording that was made elsewhere. */
export async function uploadAudioFile(
  transport: ProtocolTransport,
  file: Blob,
  fileName: string,
  upload: UploadTarget,
  provider?: string | null,
): Promise<WithStatus<UploadedFile>> {
  if (!file?.size) throw new ValidationError('A non-empty audio file is required')
  if (!fileName?.trim()) throw new ValidationError('fileName is required')
  const isForm = typeof upload === 'object' && upload !== null
  if (!isForm && !(typeof upload === 'string' && upload.trim()))
    throw new ValidationError('upload (upload_url payload) is required')
  // A missing or blank provider is chosen by the shape of `upload`: an object gives `aws`, a URL
  // string gives `backend`. A given name is normalised, so " AWS " becomes `aws`.
  const storageProvider = provider?.trim().toLowerCase() || (isForm ? 'aws' : 'backend')
  const response = await uploadChunkFile(transport, { fileName, blob: file, upload, storageProvider })
  const { status, headers, data } = response
  return { data: { fileName, status, headers, response: data }, httpStatus: status }
}
