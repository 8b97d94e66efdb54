/**
 * The application's only access to the desktop host and the browser. Every adapter uses the host's bridge if it exists,
 * and otherwise falls back to a browser API or a neutral result.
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
