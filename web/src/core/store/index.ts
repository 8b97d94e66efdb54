export { stopPersistingStore, storeNow, useAppStore } from './store'
export {
  changeSession,
  hasUnsavedChanges,
  recordingSession,
  recordingSessionId,
  sessionOf,
  useSession,
} from './session-selectors'
export { newSessionDocument } from './session-document'
export { hasBeenPublished, latestPublishState, LOCAL_PUBLISH_STATUS, mayBeInRecord } from './publish-status'
export { isOnlyAnotherSessionOnScreen, markSessionOnScreen, sessionOnScreen } from './reloadable-texts'
export { PERSISTED_STORE_KEYS } from './restore'
export { isUnsaved } from './save-status'
export { whenStore } from './when-store'
export {
  isBlankSession,
  isRecordingEndable,
  isUnwrittenSession,
  mayRecordElsewhere,
  wasNeverCreated,
} from './recording-phase'
export { defaultMaxSelection, defaultPreferences } from './defaults'
export type { AppStore, SidebarTab } from './state'
export type * from './session-types'
export type * from './patient-types'
export type * from './types'
