/*
 * Converts a document's markdown to and from its stored form, and writes it to a presigned URL. A
 * write first uses the URL it was given or asks the service for one, and after any failure tries
 * once more with a newly requested URL. Failures come back as false, not as exceptions.
 */
import { base64ToText, textToBase64 } from '@common/base64.ts'
import { isWebPage } from '@common/is-web-page.ts'
import { getTransport, withAuthRetry } from '@/core/request'
import { useAppStore } from '@/core/store'
import { telemetry } from '@/core/telemetry'
import { scribeService } from '@/features/recording/engine'

/** The storage holds markdown as the Base64 of its UTF-8 bytes. */
export const encodeMarkdown = (markdown: string) => textToBase64(markdown)
/**
 * Whitespace around the stored text, such as a final line break, is not part of the Base64.
 */
export const decodeMarkdown = (stored: string) => base64ToText(stored.trim())

/**
 * For other programs, which would show the HTML tags of underlining, highlights and colours, and the backslash of
 * "36\. Caries".
 */
export const markdownToCopy = (markdown: string) =>
  markdown
    .replace(/(?<!\\)<\/?(u|mark|span)( [\w-]+="[^"]*")*>/g, '')
    .replace(/^( *(?:- )?\d+)\\(?=[.)])|\\(?=<)/gm, '$1')

/** Writes a document's markdown. An expired write URL is refreshed once. */
export async function saveDocumentMarkdown(
  sessionId: string,
  documentId: string,
  markdown: string,
  editUrl?: string | null,
): Promise<boolean> {
  const body = encodeMarkdown(markdown)
  const url = editUrl || (await fetchFreshEditUrl(sessionId, documentId))
  if (!url) return false
  // `put` returns false for a network error too, so that also leads to a second attempt, not only
  // an expired URL.
  if (await put(url, body)) return true
  const freshUrl = await fetchFreshEditUrl(sessionId, documentId)
  return freshUrl ? put(freshUrl, body) : false
}

async function put(url: string, body: string): Promise<boolean> {
  try {
    const headers = { 'Content-Type': 'text/plain' }
    const response = await getTransport().request(url, { method: 'PUT', headers, body })
    // A success status is not enough. A network's login page can answer with 200 although nothing
    // was stored, so a web page counts as a failure.
    return response.ok && !isWebPage(await response.text())
  } catch (error) {
    telemetry.error(error, { domain: 'api', component: 's3', extra: { action: 'put_to_s3' } })
    return false
  }
}

async function fetchFreshEditUrl(sessionId: string, documentId: string): Promise<string | null> {
  const response = await withAuthRetry(
    () => scribeService.updateDocument({ document_id: documentId, session_id: sessionId }),
    'fetch document edit url',
  ).catch(() => null)
  const url = response?.ok && response.data?.presigned_url
  if (!url) return null
  // Replaces the old URL in the store, so that a later save that takes it from there doesn't start
  // with the expired one.
  useAppStore.getState().setSessionV2Document(sessionId, documentId, { edit_url: url })
  return url
}
