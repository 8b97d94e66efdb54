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
} from './appointment/appointment-scribe-sessions'
export { audioLevel } from './running/audio-level'
export { setSessionError } from './session/session-error'
export { chooseMicrophone, chosenMicrophone } from './starting/chosen-microphone'
export {
  contextLinkChanges,
  contextSavers,
  ensureContextDocument,
  findContextDocument,
} from './session/context-document'
export {
  createSession,
  dropFailedCreation,
  firstIdOf,
  isBeingCreated,
  sessionReplaced,
  whenCreated,
} from './session/create-session'
export { discardSessionById, sessionDiscarded } from './ending/discard-session'
export { endRecording } from './ending/end-recording'
export { finishRecording } from './ending/finish-recording'
export { resumeInterruptedRecording, resumeInterruptedRecordings } from './interrupted/interrupted-recordings'
export { setLastSavedAt, withLastSavedAt } from './session/last-saved'
export { keepWhileSaving } from './session/later-changes'
export { eraseLocalAudio } from './interrupted/local-audio-store'
export { isRecordedHere } from './running/live-recordings'
export { useMicrophonePermission } from './starting/microphone-permission'
export { isPartnerAgentSource, provideContextWriter, seedPartnerContext } from './session/partner-summary'
export { patientToastId, tellIfWithoutPatient, warnOfPatient } from './session/patient-warning'
export { pauseRecording, resumeRecording } from './running/pause-recording'
export { cancelAtService, hasPendingCancel } from './interrupted/pending-cancels'
export { fetchUserConfig } from './fetch-user-config'
export { isRecordingEndable, isSessionBusy } from './recording-phase'
export { removeRenewed, renewLeftOver, renewSession, sessionRenewed } from './starting/renew-session'
export { saveConversation } from './session/save-conversation'
export { scribeService } from './scribe-service'
export { configureSDK, DEFAULT_SDK_CONFIG, getSDK } from './sdk-provider'
export { deletedDocuments, splitSessionDocuments } from './session/session-documents'
export {
  getLatestSessionId,
  isRecentlyLoaded,
  loadSessionDetails,
  provideCorrectPublishStates,
  readForPage,
  refreshSessionPatient,
} from './session/session-loader'
export {
  abortSessionPoll,
  notesDue,
  pollForNotes,
  pollUntilProcessed,
  PROCESSING_FAILED,
  startBackgroundPoll,
} from './ending/session-poll'
export {
  changeSessionSettings,
  hasSameSettings,
  keepWaitingSessionsUpToDate,
} from './session/session-settings'
export { hasJustStarted, startRecording } from './starting/start-recording'
export { recordNewSession } from './starting/record-new-session'
export {
  chooseSession,
  sessionsBeingDeleted,
  sessionsWithUpload,
  useIsStarting,
  whileStarting,
} from './starting/starting'
export { hasAudioOnlyInMemory, hasUnsentAudio } from './interrupted/unsent-audio'
export { useEndVisit } from './appointment/use-end-visit'
export { useRecordingEvents } from './running/use-recording-events'
export { useRecordingSession } from './use-recording-session'
export { useSystemAudio } from './starting/use-system-audio'
export { prepareRecorders } from '../client'
export type { ScribeClient, ScribeClientResponse, TemplateListEntry } from '../client'
