export {
  CONSULTATION_MODES,
  DEFAULT_TEMPLATES,
  INPUT_LANGUAGES,
  MODEL_TYPES,
  OUTPUT_LANGUAGES,
  scribeConfigQueryKey,
  useScribeConfig,
} from '@/core/user-config'
export {
  forgetCompletedSession,
  getAppointmentIdForSession,
  linkSessionToAppointment,
  markContextSynced,
  markSessionCompleted,
  readScribeSessions,
  unlinkSessionFromAppointment,
  type ScribeSessionLink,
} from './appointment-scribe-sessions'
export { audioLevel } from './audio-level'
export { setSessionError } from './session-error'
export { chooseMicrophone, chosenMicrophone } from './chosen-microphone'
export {
  contextLinkChanges,
  contextSavers,
  ensureContextDocument,
  findContextDocument,
} from './context-document'
export {
  createSession,
  dropFailedCreation,
  firstIdOf,
  isBeingCreated,
  sessionReplaced,
  whenCreated,
} from './create-session'
export { discardSessionById, sessionDiscarded } from './discard-session'
export { endRecording } from './end-recording'
export { finishRecording } from './finish-recording'
export { resumeInterruptedRecording, resumeInterruptedRecordings } from './interrupted-recordings'
export { setLastSavedAt, withLastSavedAt } from './last-saved'
export { keepWhileSaving } from './later-changes'
export { eraseLocalAudio } from './local-audio-store'
export {
  isWithdrawalPending,
  pendingWithdrawals,
  setWithdrawalPending,
  withdrawalPendingSince,
} from './pending-withdrawals'
export { isRecordedHere } from './live-recordings'
export { useMicrophonePermission } from './microphone-permission'
export { isPartnerAgentSource, provideContextWriter, seedPartnerContext } from './partner-summary'
export { patientToastId, tellIfWithoutPatient, warnOfPatient } from './patient-warning'
export { pauseRecording, resumeRecording } from './pause-recording'
export { cancelAtService, hasPendingCancel } from './pending-cancels'
export { readUserConfig } from './read-user-config'
export { isRecordingEndable, isSessionBusy } from './recording-phase'
export { removeRenewed, renewLeftOver, renewSession, sessionRenewed } from './renew-session'
export { saveConversation } from './save-conversation'
export { scribeService } from './scribe-service'
export { configureSDK, DEFAULT_SDK_CONFIG, getSDK } from './sdk-provider'
export { deletedDocuments, splitSessionDocuments } from './session-documents'
export {
  getLatestSessionId,
  isRecentlyLoaded,
  loadSessionDetails,
  readForPage,
  refreshSessionPatient,
} from './session-loader'
export {
  abortSessionPoll,
  notesDue,
  pollForNotes,
  pollUntilProcessed,
  PROCESSING_FAILED,
  startBackgroundPoll,
} from './session-poll'
export { changeSessionSettings, hasSameSettings, keepWaitingSessionsUpToDate } from './session-settings'
export { hasJustStarted, startRecording } from './start-recording'
export { recordNewSession } from './record-new-session'
export {
  chooseSession,
  sessionsBeingDeleted,
  sessionsWithUpload,
  useIsStarting,
  whileStarting,
} from './starting'
export { hasAudioOnlyInMemory, hasUnsentAudio } from './unsent-audio'
export { useEndVisit } from './use-end-visit'
export { useRecordingEvents } from './use-recording-events'
export { useRecordingSession } from './use-recording-session'
export { useSystemAudio } from './use-system-audio'
export { prepareRecorders } from '../client'
export type { ScribeClient, ScribeClientResponse, TemplateListEntry } from '../client'
