/**
 * Every generation run of the page by its stream key. Finished runs are kept, since views still show them.
 */
import type { JSONContent } from '@tiptap/core'
import { Listeners } from '@common/listeners.ts'
import type { RunLease } from './run-lease'
import { IDLE_RUN_SNAPSHOT, isRunActive, type AgentRunSnapshot } from './run-snapshot'

interface FinishedContent {
  json: JSONContent
  markdown: string
}

export interface AgentRunEntry {
  snapshot: AgentRunSnapshot
  controller: AbortController
  sessionId: string
  /** The note to generate. */
  documentId: string | undefined
  /**
   * Null for a run without a document id, as a lease is taken per document, and for a run that was
   * refused its lease. `cancelAgentRun` therefore has to allow for null.
   */
  lease: RunLease | null
  /** The stream broke, but the service had the whole note: show the service's copy. */
  backendVerifiedClose: boolean
  finishedContent?: FinishedContent
  /** A document view has shown `finishedContent`; later views read the server's copy. */
  seedConsumed?: boolean
}

/**
 * A Map keeps insertion order, so `find` in the lookups below gives the oldest matching run and
 * `findLast` the newest. A key that is deleted and set again moves to the end.
 */
export const aguiRunRegistry = new Map<string, AgentRunEntry>()
/**
 * Carries the key alone: listeners look the run up themselves, and after a cancel they find none.
 */
export const runChanged = new Listeners<[streamKey: string]>()

/** Documents that were generated in this page. */
const generatedDocuments = new Set<string>()
/** The document is never generated automatically again. */
export const markGenerated = (documentId: string) => void generatedDocuments.add(documentId)
export const wasGenerated = (documentId: string) => generatedDocuments.has(documentId)

/**
 * Session `s1` and template `soap` give `stream:soap:auto-s1`. `retryFailedRuns` recognises such
 * runs by the `:auto-` ending with the session id, so both must change together.
 */
export const templateStreamKey = (sessionId: string, templateId: string) =>
  `stream:${templateId}:auto-${sessionId}`
export const autoDocumentStreamKey = (documentId: string) => `auto:${documentId}`

export const subscribeAllAgentRuns = (listener: () => void) => runChanged.add(() => listener())
export const subscribeAgentRun = (streamKey: string, listener: () => void) =>
  runChanged.add((changed) => {
    if (changed === streamKey) listener()
  })

export const hasAgentRun = (streamKey: string) => aguiRunRegistry.has(streamKey)
/**
 * An unknown key gives the same shared object each time, so a view that compares snapshots by
 * identity sees no change.
 */
export const getAgentRunSnapshot = (streamKey: string) =>
  aguiRunRegistry.get(streamKey)?.snapshot ?? IDLE_RUN_SNAPSHOT

/**
 * The entry leaves the map first, so whatever reacts to the abort or to the event finds no run
 * here, and the key is free for a new run at once. An unknown key does nothing and emits nothing.
 */
export function cancelAgentRun(streamKey: string): void {
  const entry = aguiRunRegistry.get(streamKey)
  if (!entry) return
  aguiRunRegistry.delete(streamKey)
  entry.controller.abort()
  entry.lease?.release()
  runChanged.emit(streamKey)
}

export function cancelSessionRuns(sessionId: string): void {
  // Walks a copy, because `cancelAgentRun` deletes from the map and its listeners may change the
  // map too.
  for (const [streamKey, entry] of Array.from(aguiRunRegistry))
    if (entry.sessionId === sessionId) cancelAgentRun(streamKey)
}

/**
 * The id that the service reported wins over the requested one. `||` also passes over an empty id.
 */
export const runDocumentId = ({ snapshot, documentId }: AgentRunEntry) =>
  snapshot.state.document_id || documentId || null

export function erroredRunDocumentId(streamKey: string): string | null {
  const entry = aguiRunRegistry.get(streamKey)
  return entry?.snapshot.phase === 'error' ? runDocumentId(entry) : null
}

export const wasClosedFromServer = (streamKey: string) =>
  aguiRunRegistry.get(streamKey)?.backendVerifiedClose ?? false

/**
 * Either id will do: a run that was asked for `d1` but reports `d2` belongs to both. The empty id
 * is refused, or it would match a run whose state holds an empty one.
 */
const isRunOf = (id: string, { documentId, snapshot }: AgentRunEntry) =>
  id !== '' && (documentId === id || snapshot.state.document_id === id)

const runsOfDocument = (id: string) => [...aguiRunRegistry.values()].filter((entry) => isRunOf(id, entry))

const erroredRunOf = (id: string) => runsOfDocument(id).find(({ snapshot }) => snapshot.phase === 'error')

/**
 * A finished run without content is passed over, so an older run's content may be the answer.
 */
const finishedRunForDocument = (id: string) =>
  runsOfDocument(id).findLast((entry) => entry.snapshot.phase === 'finished' && entry.finishedContent)

export const activeStreamKeyForDocument = (documentId: string) =>
  [...aguiRunRegistry].find(([, entry]) => isRunOf(documentId, entry) && isRunActive(entry.snapshot))?.[0] ??
  null
export function cancelDocumentRuns(documentId: string): void {
  for (const [streamKey, entry] of Array.from(aguiRunRegistry))
    if (isRunOf(documentId, entry)) cancelAgentRun(streamKey)
}

export const documentHasActiveRun = (documentId: string) => activeStreamKeyForDocument(documentId) !== null
export const documentHasRun = (documentId: string) => runsOfDocument(documentId).length > 0
export const documentHasErroredRun = (documentId: string) => erroredRunOf(documentId) !== undefined
export const runErrorForDocument = (documentId: string) => erroredRunOf(documentId)?.snapshot.error ?? null
export const documentBackendVerified = (documentId: string) =>
  runsOfDocument(documentId).some((entry) => entry.backendVerifiedClose)

export const finishedContentForDocument = (documentId: string) =>
  finishedRunForDocument(documentId)?.finishedContent

/** Lets the first view of a generated note open at once, without waiting for the server's copy. */
export function seedContentForDocument(documentId: string): FinishedContent | undefined {
  // If the newest run's content was already shown, the result is undefined; there is no falling
  // back to an older run.
  const entry = finishedRunForDocument(documentId)
  return entry?.seedConsumed ? undefined : entry?.finishedContent
}

export function markSeedConsumed(documentId: string): void {
  const entry = finishedRunForDocument(documentId)
  // Changes the entry in place and emits nothing, so no view renders again because of it.
  if (entry) entry.seedConsumed = true
}
