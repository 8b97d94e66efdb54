/*
 * Reads and changes preferences through the host, with fixed defaults as the fallback. Each method
 * looks up its host member when it is called, and falls back if the member is missing or returns
 * null or undefined. The fallback keeps nothing: an update returns the defaults with the patch
 * applied, and the next read returns the plain defaults again.
 */
import type {
  NotificationPrefs,
  ShortcutPrefs,
  SystemAudioPrefs,
  WhatsAppAutoSendPrefs,
} from '@bridge/contract.ts'
import { hostMember, nothing } from './bridge'

const WHATSAPP_AUTO_SEND_DEFAULTS: WhatsAppAutoSendPrefs = {
  send_via_linked_device: true,
  auto_send_rate_limit: 1,
  allow_partner_emr_auto_send: true,
}

/** Used when there is no host. */
export const DESKTOP_SETTINGS_DEFAULTS = {
  notifications: {
    joinVideoConferencingAndStartTranscribing: true,
    meetingIsBeingRecorded: true,
    meetingIsSummarized: true,
  } as NotificationPrefs,
  shortcuts: { enabled: true, shortcut: 'Ctrl + S' } as ShortcutPrefs,
  whatsAppAutoSend: WHATSAPP_AUTO_SEND_DEFAULTS,
  systemAudio: { enabled: true } as SystemAudioPrefs,
}
const defaults = DESKTOP_SETTINGS_DEFAULTS

/** Preferences stored on this computer. Updates take a partial record and return the full one. */
export interface DesktopSettingsAdapter {
  getNotificationPreferences(): Promise<NotificationPrefs>
  updateNotificationPreferences(patch: Partial<NotificationPrefs>): Promise<NotificationPrefs>
  getShortcutPreferences(): Promise<ShortcutPrefs>
  updateShortcutPreferences(patch: Partial<ShortcutPrefs>): Promise<ShortcutPrefs>
  getWhatsAppAutoSendPrefs(): Promise<WhatsAppAutoSendPrefs>
  updateWhatsAppAutoSendPrefs(patch: Partial<WhatsAppAutoSendPrefs>): Promise<WhatsAppAutoSendPrefs>
  /**
   * The returned function ends the subscription.
   */
  onWhatsAppPrefsUpdated(handler: (prefs: WhatsAppAutoSendPrefs) => void): () => void
  getSystemAudioPrefs(): Promise<SystemAudioPrefs>
  updateSystemAudioPrefs(patch: Partial<SystemAudioPrefs>): Promise<SystemAudioPrefs>
  onSystemAudioPrefsUpdated(handler: (prefs: SystemAudioPrefs) => void): () => void
}

export const desktopSettings: DesktopSettingsAdapter = {
  // The fallback is a copy, so a caller that changes the result doesn't alter the shared defaults.
  // `??` tests what the host call returns directly: a promise is passed on whatever it resolves
  // to, and its rejection reaches the caller.
  getNotificationPreferences: async () =>
    hostMember('desktopSettingsApi', 'getNotificationPreferences')?.() ?? { ...defaults.notifications },
  updateNotificationPreferences: async (patch) =>
    hostMember('desktopSettingsApi', 'updateNotificationPreferences')?.(patch) ?? {
      ...defaults.notifications,
      ...patch,
    },

  getShortcutPreferences: async () =>
    hostMember('desktopSettingsApi', 'getShortcutPreferences')?.() ?? { ...defaults.shortcuts },
  // The patch is spread last, so it wins: `{ enabled: false }` gives `{ enabled: false, shortcut:
  // 'Ctrl + S' }`. A key that is present with the value undefined also replaces its default.
  updateShortcutPreferences: async (patch) =>
    hostMember('desktopSettingsApi', 'updateShortcutPreferences')?.(patch) ?? {
      ...defaults.shortcuts,
      ...patch,
    },

  getWhatsAppAutoSendPrefs: async () =>
    hostMember('desktopSettingsApi', 'getWhatsAppAutoSendPrefs')?.() ?? { ...defaults.whatsAppAutoSend },
  updateWhatsAppAutoSendPrefs: async (patch) =>
    hostMember('desktopSettingsApi', 'updateWhatsAppAutoSendPrefs')?.(patch) ?? {
      ...defaults.whatsAppAutoSend,
      ...patch,
    },
  // Without the host member the handler is never called, and the returned function does nothing,
  // so callers can unsubscribe without a check.
  onWhatsAppPrefsUpdated: (handler) =>
    hostMember('desktopSettingsApi', 'onWhatsAppPrefsUpdated')?.(handler) ?? nothing,

  getSystemAudioPrefs: async () =>
    hostMember('desktopSettingsApi', 'getSystemAudioPrefs')?.() ?? { ...defaults.systemAudio },
  updateSystemAudioPrefs: async (patch) =>
    hostMember('desktopSettingsApi', 'updateSystemAudioPrefs')?.(patch) ?? {
      ...defaults.systemAudio,
      ...patch,
    },
  onSystemAudioPrefsUpdated: (handler) =>
    hostMember('desktopSettingsApi', 'onSystemAudioPrefsUpdated')?.(handler) ?? nothing,
}
