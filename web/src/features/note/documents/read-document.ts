import { isWebPage } from '@common/is-web-page.ts'
import { sleep } from '@common/sleep.ts'
import { getTransport } from '@/core/request'
import { useAppStore, type SessionDocument } from '@/core/store'
import { readDocumentDetails } from './api'
import { decodeMarkdown } from './document-markdown'

/**
 * A note's markdown: empty when nothing is stored, null when it could not be read. A transcript is stored unencoded
 * (`raw`), and one that is not there yet is null too.
 */
export async function readDocumentMarkdown(
  sessionId: string,
  documentId: string,
  getUrl?: string | null,
  raw = false,
): Promise<string | null> {
  const stored = await readStored(sessionId, documentId, getUrl).catch(() => FAILED)
  if (stored.text === null) return stored.missing && !raw ? '' : null
  return raw ? stored.text : decodeOrNull(stored.text)
}

const SHORTEST_READ_MS = 500

/** The same for a note on screen, where a placeholder that only flashes is more distracting than one that stays a moment. */
export async function fetchDocumentMarkdown(
  ...document: Parameters<typeof readDocumentMarkdown>
): Promise<string | null> {
  const [markdown] = await Promise.all([readDocumentMarkdown(...document), sleep(SHORTEST_READ_MS)])
  return markdown
}

/** Reads a transcript into the store. */
export async function loadDocumentContent(sessionId: string, document: SessionDocument): Promise<void> {
  const { document_id, get_url } = document
  const content = await fetchDocumentMarkdown(sessionId, document_id, get_url, true)
  if (content !== null) useAppStore.getState().setSessionV2Document(sessionId, document_id, { content })
}

function decodeOrNull(stored: string): string | null {
  try {
    return decodeMarkdown(stored)
  } catch (error) {
    console.error('Error decoding base64 string:', error)
    return null
  }
}

interface Stored {
  text: string | null
  missing?: boolean
}

const FAILED: Stored = { text: null }

/**
 * Storage returns 403 for both an expired URL and a missing object, so only a fresh URL can tell them apart.
 */
async function readStored(sessionId: string, documentId: string, getUrl?: string | null): Promise<Stored> {
  const first = getUrl ? await read(getUrl) : FAILED
  if (first.text !== null) return first
  const freshUrl = await fetchFreshGetUrl(sessionId, documentId)
  // No URL means no object, unless the first read had a URL and failed for another reason
  if (freshUrl === '') return { text: null, missing: !getUrl || first.missing }
  return freshUrl ? read(freshUrl) : FAILED
}

async function read(url: string): Promise<Stored> {
  const response = await getTransport().request(url)
  if (!response.ok) return { text: null, missing: [403, 404].includes(response.status) }
  const text = await response.text()
  return isWebPage(text) ? FAILED : { text }
}

/** Empty when the document has no read URL, null when the request failed. */
async function fetchFreshGetUrl(sessionId: string, documentId: string): Promise<string | null> {
  const data = await readDocumentDetails(documentId, 'fetch document get url')
  if (!data?.presigned_url) return data && ''
  useAppStore.getState().setSessionV2Document(sessionId, documentId, { get_url: data.presigned_url })
  return data.presigned_url
}
