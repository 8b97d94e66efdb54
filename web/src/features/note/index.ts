export {
  decodeMarkdown,
  encodeMarkdown,
  fetchFreshEditUrl,
  fetchFreshGetUrl,
  saveDocumentMarkdown,
} from './document-markdown'
export { effectiveOutputTemplates } from './output-templates'
export { fetchDocumentMarkdown, loadDocumentContent } from './read-document'
export { documentSaveQueue } from './save-queue'
export { describeRunError } from './generation/run-errors'
export {
  autoDocumentStreamKey,
  cancelAgentRun,
  documentBackendVerified,
  erroredRunDocumentId,
  getAgentRunSnapshot,
  hasAgentRun,
  subscribeAgentRun,
  subscribeAllAgentRuns,
  templateStreamKey,
} from './generation/run-registry'
export { isRunActive, type AgentRunSnapshot } from './generation/run-snapshot'
export { retryFailedRuns, startAgentRun, startSessionRuns } from './generation/start-runs'
export { streamJson, streamMarkdown } from './generation/stream-content'

/** The converters between a note's sections, its editor document and its markdown; the first screen needs none. */
export const loadSectionConverters = () => import('./sections')

export {
  committedRawTranscript,
  FIXED_SESSION_TABS,
  fixedTabForDocument,
  hasSuccessfulTranscript,
  rawTranscript,
  transcriptLanguage,
  transcriptOnDisplay,
  type FixedSessionTab,
} from './workspace/session-tabs'
export { getWorkspaceHandle, registerWorkspace, type WorkspaceHandle } from './workspace/workspace-registry'
