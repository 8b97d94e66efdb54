/*
 * Joins the adapters into one platform object while the module loads, then turns the object's keys
 * into the set of capability ids that components test against. Both are built once per page load,
 * so a host object that appears later changes neither. `whatsapp` is the one entry that depends on
 * the host: with it the set holds 15 ids, without it 14.
 */
import { appUpdates, type AppUpdatesAdapter } from './app-updates'
import { DesktopAudioCapture } from './audio-capture'
import { authTokens, type AuthTokensAdapter } from './auth-tokens'
import { blobStore, type BlobStore } from './blob-store'
import { clipboard, type ClipboardAdapter } from './clipboard'
import { desktopSettings, type DesktopSettingsAdapter } from './desktop-settings'
import { filePicker, type FilePickerAdapter } from './file-picker'
import { hostBridge, type HostBridgeAdapter } from './host-bridge'
import { network, type NetworkAdapter } from './network'
import { notifier, type NotifierAdapter } from './notifier'
import { printer, type PrinterAdapter } from './printer'
import { system, type SystemAdapter } from './system'
import { storage, type WebStorageArea } from './web-storage'
import { whatsapp, type WhatsAppAdapter } from './whatsapp'

export interface Platform {
  appUpdates: AppUpdatesAdapter
  desktopSettings: DesktopSettingsAdapter
  audioCapture: DesktopAudioCapture
  authTokens: AuthTokensAdapter
  blobStore: BlobStore
  clipboard: ClipboardAdapter
  hostBridge: HostBridgeAdapter
  network: NetworkAdapter
  filePicker: FilePickerAdapter
  notifier: NotifierAdapter
  printer: PrinterAdapter
  storage: { local: WebStorageArea; session: WebStorageArea }
  system: SystemAdapter
  /** Only set if the host's WhatsApp bridge existed when the page loaded. */
  whatsapp?: WhatsAppAdapter
}

/**
 * The spread leaves the `whatsapp` key out when there is no bridge. Setting it to undefined
 * instead would still list the key, and so would announce the capability.
 */
export const desktopPlatform: Platform = {
  appUpdates,
  desktopSettings,
  audioCapture: new DesktopAudioCapture(),
  authTokens,
  blobStore,
  clipboard,
  hostBridge,
  network,
  filePicker,
  notifier,
  printer,
  storage,
  system,
  ...(window.whatsappApi ? { whatsapp } : {}),
}

/** Features look up capabilities by these ids, so they don't depend on a particular adapter. */
export const CAPABILITY_IDS = {
  appUpdates: ['app-updates'],
  desktopSettings: ['desktop-settings'],
  audioCapture: ['mic-permission-prompt', 'system-audio-capture'],
  authTokens: ['host-managed-auth'],
  blobStore: ['large-blob-store'],
  clipboard: ['rich-clipboard'],
  hostBridge: ['host-recording-control'],
  network: ['ipc-network'],
  filePicker: ['native-file-dialog'],
  notifier: ['os-notifications'],
  printer: ['native-pdf-export'],
  storage: ['persistent-kv'],
  system: ['shell-open'],
  whatsapp: ['whatsapp-linked-device'],
} as const satisfies Record<keyof Platform, readonly string[]>

/**
 * `as const` keeps the ids as literal types, so a mistyped id fails to compile.
 */
export type CapabilityId = (typeof CAPABILITY_IDS)[keyof Platform][number]

/**
 * A key may add several ids: without WhatsApp, 13 keys give 14 ids, because `audioCapture` has
 * two.
 */
const capabilitySet: ReadonlySet<CapabilityId> = new Set(
  (Object.keys(desktopPlatform) as (keyof Platform)[]).flatMap((key) => [...CAPABILITY_IDS[key]]),
)
export const getCapabilitySet = () => capabilitySet
