/**
 * The course of one run:
 *
 *     connecting → streaming → finished, and saved
 *                            → broken: finished if the service has the note after all, else error
 */
import { errorText } from '@common/error-text.ts'
import { sleep } from '@common/sleep.ts'
import { useAppStore } from '@/core/store'
import { telemetry } from '@/core/telemetry'
import { fetchDocument } from '../document-json'
import { fetchDocumentMarkdown } from '../read-document'
import { documentSaveQueue } from '../save-queue'
import { runChanged, runDocumentId, type AgentRunEntry } from './run-registry'
import { agentEvents, type RunOrder } from './run-request'
import { isRunActive, reduceAgentEvent } from './run-snapshot'
import { setStreamContent } from './stream-content'

const VERIFY_AGAIN_MS = 800

/** Never fails: the outcome is in the entry's snapshot. A run that was cancelled has no further effect. */
export async function runAgentStream(
  streamKey: string,
  entry: AgentRunEntry,
  order: RunOrder,
): Promise<void> {
  const { signal } = entry.controller
  const facts = { session_id: order.sessionId, template_id: order.templateId }
  const startedAt = Date.now()
  const timed = () => ({ ...facts, duration_ms: Date.now() - startedAt })
  const notify = () => signal.aborted || runChanged.emit(streamKey)
  telemetry.log({ name: 'agui_streaming_started', properties: facts })
  try {
    for await (const event of agentEvents(order, entry.snapshot.runId, signal)) {
      if (signal.aborted) return
      entry.snapshot = reduceAgentEvent(entry.snapshot, event)
      if (!isRunActive(entry.snapshot)) break
      entry.lease?.renewRunLease()
      notify()
    }
    if (entry.snapshot.phase === 'finished') await finishAgentRun(streamKey, entry)
    if (signal.aborted) return
    if (!isRunActive(entry.snapshot)) telemetry.log({ name: 'agui_streaming_completed', properties: timed() })
    else if (!(await recover(entry))) {
      const failure = new Error('agui stream closed without terminal frame')
      const extra = { ...facts, doc_verified: false }
      fail(entry, 'Connection lost before the note finished generating.', failure, extra)
    }
  } catch (error) {
    if (signal.aborted) return
    if (await recover(entry))
      telemetry.log({
        name: 'agui_recovered_from_backend',
        properties: { ...facts, trigger: 'stream_error' },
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
  const { sessionId, documentId: requested, snapshot } = entry
  const [json, markdown] = [sectionsToDocument(snapshot.state), sectionsToMarkdown(snapshot.state)]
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
  if (markdown.trim())
    await documentSaveQueue({
      sessionId,
      documentId,
      statusKey: streamKey,
      json,
      markdown,
      preserveTyping: true,
    })
}

function fail(entry: AgentRunEntry, error: string, failure: unknown, extra: Record<string, unknown>): void {
  if (entry.controller.signal.aborted) return
  entry.snapshot = { ...entry.snapshot, phase: 'error', error }
  telemetry.error(failure, { domain: 'processing', component: 'agui_streaming', extra })
}

/** The service writes on when the stream breaks. Its copy stands, so nothing is saved. */
async function recover(entry: AgentRunEntry): Promise<boolean> {
  const { sessionId, controller } = entry
  const documentId = runDocumentId(entry)
  if (!documentId || !(await verifyDocumentOnBackend(sessionId, documentId))) return false
  if (controller.signal.aborted) return false
  entry.backendVerifiedClose = true
  entry.snapshot = { ...entry.snapshot, phase: 'finished', error: null }
  useAppStore.getState().setSessionV2Document(sessionId, documentId, { status: 'success' })
  return true
}

async function verifyDocumentOnBackend(sessionId: string, documentId: string): Promise<boolean> {
  const isWritten = async () => {
    const { tiptapJson, presignedUrl } = await fetchDocument(sessionId, documentId)
    if (tiptapJson && typeof tiptapJson === 'object') return true
    return Boolean(presignedUrl && (await fetchDocumentMarkdown(sessionId, documentId, presignedUrl))?.trim())
  }
  return (await isWritten()) || sleep(VERIFY_AGAIN_MS).then(isWritten)
}
