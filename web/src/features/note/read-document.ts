import { sleep } from '@common/sleep.ts'
import { getTransport } from '@/core/request'
import { useAppStore, type SessionDocument } from '@/core/store'
import { decodeMarkdown, fetchFreshGetUrl } from './document-markdown'

/** A placeholder that only flashes up disturbs more than one that stays a moment. */
const SHORTEST_READ_MS = 500

/** The document's text; null when it can't be read. A transcript is stored as it is, `raw`. */
export async function fetchDocumentMarkdown(
  sessionId: string,
  documentId: string,
  getUrl?: string | null,
  raw = false,
): Promise<string | null> {
  const [text] = await Promise.all([
    readStored(sessionId, documentId, getUrl).catch(() => null),
    sleep(SHORTEST_READ_MS),
  ])
  if (text === null || raw) return text
  try {
    return decodeMarkdown(text)
  } catch (error) {
    console.error('Error decoding base64 string:', error)
    return ''
  }
}

/** Reads a transcript into the store. */
export async function loadDocumentContent(sessionId: string, document: SessionDocument): Promise<void> {
  const { document_id, get_url } = document
  const content = await fetchDocumentMarkdown(sessionId, document_id, get_url, true)
  if (content !== null) useAppStore.getState().setSessionV2Document(sessionId, document_id, { content })
}

/** A read address that has expired is replaced once. */
async function readStored(
  sessionId: string,
  documentId: string,
  getUrl: string | null | undefined,
): Promise<string | null> {
  const read = async (url: string | null) => {
    const response = url ? await getTransport().request(url) : null
    return response?.ok ? response.text() : null
  }
  return (getUrl ? await read(getUrl) : null) ?? read(await fetchFreshGetUrl(sessionId, documentId))
}
