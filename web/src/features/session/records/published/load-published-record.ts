/*
 * Fetches a published note and turns each way it can fail into a reason the caller can act on. A
 * request goes through the module-wide cache first; a fetch starts only if no entry is fresh, the
 * caller forces it or the store holds another publish state. The fetched document is then checked
 * and its JSON fitted to the editor's schema.
 */
import { useAppStore } from '@/core/store'
import { noteSchema, readableDocument } from '@/features/editor'
import {
  fetchRecordDocument,
  ScribeRecordDocumentError,
  sessionDocumentOf,
  type RecordDocument,
} from '@/features/note/documents'

export type PublishedRecordResult =
  | { kind: 'ready'; document: RecordDocument }
  | { kind: 'unavailable'; reason: 'unpublished' | 'empty' | 'not_found' | 'error'; error?: unknown }

const FRESH_MS = 60_000
const cache = new Map<
  string,
  { loadedAt: number; publish: unknown; result: Promise<PublishedRecordResult> }
>()

/** Changes when the doctor edits or publishes the note in its own session. */
const publishStateOf = (documentId: string) =>
  Object.values(useAppStore.getState().sessionV2ContentById).flatMap(
    (session) => sessionDocumentOf(session, documentId)?.publish ?? [],
  )[0]

async function load(documentId: string): Promise<PublishedRecordResult> {
  try {
    const document = await fetchRecordDocument(documentId)
    if (!document.published) return { kind: 'unavailable', reason: 'unpublished' }
    // Without editor JSON the markdown alone is enough, unless it is only whitespace.
    if (!document.tiptapJson)
      return document.markdown.trim() ? { kind: 'ready', document } : { kind: 'unavailable', reason: 'empty' }
    const tiptapJson = readableDocument(document.tiptapJson, noteSchema())
    if (!tiptapJson) throw new Error('The published note does not fit the editor')
    return { kind: 'ready', document: { ...document, tiptapJson } }
  } catch (error) {
    // A 403 counts as missing too, and "not_found" stays cached for the minute, while "error" does
    // not.
    const isMissing = error instanceof ScribeRecordDocumentError && [403, 404].includes(error.status)
    return { kind: 'unavailable', reason: isMissing ? 'not_found' : 'error', error }
  }
}

/**
 * Loads a note that an earlier session published. The result is cached for a minute, unless the service failed or the
 * note changes. Never rejects.
 */
export function loadPublishedRecord(documentId: string, force = false): Promise<PublishedRecordResult> {
  for (const [id, { loadedAt }] of cache) if (Date.now() - loadedAt >= FRESH_MS) cache.delete(id)
  const cached = force ? undefined : cache.get(documentId)
  const publish = publishStateOf(documentId)
  if (cached && cached.publish === publish) return cached.result
  // The promise itself is stored, so callers that ask during the request share it.
  const entry = { loadedAt: Date.now(), publish, result: load(documentId) }
  cache.set(documentId, entry)
  void entry.result.then((result) => {
    const hasFailed = result.kind === 'unavailable' && result.reason === 'error'
    // A forced load may have replaced the entry meanwhile, and an older failure must not remove
    // the newer one.
    if (hasFailed && cache.get(documentId) === entry) cache.delete(documentId)
  })
  return entry.result
}
