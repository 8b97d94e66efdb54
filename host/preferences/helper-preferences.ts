import type { HostChannels } from '../bridge/channels.ts'
import type { NotificationPrefs, ShortcutPrefs } from '../bridge/contract.ts'
import type { HelperLink, WriteLog } from '../contracts.ts'
import type { Platform } from '../environment.ts'
import { normalizeAccelerator, type Shortcuts } from '../menu/shortcuts.ts'
import { asRecord, lenientBoolean } from './lenient.ts'

const timeoutMs = 2500

export function normalizeNotificationPrefs(value: unknown): NotificationPrefs {
  const fields = asRecord(value)
  return {
    joinVideoConferencingAndStartTranscribing: lenientBoolean(
      fields['joinVideoConferencingAndStartTranscribing'],
      true,
    ),
    meetingIsBeingRecorded: lenientBoolean(fields['meetingIsBeingRecorded'], true),
    meetingIsSummarized: lenientBoolean(fields['meetingIsSummarized'], true),
  }
}

export function normalizeShortcutPrefs(value: unknown, platform: Platform): ShortcutPrefs {
  const fields = asRecord(value)
  const shortcut = typeof fields['shortcut'] === 'string' ? fields['shortcut'].trim() : ''
  return {
    enabled: lenientBoolean(fields['enabled'], true),
    shortcut: shortcut || (platform === 'win32' ? 'Alt + S' : 'Ctrl + S'),
  }
}

/**
 * Preferences that the native helper owns. The host caches them, and uses the cache while the helper is disconnected.
 */
function createHelperPreference<T extends object>(options: {
  /** The name used in requests to the helper. */
  name: string
  /** The name used in log lines. */
  label: string
  normalise: (value: unknown) => T
  helper: () => HelperLink | null
  writeOverlayLog: WriteLog
}) {
  const { name, label, normalise, helper, writeOverlayLog } = options
  let cached = normalise(undefined)
  const connectedHelper = () => {
    const link = helper()
    return link?.isConnected() ? link : null
  }
  const ask = async (link: HelperLink, verb: 'get' | 'update', payload?: T) => {
    cached = normalise(await link.request(`overlay.${name}.${verb}`, payload, { timeoutMs }))
  }

  return {
    cached: () => cached,
    async get(): Promise<T> {
      const link = connectedHelper()
      if (!link) return cached
      try {
        await ask(link, 'get')
        writeOverlayLog(`main<-native ${label} get`, cached)
      } catch (error) {
        writeOverlayLog(`main<-native ${label} get failed`, { error: String(error) })
      }
      return cached
    },
    async update(partial: unknown): Promise<T> {
      const merged = normalise({ ...cached, ...asRecord(partial) })
      cached = merged
      const link = connectedHelper()
      if (!link) {
        writeOverlayLog(`main cached ${label} (native disconnected)`, merged)
        return cached
      }
      try {
        await ask(link, 'update', merged)
        writeOverlayLog(`main->native ${label} update`, cached)
      } catch (error) {
        writeOverlayLog(`main->native ${label} update failed`, { error: String(error), merged })
      }
      return cached
    },
  }
}

interface HelperPreferences {
  /** Applies the cached shortcut. */
  applyShortcut(): void
  register(channels: HostChannels): void
}

export function createHelperPreferences(options: {
  platform: Platform
  helper: () => HelperLink | null
  shortcuts: Pick<Shortcuts, 'registerToggleShortcut' | 'unregisterToggleShortcut'>
  writeOverlayLog: WriteLog
}): HelperPreferences {
  const { platform, shortcuts } = options
  const notifications = createHelperPreference({
    ...options,
    name: 'notificationPrefs',
    label: 'notification prefs',
    normalise: normalizeNotificationPrefs,
  })
  const shortcut = createHelperPreference({
    ...options,
    name: 'shortcut',
    label: 'shortcut prefs',
    normalise: (value) => normalizeShortcutPrefs(value, platform),
  })

  function applyShortcut(): void {
    const prefs = shortcut.cached()
    if (prefs.enabled) shortcuts.registerToggleShortcut(normalizeAccelerator(prefs.shortcut))
    else shortcuts.unregisterToggleShortcut()
  }

  return {
    applyShortcut,
    register(channels) {
      channels.handle('desktop:notification-prefs:get', () => notifications.get())
      channels.handle('desktop:notification-prefs:update', (_page, partial) => notifications.update(partial))
      channels.handle('desktop:shortcut-prefs:get', () => shortcut.get())
      channels.handle('desktop:shortcut-prefs:update', async (_page, partial) => {
        await shortcut.update(partial)
        applyShortcut()
        return shortcut.cached()
      })
    },
  }
}
