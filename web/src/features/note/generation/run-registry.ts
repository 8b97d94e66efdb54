/** Every generation run of the page by its stream key. Ended runs stay, since views go on showing them. */
import { Listeners } from '@common/listeners.ts'
import type { RunLease } from './run-lease'
import { IDLE_RUN_SNAPSHOT, isRunActive, type AgentRunSnapshot } from './run-snapshot'

export interface AgentRunEntry {
  snapshot: AgentRunSnapshot
  controller: AbortController
  sessionId: string
  /** The note that was asked for. */
  documentId: string | undefined
  lease: RunLease | null
  /** Its stream broke, but the service had the whole note: that is the one to show. */
  backendVerifiedClose: boolean
}

export const aguiRunRegistry = new Map<string, AgentRunEntry>()
export const runChanged = new Listeners<[streamKey: string]>()

export const templateStreamKey = (sessionId: string, templateId: string) =>
  `stream:${templateId}:auto-${sessionId}`
export const autoDocumentStreamKey = (documentId: string) => `auto:${documentId}`

export const subscribeAllAgentRuns = (listener: () => void) => runChanged.add(() => listener())
export const subscribeAgentRun = (streamKey: string, listener: () => void) =>
  runChanged.add((changed) => {
    if (changed === streamKey) listener()
  })

export const hasAgentRun = (streamKey: string) => aguiRunRegistry.has(streamKey)
export const getAgentRunSnapshot = (streamKey: string) =>
  aguiRunRegistry.get(streamKey)?.snapshot ?? IDLE_RUN_SNAPSHOT

export function cancelAgentRun(streamKey: string): void {
  const entry = aguiRunRegistry.get(streamKey)
  if (!entry) return
  aguiRunRegistry.delete(streamKey)
  entry.controller.abort()
  entry.lease?.release()
  runChanged.emit(streamKey)
}

export const runDocumentId = ({ snapshot, documentId }: AgentRunEntry) =>
  snapshot.state.document_id || documentId || null

export function erroredRunDocumentId(streamKey: string): string | null {
  const entry = aguiRunRegistry.get(streamKey)
  return entry?.snapshot.phase === 'error' ? runDocumentId(entry) : null
}

const runsOfDocument = (id: string) =>
  [...aguiRunRegistry.values()].filter(
    ({ documentId, snapshot }) => documentId === id || snapshot.state.document_id === id,
  )

export const documentHasActiveRun = (documentId: string) =>
  runsOfDocument(documentId).some(({ snapshot }) => isRunActive(snapshot))
export const documentBackendVerified = (documentId: string) =>
  runsOfDocument(documentId).some((entry) => entry.backendVerifiedClose)
