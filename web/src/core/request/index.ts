export type { TransportResponse } from '@/core/http-message'
export { isAbortError } from './abort'
export { apiFetch } from './api-fetch'
export { apiResult, type ApiResult } from './api-result'
export { addExpiredSignOutHold, handleAuthDead, handleForbidden } from './auth-dead'
export { withAuthRetry } from './auth-retry'
export type { MessageBridge } from './ipc-transport'
export { keepPageDuring } from './keep-page'
export { isSignedInOwner, lastUser, rememberUser, signedInOwner } from './last-user'
export { isRecordingLive, keepSignedInDuring } from './live-recording'
export { addLocalDataCleaner, clearLocalUserData, keepAfterSignOut, setUnsentAudioCheck } from './local-data'
export { logout } from './sign-out'
export { accessTokenRefreshed, refreshUserToken, storeRefreshedTokens } from './token-refresh'
export {
  configureTransport,
  FetchTransport,
  getTransport,
  setTransport,
  type RequestTransport,
} from './transport'
