import type { JSONContent } from '@tiptap/core'
import { isRecord } from '@common/is-record.ts'
import { withAuthRetry } from '@/core/request'
import { useAppStore } from '@/core/store'
import { telemetry } from '@/core/telemetry'
import { scribeService } from '@/features/recording/engine'
import { readDocumentDetails } from './api'

interface FetchedDocument {
  tiptapJson: unknown
  /** Where the markdown is. */
  presignedUrl: string | null
  /** The read failed, so the nulls don't mean that the document is empty. */
  failed: boolean
}

export async function fetchDocument(sessionId: string, documentId: string): Promise<FetchedDocument> {
  const failure = { tiptapJson: null, presignedUrl: null, failed: true }
  const data = await readDocumentDetails(documentId, 'fetch document')
  if (!data) return failure
  const { presigned_url = null, status, publish_document_type } = data
  useAppStore.getState().setSessionV2Document(sessionId, documentId, {
    get_url: presigned_url,
    ...(status && { status }),
    ...(publish_document_type !== undefined && { publish_document_type }),
  })
  return editorJsonOf(data).then(
    (tiptapJson) => ({ tiptapJson, presignedUrl: presigned_url, failed: false }),
    () => failure,
  )
}

/** An open note is compared with the server's every minute, unless the computer sleeps or has no network. */
export const OUTDATED_MS = 180_000

interface KnownVersion {
  /** As this page has last opened or saved it. Another computer may have changed it since. */
  latest: JSONContent
  confirmedAt: number
  /**
   * What the server holds if nobody else has written: the confirmed version, and then each whose save may have arrived, or
   * still arrive.
   */
  candidates: Set<JSONContent>
}

export const knownVersions = new Map<string, KnownVersion>()

/** A save that this page has given up can still arrive, even after a later one. */
const givenUp = new WeakSet<JSONContent>()

export function confirmVersion(documentId: string, latest: JSONContent): void {
  const earlier = [...(knownVersions.get(documentId)?.candidates ?? [])].filter((one) => givenUp.has(one))
  knownVersions.set(documentId, {
    latest,
    confirmedAt: Date.now(),
    candidates: new Set([latest, ...earlier]),
  })
}

/** Whether the server holds an earlier version of this page's own, since a slow save has arrived after the latest one. */
export async function holdsEarlier(documentId: string, stored: JSONContent): Promise<boolean> {
  const { latest, candidates = [] } = knownVersions.get(documentId) ?? {}
  const [confirmed, ...earlier] = candidates
  if (!latest || latest !== confirmed || earlier.length === 0) return false
  // Not needed for the first screen
  const { comparableContent } = await import('../sections')
  const held = comparableContent(stored)
  return comparableContent(latest) !== held && earlier.some((one) => comparableContent(one) === held)
}

/** The stored editor document, upgraded to current node types. An empty document counts as missing. */
export async function editorJsonOf(data: {
  tiptap_json?: unknown
  tip_tap_data?: unknown
}): Promise<unknown> {
  const json = data.tiptap_json ?? data.tip_tap_data
  if (!isRecord(json)) return json || null
  const { type: _type, content = [], ...others } = json
  if (Array.isArray(content) && !content.length && !Object.keys(others).length) return null
  // Not needed for the first screen
  const { normaliseTiptapJson } = await import('../sections')
  return normaliseTiptapJson(json)
}

export async function saveDocumentJson(
  session_id: string,
  document_id: string,
  tiptap_json: JSONContent,
): Promise<boolean> {
  const { confirmedAt = Infinity, candidates = new Set<JSONContent>() } = knownVersions.get(document_id) ?? {}
  knownVersions.set(document_id, {
    latest: tiptap_json,
    confirmedAt,
    candidates: candidates.add(tiptap_json),
  })
  try {
    const update = { document_id, session_id, tiptap_json, params: 'tiptap_json=true' }
    const response = await withAuthRetry(() => scribeService.updateDocument(update), 'save document json')
    if (response.ok) confirmVersion(document_id, tiptap_json)
    else givenUp.add(tiptap_json)
    return response.ok
  } catch (error) {
    givenUp.add(tiptap_json)
    const extra = { action: 'save_document_json', session_id, doc_id: document_id }
    telemetry.error(error, { domain: 'api', component: 's3', extra })
    return false
  }
}
