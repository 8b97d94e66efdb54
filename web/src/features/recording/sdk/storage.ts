/*
 * Turns a recorded file and its upload target into one HTTP request. `uploadChunkFile` looks up a
 * provider by name, lets it check the target and describe the request as an `UploadPlan`, and
 * passes that plan to the transport. The providers do no I/O, so a bad target fails before
 * anything is sent. They differ in body format, in where the content type goes and in whether the
 * user's identity is attached.
 */
import * as z from 'zod/mini'
import { UnsupportedStorageProviderError, UploadError } from './errors'
import type { UploadTarget } from './protocol/records'
import type { ProtocolResponse, ProtocolTransport } from './protocol/transport'
import { describeProblems, problemsOf } from './protocol/validator'

interface ChunkFile {
  fileName: string
  blob: Blob
  upload: UploadTarget
}

export interface UploadPlan {
  url: string
  method: 'POST'
  bodyMode: 'multipart' | 'binary'
  formFields?: Record<string, string>
  fileFieldName?: string
  headers: Record<string, string>
  attachAuth: boolean
}

export interface StorageProvider {
  readonly name: string
  prepareUpload(file: ChunkFile): UploadPlan
}

const awsUploadPayload = z.looseObject({
  uploadData: z.looseObject({
    url: z.string().check(z.minLength(1, 'uploadData.url is required')),
    fields: z.record(z.string(), z.string()),
  }),
  folderPath: z.optional(z.string()),
  txn_id: z.optional(z.string()),
})
export type AwsUploadPayload = z.infer<typeof awsUploadPayload>

/** Posts a presigned form straight to object storage, without the user's identity. */
export class AwsStorageProvider implements StorageProvider {
  readonly name = 'aws'

  prepareUpload({ fileName, blob, upload }: ChunkFile): UploadPlan {
    const problems = problemsOf(awsUploadPayload, upload)
    if (problems.length > 0) {
      const message = `Invalid AWS upload payload in session response: ${describeProblems(problems)}`
      throw new UploadError(message, [fileName])
    }
    const { url, fields } = (upload as AwsUploadPayload).uploadData
    // Works on a copy, so the session's upload target keeps its `${filename}` placeholder for the
    // next file.
    const formFields = { ...fields }
    // Only `key` is filled in; the other fields stay as they were signed. The replacement is a
    // function because a string would give `$` sequences in a file name a special meaning.
    if (formFields['key'] !== undefined)
      formFields['key'] = formFields['key'].replaceAll('${filename}', () => fileName)
    // A content type already in the form wins. Otherwise an 'audio/mpeg' blob keeps its type,
    // while an empty or non-audio type becomes 'audio/mp3'.
    if (!Object.hasOwn(formFields, 'Content-Type'))
      formFields['Content-Type'] = blob.type.startsWith('audio/') ? blob.type : 'audio/mp3'
    return {
      url,
      method: 'POST',
      bodyMode: 'multipart',
      formFields,
      fileFieldName: 'file',
      headers: {},
      attachAuth: false,
    }
  }
}

const typesByExtension: Record<string, string> = {
  mp3: 'audio/mp3',
  webm: 'audio/webm;codecs=opus',
  wav: 'audio/wav',
  ogg: 'audio/ogg',
  m4a: 'audio/m4a',
  mp4: 'audio/mp4',
}
const backendTypes = [...Object.values(typesByExtension), 'audio/ogg;codecs=opus']

/** Posts the bytes to the voice service, with the user's identity. */
export class BackendStorageProvider implements StorageProvider {
  readonly name = 'backend'

  prepareUpload({ fileName, blob, upload }: ChunkFile): UploadPlan {
    const target = typeof upload === 'string' ? upload.trim() : ''
    if (!target) {
      const message = `Invalid backend upload payload: expected an upload_url string, got ${typeof upload}`
      throw new UploadError(message, [fileName])
    }
    const extension = fileName.slice(fileName.lastIndexOf('.') + 1).toLowerCase()
    // The extension decides before the blob's own type: '1.MP4' gives 'audio/mp4' whatever the
    // blob says. For '1.flac' a blob type counts only if listed, so 'audio/wav' is kept and
    // 'audio/flac' becomes 'audio/mp3'.
    const type = typesByExtension[extension] ?? (backendTypes.includes(blob.type) ? blob.type : 'audio/mp3')
    // Trailing slashes are dropped and the name is escaped, so '/up//' and '2 b.mp3' end in
    // '/up/2%20b.mp3'.
    return {
      url: `${target.replace(/\/+$/, '')}/${encodeURIComponent(fileName)}`,
      method: 'POST',
      bodyMode: 'binary',
      headers: { 'Content-Type': type },
      attachAuth: true,
    }
  }
}

export const storageProviderRegistry: ReadonlyMap<string, () => StorageProvider> = new Map<
  string,
  () => StorageProvider
>([
  ['aws', () => new AwsStorageProvider()],
  ['backend', () => new BackendStorageProvider()],
])

export function lookupStorageProvider(name: unknown): StorageProvider {
  // Case and outer spaces are ignored, so ' AWS ' finds 'aws'. A name that is not a string fails
  // like an unknown one, reported as empty.
  const make = typeof name === 'string' && storageProviderRegistry.get(name.trim().toLowerCase())
  if (!make) throw new UnsupportedStorageProviderError(typeof name === 'string' ? name : '')
  return make()
}

/** One file, one request; the transport's retry rule applies. */
export async function uploadChunkFile(
  transport: ProtocolTransport,
  file: ChunkFile & {
    storageProvider: string
    maxRetries?: number | undefined
    signal?: AbortSignal | undefined
  },
): Promise<ProtocolResponse> {
  const plan = lookupStorageProvider(file.storageProvider).prepareUpload(file)
  return transport.request({
    method: plan.method,
    url: plan.url,
    headers: plan.headers,
    isUpload: true,
    uploadBlob: file.blob,
    uploadFormFields: plan.formFields,
    uploadFileFieldName: plan.fileFieldName,
    uploadFileName: file.fileName,
    attachAuth: plan.attachAuth,
    maxRetries: file.maxRetries,
    signal: file.signal,
  })
}
