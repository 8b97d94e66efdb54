/**
 * The one way from the application to the desktop host and the browser. Every adapter uses the host's bridge when
 * it is there, and the browser's own means, or a neutral answer, when it is not.
 */
export {
  getAppVersion,
  getAuthTokens,
  getBlobStore,
  getFlavour,
  getHost,
  getNetwork,
  getPlatform,
  getStorage,
} from './getters'
export {
  Capability,
  DesktopOnly,
  useAppUpdates,
  useAuthTokens,
  useCapabilities,
  useClipboard,
  useDesktopSettings,
  useFilePicker,
  useHost,
  useHostBridge,
  usePlatform,
  useSystem,
  useWhatsApp,
  WebOnly,
} from './react'
export { DESKTOP_SETTINGS_DEFAULTS } from './desktop-settings'
export { useWhatsAppStatus } from './use-whatsapp-status'
export type { AudioInput, DesktopAudioCapture, MicrophonePermission } from './audio-capture'
export type { TokenPair } from './auth-tokens'
export type { BlobStore } from './blob-store'
export type { Platform } from './capabilities'
export type { ClipboardAdapter } from './clipboard'
export type { HostBridgeAdapter } from './host-bridge'
export type { NotifierAdapter } from './notifier'
export type { PrinterAdapter } from './printer'
export type { SystemAdapter } from './system'
export type { WebStorageArea } from './web-storage'
export type { WhatsAppAdapter } from './whatsapp'
export { saveBlob } from './save-blob'
