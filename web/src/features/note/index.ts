export { decodeMarkdown, markdownToCopy } from './documents/document-markdown'
export { effectiveOutputTemplates } from './output-templates'
export { fetchDocumentMarkdown, loadDocumentContent } from './documents/read-document'
export { fetchDocument, saveDocumentJson } from './documents/document-json'
export { awaitDocumentSaves, documentSaveQueue } from './documents/saving/save-queue'
export { describeRunError, isTranscriptNotReadyError } from './generation/run-errors'
export {
  activeStreamKeyForDocument,
  autoDocumentStreamKey,
  cancelAgentRun,
  cancelDocumentRuns,
  cancelSessionRuns,
  documentBackendVerified,
  documentHasActiveRun,
  documentHasErroredRun,
  documentHasRun,
  erroredRunDocumentId,
  finishedContentForDocument,
  getAgentRunSnapshot,
  hasAgentRun,
  markGenerated,
  markSeedConsumed,
  runErrorForDocument,
  seedContentForDocument,
  wasClosedFromServer,
  wasGenerated,
  subscribeAgentRun,
  subscribeAllAgentRuns,
  templateStreamKey,
} from './generation/run-registry'
export { isRunActive, type AgentMessage, type AgentRunSnapshot } from './generation/run-snapshot'
export { retryFailedRuns, startAgentRun, startSessionRuns } from './generation/start-runs'
export { parseJsonPointer } from './generation/state-patch'
export {
  deleteStreamContent,
  setStreamContent,
  streamJson,
  streamMarkdown,
} from './generation/stream-content'

export {
  committedRawTranscript,
  FIXED_SESSION_TABS,
  fixedTabForDocument,
  hasSuccessfulTranscript,
  rawTranscript,
  transcriptLanguage,
  transcriptOnDisplay,
} from './workspace/session-tabs'
export { getWorkspaceHandle, registerWorkspace, type WorkspaceHandle } from './workspace/workspace-registry'
export {
  findOpenEditorByEditor,
  getOpenEditor,
  registerOpenEditor,
  type EditorHandle,
} from './workspace/open-editor-registry'
export { setWithdrawalPending, withPendingWithdrawals } from './documents/withdrawal/pending-withdrawals'
export { finishAllSaves, finishPendingWithdrawals } from './documents/saving/save-queue'
export { discardUnsavedNotes } from './documents/saving/unsaved-requests'
