/*
 * Decides which notes of a session to generate and starts their runs. Automatic starts and retries
 * both end in `startAgentRun`, which claims the document, registers the run, announces it and
 * leaves the streaming to `runAgentStream` without waiting. The registry guards against doubles: a
 * key that is present blocks another start, so a retry has to cancel the failed run first.
 */
import { sessionOf, useAppStore } from '@/core/store'
import { effectiveOutputTemplates } from '../output-templates'
import { DEFAULT_AGENT_STATE } from './agent-state'
import { runAgentStream } from './agent-stream'
import { acquireRunLease } from './run-lease'
import {
  aguiRunRegistry,
  autoDocumentStreamKey,
  cancelAgentRun,
  documentHasActiveRun,
  hasAgentRun,
  runChanged,
  templateStreamKey,
  type AgentRunEntry,
} from './run-registry'
import type { RunParams } from './run-request'
import { IDLE_RUN_SNAPSHOT } from './run-snapshot'

/** Starts generating one note. Each key has one run: to run it again, cancel it first. */
export function startAgentRun({ streamKey, ...params }: RunParams & { streamKey: string }): void {
  const { sessionId, templateId, documentId } = params
  // A finished or failed run blocks its key as well, not just an active one.
  if (!templateId || hasAgentRun(streamKey)) return
  const runId = crypto.randomUUID()
  // Without a document id there is no note yet to compete for, so no lease is taken. A `regen:`
  // key takes the lease over from another holder.
  const lease = documentId ? acquireRunLease(documentId, runId, streamKey.startsWith('regen:')) : null
  const isRefused = Boolean(documentId) && !lease
  // A refused run is registered too, so that views can show its error and a retry can find it.
  const entry: AgentRunEntry = {
    snapshot: {
      ...IDLE_RUN_SNAPSHOT,
      state: { ...DEFAULT_AGENT_STATE, txn_id: sessionId, template_id: templateId },
      phase: isRefused ? 'error' : 'connecting',
      error: isRefused ? 'Another tab is already generating this note.' : null,
      runId,
    },
    controller: new AbortController(),
    sessionId,
    documentId,
    lease,
    backendVerifiedClose: false,
  }
  // Must precede the event, since listeners look the run up by its key.
  aguiRunRegistry.set(streamKey, entry)
  runChanged.emit(streamKey)
  if (!isRefused) void runAgentStream(streamKey, entry, params)
}

/**
 * Generates the notes that the service has created for a processed session, or else one for each of its
 * templates.
 */
export function startSessionRuns(sessionId: string, { includeFailed = false } = {}): void {
  const session = sessionOf(sessionId)
  const notes = session?.documents.filter(({ document_type }) => document_type === 'custom') ?? []
  if (notes.length === 0) {
    const preferred = useAppStore.getState().userLevelPreferences.output_format_template
    for (const { id } of effectiveOutputTemplates(session?.session_config?.output_format_template, preferred))
      startAgentRun({ sessionId, templateId: id, streamKey: templateStreamKey(sessionId, id) })
  }
  for (const { document_id: documentId, template_id: templateId, status, content } of notes) {
    const isDue = status === 'in-progress' || (includeFailed && status === 'failure')
    // `startAgentRun` checks its own key alone, so a regeneration under a key such as `regen:d1:1`
    // has to be noticed here.
    if (isDue && !content?.trim() && !documentHasActiveRun(documentId))
      startAgentRun({ sessionId, templateId, documentId, streamKey: autoDocumentStreamKey(documentId) })
  }
}

/** Skips failed runs that the doctor started in a separate tab. */
export function retryFailedRuns(sessionId: string): void {
  for (const [streamKey, entry] of Array.from(aguiRunRegistry)) {
    // Automatic runs have a document id or a key like `stream:soap:auto-s1`.
    const isAutomatic = Boolean(entry.documentId) || streamKey.endsWith(`:auto-${sessionId}`)
    if (entry.sessionId === sessionId && entry.snapshot.phase === 'error' && isAutomatic)
      cancelAgentRun(streamKey)
  }
  startSessionRuns(sessionId, { includeFailed: true })
}
