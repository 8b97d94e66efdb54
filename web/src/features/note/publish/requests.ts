/*
 * Talks to the voice API and to the vault's storage on behalf of publishing. API requests go
 * through one helper that adds the host and reads the answer, while the PDF is posted straight to
 * the address in the upload form. Failures come back as an outcome with a status code and are not
 * thrown, so callers decide by that number alone.
 */
import { messageOf } from '@common/error-text.ts'
import { isWebPage } from '@common/is-web-page.ts'
import { parseJson } from '@common/parse-json.ts'
import { getApiHost } from '@/core/hosts'
import { apiFetch } from '@/core/request'
import type { NoteSection } from '../sections'

/** A presigned multipart upload: its URL, and the fields that must precede the file. */
export interface VaultUploadForm {
  url: string
  fields: Record<string, string>
}

interface RequestOutcome {
  /** 0 if there was no answer. */
  status_code: number
  error?: unknown
}

interface ResponseBody {
  message?: string
  error?: unknown
  data?: { upload?: VaultUploadForm }
}

/**
 * Redirect statuses count as accepted too: 204 and 399 pass, 0 and 400 don't.
 */
export const isAccepted = ({ status_code }: RequestOutcome) => status_code >= 200 && status_code < 400

/**
 * A 502 lies outside the 4xx range that publishNote takes for a refusal, so a publish answered
 * this way stays unconfirmed.
 */
const NOT_FROM_SERVICE: RequestOutcome = { status_code: 502, error: 'A web page came instead of the answer' }

async function call(
  path: string,
  init: RequestInit,
  fallback: string,
): Promise<RequestOutcome & ResponseBody> {
  try {
    const response = await apiFetch(`${getApiHost()}/voice/api/v1${path}`, init)
    const text = await response.text()
    // The status comes last so that a field of the same name in the body can't override it.
    const outcome = { ...(parseJson(text) as ResponseBody | undefined), status_code: response.status }
    return isAccepted(outcome) && isWebPage(text) ? NOT_FROM_SERVICE : outcome
  } catch (error) {
    return { status_code: 0, error: messageOf(error, fallback) }
  }
}

const documentPath = (sessionId: string, documentId: string) =>
  `/sessions/${encodeURIComponent(sessionId)}/documents/${encodeURIComponent(documentId)}`

export function postPublishSections(
  sessionId: string,
  documentId: string,
  sections: NoteSection[],
  documentType?: string,
): Promise<RequestOutcome> {
  // JSON.stringify leaves out an undefined document type, so the key is then missing from the
  // body.
  const body = JSON.stringify({ sections, publish_document_type: documentType })
  const init = { method: 'POST', headers: { 'Content-Type': 'application/json' }, body }
  return call(`${documentPath(sessionId, documentId)}/publish`, init, 'Failed to publish document')
}

export async function requestVaultUploadForm(
  sessionId: string,
  documentId: string,
  documentType?: string,
): Promise<RequestOutcome & { upload: VaultUploadForm | undefined }> {
  const query = documentType ? `?${new URLSearchParams({ publish_document_type: documentType })}` : ''
  const path = `${documentPath(sessionId, documentId)}/vault-upload${query}`
  const { status_code, error, data } = await call(path, { method: 'GET' }, 'Failed to get vault upload form')
  return { status_code, error, upload: data?.upload }
}

/** Without a timeout, an unresponsive storage would leave the note "publishing" forever. */
const UPLOAD_LIMIT_MS = 120_000

/** Sent without credentials, so that the host doesn't add the doctor's token for the storage. */
export async function uploadPdfToVault(form: VaultUploadForm, pdf: Blob): Promise<RequestOutcome> {
  try {
    const body = new FormData()
    for (const [name, value] of Object.entries(form.fields)) body.append(name, value)
    body.append('file', pdf, 'document.pdf')
    // No Content-Type is set, because fetch must add the multipart boundary itself.
    const response = await fetch(form.url, {
      method: 'POST',
      body,
      credentials: 'omit',
      signal: AbortSignal.timeout(UPLOAD_LIMIT_MS),
    })
    const outcome = { status_code: response.status }
    // The status has arrived by now, so a body that can't be read doesn't turn a stored PDF into a
    // failure.
    const text = await response.text().catch(() => '')
    if (isAccepted(outcome)) return isWebPage(text) ? NOT_FROM_SERVICE : outcome
    return { ...outcome, error: text.slice(0, 500) || undefined }
  } catch (error) {
    // A timeout before the answer ends here as well, with status 0.
    return { status_code: 0, error: messageOf(error, 'Failed to upload PDF to vault') }
  }
}
