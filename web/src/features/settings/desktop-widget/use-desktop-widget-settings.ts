/*
 * Gathers the state behind the desktop preferences page and passes changes to the host. Both
 * preference records start from defaults, are replaced when the host answers, and are then changed
 * optimistically. The shortcut has its own hook because it is saved explicitly.
 */
import { useEffect, useState } from 'react'
import type { NotificationPrefs, WhatsAppAutoSendPrefs } from '@bridge/contract.ts'
import { DESKTOP_SETTINGS_DEFAULTS, useDesktopSettings, useWhatsAppStatus } from '@/core/platform'
import { useShortcutSetting } from './use-shortcut-setting'

export type DesktopWidgetSettings = ReturnType<typeof useDesktopWidgetSettings>

/** A record stored by the host. A change shows at once; a failed one rolls back only its own keys. */
function useHostRecord<T extends object>(initial: T, write: (patch: Partial<T>) => Promise<T>) {
  const [record, setRecord] = useState(initial)
  function change(patch: Partial<T>): void {
    // Keeps the previous values of the patched keys alone. If a change to one key fails, another
    // key changed in the meantime keeps its new value.
    const undo = Object.fromEntries(Object.keys(patch).map((key) => [key, record[key as keyof T]]))
    setRecord((current) => ({ ...current, ...patch }))
    // On success the host's full record replaces the local one, so the host has the last word on
    // the values.
    write(patch).then(setRecord, () => setRecord((current) => ({ ...current, ...undo })))
  }
  return [record, setRecord, change] as const
}

/** The preferences that live on this computer. The host itself switches auto-send with the connection. */
export function useDesktopWidgetSettings(onShortcutSaved: () => void) {
  const host = useDesktopSettings()
  const [prefs, setPrefs, changePrefs] = useHostRecord<NotificationPrefs>(
    DESKTOP_SETTINGS_DEFAULTS.notifications,
    (patch) => host.updateNotificationPreferences(patch),
  )
  const [whatsAppPrefs, setWhatsAppPrefs, onWhatsAppPrefChange] = useHostRecord<WhatsAppAutoSendPrefs>(
    DESKTOP_SETTINGS_DEFAULTS.whatsAppAutoSend,
    (patch) => host.updateWhatsAppAutoSendPrefs(patch),
  )

  useEffect(() => {
    const logFailure = (what: string) => (error: unknown) =>
      console.error(`[Settings] failed to load ${what} preferences`, error)
    host.getNotificationPreferences().then(setPrefs, logFailure('notification'))
    host.getWhatsAppAutoSendPrefs().then(setWhatsAppPrefs, logFailure('WhatsApp'))
    // The returned function is the effect's cleanup and ends the subscription.
    return host.onWhatsAppPrefsUpdated(setWhatsAppPrefs)
  }, [host, setPrefs, setWhatsAppPrefs])

  return {
    shortcut: useShortcutSetting(onShortcutSaved),
    prefs,
    onTogglePref: (key: keyof NotificationPrefs) => changePrefs({ [key]: !prefs[key] }),
    whatsAppPrefs,
    whatsApp: useWhatsAppStatus(),
    onWhatsAppPrefChange,
  }
}
