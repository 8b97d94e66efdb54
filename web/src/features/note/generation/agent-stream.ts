/**
 * The states of a run:
 *
 *     connecting → streaming → finished, and saved
 *                            → broken: finished if the service has the note after all, else error
 */
import type { JSONContent } from '@tiptap/core'
import { canonicalJson } from '@common/canonical-json.ts'
import { errorText } from '@common/error-text.ts'
import { isRecord } from '@common/is-record.ts'
import { sleep } from '@common/sleep.ts'
import { sessionOf, useAppStore } from '@/core/store'
import { telemetry } from '@/core/telemetry'
import { contextLinkChanges, contextSavers, findContextDocument } from '@/features/recording/engine'
import { fetchDocument, knownVersions } from '../documents/document-json'
import { fetchDocumentMarkdown } from '../documents/read-document'
import { awaitDocumentSaves, documentSaveQueue, retryFailedSave } from '../documents/saving/save-queue'
import { discardUnsavedContent } from '../documents/saving/unsaved-requests'
import { withoutOpenSections } from './agent-state'
import { runChanged, runDocumentId, type AgentRunEntry } from './run-registry'
import { agentEvents, CONNECTION_LOST, type RunParams } from './run-request'
import { isRunActive, reduceAgentEvent } from './run-snapshot'
import { setStreamContent } from './stream-content'

const VERIFY_AGAIN_MS = 800

/** Never rejects: the outcome is in the entry's snapshot. A cancelled run has no further effect. */
export async function runAgentStream(
  streamKey: string,
  entry: AgentRunEntry,
  params: RunParams,
): Promise<void> {
  const { signal } = entry.controller
  const properties = { session_id: params.sessionId, template_id: params.templateId }
  const startedAt = Date.now()
  const timed = () => ({ ...properties, duration_ms: Date.now() - startedAt })
  const notify = () => signal.aborted || runChanged.emit(streamKey)
  telemetry.log({ name: 'agui_streaming_started', properties: properties })
  // The service reads the context itself, and must find what was just typed or linked there.
  const saveTyped = contextSavers.get(params.sessionId)
  if (saveTyped) await saveTyped()
  const context = findContextDocument(params.sessionId)
  if (context) await retryFailedSave(context.document_id)
  if (contextLinkChanges.size > 0) await Promise.allSettled(contextLinkChanges)
  const copyBefore = replacesContent(streamKey, params) ? await readCopyBefore(params) : ''
  const recover = () => markRunRecovered(entry, copyBefore)
  /** Another computer may have generated or corrected the note. */
  const isWrittenElsewhere = async () => {
    const documentId = runDocumentId(entry)
    if (!documentId) return false
    const { tiptapJson } = await fetchDocument(params.sessionId, documentId)
    return isRecord(tiptapJson) && canonicalJson(tiptapJson) !== copyBefore
  }
  try {
    if (signal.aborted) return
    for await (const event of agentEvents(params, entry.snapshot.runId, signal)) {
      if (signal.aborted) return
      // The run stays active until its note is saved, so that no view opens it half-way
      if (event.type === 'RUN_FINISHED' && !((await isWrittenElsewhere()) && (await recover())))
        await finishAgentRun(streamKey, entry)
      if (isRunActive(entry.snapshot)) entry.snapshot = reduceAgentEvent(entry.snapshot, event)
      if (!isRunActive(entry.snapshot)) break
      entry.lease?.renewRunLease()
      notify()
    }
    if (signal.aborted) return
    if (!isRunActive(entry.snapshot)) telemetry.log({ name: 'agui_streaming_completed', properties: timed() })
    else if (!(await recover())) {
      const failure = new Error('agui stream closed without terminal frame')
      const extra = { ...properties, doc_verified: false }
      fail(entry, CONNECTION_LOST, failure, extra)
    }
  } catch (error) {
    if (signal.aborted) return
    if (await recover())
      telemetry.log({
        name: 'agui_recovered_from_backend',
        properties: { ...properties, trigger: 'stream_error' },
      })
    else fail(entry, errorText(error), error, timed())
  } finally {
    entry.lease?.release()
    notify()
  }
}

async function finishAgentRun(streamKey: string, entry: AgentRunEntry): Promise<void> {
  // Not needed for the first screen.
  const { sectionsToDocument, sectionsToMarkdown } = await import('../sections')
  if (entry.controller.signal.aborted) return
  const { sessionId, documentId: requested } = entry
  const state = withoutOpenSections(entry.snapshot.state)
  entry.snapshot = { ...entry.snapshot, state }
  const [json, markdown] = [sectionsToDocument(state), sectionsToMarkdown(state)]
  setStreamContent(streamKey, json, markdown)
  const documentId = runDocumentId(entry)
  if (requested && documentId !== requested) {
    const failure = new Error('agui document_id mismatch')
    const extra = { requested, received: documentId }
    fail(entry, 'Generated document did not match the requested document.', failure, extra)
    return
  }
  if (!documentId) return
  useAppStore.getState().setSessionV2Document(sessionId, documentId, { status: 'success' })
  if (!markdown.trim()) return
  entry.finishedContent = { json, markdown }
  const { candidates = new Set<JSONContent>() } = knownVersions.get(documentId) ?? {}
  knownVersions.set(documentId, { latest: json, confirmedAt: Date.now(), candidates })
  await documentSaveQueue({
    sessionId,
    documentId,
    statusKey: streamKey,
    json,
    markdown,
    preserveTyping: true,
    // The service has its own copy, which may have been corrected on another computer if this save is repeated late
    ifOutdated: 'drop',
  })
}

function fail(entry: AgentRunEntry, error: string, failure: unknown, extra: Record<string, unknown>): void {
  if (entry.controller.signal.aborted) return
  entry.snapshot = { ...entry.snapshot, phase: 'error', error }
  telemetry.error(failure, { domain: 'processing', component: 'agui_streaming', extra })
}

/** The service keeps generating when the stream breaks. Its copy wins, so nothing is saved. */
async function markRunRecovered(entry: AgentRunEntry, copyBefore: ServerCopy): Promise<boolean> {
  const { sessionId, controller } = entry
  const documentId = runDocumentId(entry)
  if (!documentId || !(await verifyDocumentOnBackend(sessionId, documentId, copyBefore))) return false
  if (controller.signal.aborted) return false
  entry.backendVerifiedClose = true
  entry.snapshot = { ...entry.snapshot, phase: 'finished', error: null }
  discardUnsavedContent(documentId)
  useAppStore.getState().setSessionV2Document(sessionId, documentId, { status: 'success' })
  return true
}

/** A copy that was there before the run proves nothing about the run. */
async function verifyDocumentOnBackend(
  sessionId: string,
  documentId: string,
  before: ServerCopy,
): Promise<boolean> {
  if (before === null) return false
  const isWritten = async () => {
    const copy = await readServerCopy(sessionId, documentId)
    return Boolean(copy) && copy !== before
  }
  return (await isWritten()) || sleep(VERIFY_AGAIN_MS).then(isWritten)
}

/** A stored note in a form that can be compared: empty when there is none, null when it could not be read. */
type ServerCopy = string | null

async function readServerCopy(sessionId: string, documentId: string): Promise<ServerCopy> {
  const { tiptapJson, presignedUrl, failed } = await fetchDocument(sessionId, documentId)
  if (failed) return null
  if (isRecord(tiptapJson)) return canonicalJson(tiptapJson)
  return presignedUrl
    ? ((await fetchDocumentMarkdown(sessionId, documentId, presignedUrl))?.trim() ?? null)
    : ''
}

function replacesContent(streamKey: string, { sessionId, documentId }: RunParams): boolean {
  const note = sessionOf(sessionId)?.documents.find(({ document_id }) => document_id === documentId)
  return streamKey.startsWith('regen:') || Boolean(note?.content?.trim())
}

/** Waits for the doctor's last edits to save, which would otherwise be mistaken for the run's output. */
async function readCopyBefore({ sessionId, documentId = '' }: RunParams): Promise<ServerCopy> {
  await awaitDocumentSaves(documentId)
  return readServerCopy(sessionId, documentId)
}
