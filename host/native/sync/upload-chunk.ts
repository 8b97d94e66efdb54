import { errorText } from '../../../common/error-text.ts'
import { isRecord } from '../../../common/is-record.ts'
import { parseJson } from '../../../common/parse-json.ts'
import { asRecord } from '../../preferences/lenient.ts'
import type { ChunkRow } from '../store/schema.ts'
import { refreshUploadUrl } from './backend-session.ts'
import { isRetryableStatus, parseSyncError, RetryableSyncError, TerminalSyncError } from './errors.ts'
import type { StepContext } from './step-context.ts'

type Audio = Uint8Array<ArrayBuffer>

const uploadLimitMs = 60_000
const expiryMarginMs = 30_000
/** The service's limit. Later chunks are still uploaded; exceeding it is only reported. */
const chunkLimit = 500
const audioType = 'audio/mp3'

/** `expires_at` is epoch seconds or a date. */
export function isUploadUrlExpiring(expiresAt: string | null): boolean {
  if (!expiresAt) return false
  const expiry = /^\d+(\.\d+)?$/.test(expiresAt) ? Number(expiresAt) * 1000 : Date.parse(expiresAt)
  return Date.now() > expiry - expiryMarginMs
}

function chooseUploadTarget(provider: string | null, target: unknown): 'backend' | 'storage' {
  const isBackend = provider ? provider.toLowerCase() === 'backend' : typeof target === 'string'
  return isBackend ? 'backend' : 'storage'
}

export async function uploadChunk(step: StepContext, chunk: ChunkRow): Promise<void> {
  const { id, store } = step
  const name = chunk.chunk_name
  let { meta } = step
  if (!meta.backend_session_id)
    throw new RetryableSyncError({ code: 'no_backend_session', message: 'upload before create' })
  if (!meta.upload_url || isUploadUrlExpiring(meta.expires_at))
    meta = await refreshUploadUrl(step, meta.backend_session_id)

  const target = parseJson(meta.upload_url ?? '') ?? meta.upload_url
  const destination = chooseUploadTarget(meta.storage_provider, target)
  const send = destination === 'backend' ? sendToBackend : sendToStorage
  const response = await send(step, target, name, readChunk(step, name))
  if (response.ok) {
    if (chunk.session_chunk_serial_number === chunkLimit + 1)
      step.reporting.reportEvent('native_session_chunk_limit_exceeded', { local_session_id: id })
    return
  }
  if (destination === 'storage' && response.status === 403) {
    store.updateSyncMeta(id, { expires_at: new Date(0).toISOString() })
    throw new RetryableSyncError({ code: 'upload_url_expired', message: 'presigned upload rejected' })
  }
  if (isRetryableStatus(response.status)) throw new RetryableSyncError(parseSyncError(response))
  const { code, message } = parseSyncError(response, 'upload_failed')
  throw new TerminalSyncError({ code, message: `${name}: ${message}` })
}

function readChunk({ id, store }: StepContext, name: string): Audio {
  try {
    return store.readChunkFile(id, name)
  } catch (error) {
    throw new TerminalSyncError({ code: 'chunk_file_missing', message: `${name}: ${errorText(error)}` })
  }
}

function sendToBackend(step: StepContext, target: unknown, name: string, audio: Audio) {
  if (typeof target !== 'string')
    throw new TerminalSyncError({ code: 'invalid_upload_url', message: 'upload url is not a text' })
  return step.send(
    `upload ${name}`,
    `${target.replace(/\/+$/, '')}/${encodeURIComponent(name)}`,
    { method: 'POST', headers: { 'Content-Type': audioType }, body: audio },
    { headerStyle: 'bearer', timeoutMs: uploadLimitMs },
  )
}

async function sendToStorage(step: StepContext, target: unknown, name: string, audio: Audio) {
  const { url, fields } = asRecord(asRecord(target)['uploadData'])
  if (typeof url !== 'string' || !url || !isRecord(fields))
    throw new TerminalSyncError({ code: 'invalid_upload_url', message: 'aws upload payload malformed' })
  const form = new FormData()
  for (const [field, value] of Object.entries(fields))
    form.append(field, field === 'key' ? String(value).replaceAll('${filename}', () => name) : String(value))
  if (!form.has('Content-Type')) form.append('Content-Type', audioType)
  // Storage ignores every field after the file
  form.append('file', new Blob([audio], { type: audioType }), name)
  const encoded = new Response(form)
  const headers = { 'Content-Type': encoded.headers.get('Content-Type')! }
  const body = new Uint8Array(await encoded.arrayBuffer())
  return step.send(
    `upload ${name}`,
    url,
    { method: 'POST', headers, body },
    { headerStyle: 'none', timeoutMs: uploadLimitMs },
  )
}
