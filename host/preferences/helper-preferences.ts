import type { HostChannels } from '../bridge/channels.ts'
import type { NotificationPrefs, ShortcutPrefs } from '../bridge/contract.ts'
import type { HelperLink, SettingsStore, WriteLog } from '../contracts.ts'
import type { Platform } from '../environment.ts'
import { normalizeAccelerator, type Shortcuts } from '../menu/shortcuts.ts'
import { asRecord, lenientBoolean } from './lenient.ts'

const requestLimitMs = 2500
/** A helper that has just been launched answers when it is ready, which takes a while after the computer's start. */
const startLimitMs = 60_000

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
 * Preferences that the native helper owns. The host caches them, and uses the cache while the helper is disconnected. It
 * outlives a restart, after which the helper may never connect.
 */
function createHelperPreference<T extends object>(options: {
  /** The name used in requests to the helper. */
  name: string
  /** The name used in log lines. */
  label: string
  normalise: (value: unknown) => T
  helper: () => HelperLink | null
  store: SettingsStore
  writeOverlayLog: WriteLog
}) {
  const { name, label, normalise, helper, store, writeOverlayLog } = options
  let cached = normalise(store.get(name))
  /** The helper doesn't have the cached values yet. */
  let isUnsent = asRecord(store.get(name))['isUnsent'] === true
  function cache(values: T, unsent: boolean): void {
    cached = values
    isUnsent = unsent
    store.set(name, { ...cached, isUnsent })
  }
  const connectedHelper = () => {
    const link = helper()
    return link?.isConnected() ? link : null
  }
  let changes = 0
  const ask = async (link: HelperLink, verb: 'get' | 'update', payload?: T, timeoutMs = requestLimitMs) => {
    const known = changes
    const answer = normalise(await link.request(`overlay.${name}.${verb}`, payload, { timeoutMs }))
    // The answer lacks what was changed meanwhile.
    if (known !== changes) return
    cache(answer, false)
  }

  const merged = (partial: unknown) => normalise({ ...cached, ...asRecord(partial) })

  return {
    cached: () => cached,
    merged,
    async get(timeoutMs?: number): Promise<T> {
      const link = connectedHelper()
      if (!link) return cached
      try {
        await (isUnsent ? ask(link, 'update', cached, timeoutMs) : ask(link, 'get', undefined, timeoutMs))
        writeOverlayLog(`main<-native ${label} get`, cached)
      } catch (error) {
        writeOverlayLog(`main<-native ${label} get failed`, { error: String(error) })
      }
      return cached
    },
    async update(partial: unknown): Promise<T> {
      cache(merged(partial), true)
      changes++
      const link = connectedHelper()
      if (!link) {
        writeOverlayLog(`main cached ${label} (native disconnected)`, cached)
        return cached
      }
      try {
        await ask(link, 'update', cached)
        writeOverlayLog(`main->native ${label} update`, cached)
      } catch (error) {
        writeOverlayLog(`main->native ${label} update failed`, { error: String(error), merged: cached })
      }
      return cached
    },
  }
}

interface HelperPreferences {
  /** Applies the cached shortcut. */
  applyShortcut(): void
  /**
   * Reads the preferences from a newly connected helper, or sends those that changed without it, and applies the
   * shortcut.
   */
  syncWithHelper(): Promise<void>
  register(channels: HostChannels): void
}

export function createHelperPreferences(options: {
  platform: Platform
  helper: () => HelperLink | null
  store: SettingsStore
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

  const register = (prefs: ShortcutPrefs) =>
    shortcuts.registerToggleShortcut(normalizeAccelerator(prefs.shortcut))

  function applyShortcut(): void {
    const prefs = shortcut.cached()
    // Never leave another shortcut in force than the settings show.
    if (!prefs.enabled || !register(prefs)) shortcuts.unregisterToggleShortcut()
  }

  async function readShortcut(timeoutMs?: number): Promise<ShortcutPrefs> {
    await shortcut.get(timeoutMs)
    applyShortcut()
    return shortcut.cached()
  }

  async function updateShortcut(partial: unknown): Promise<ShortcutPrefs> {
    const wanted = shortcut.merged(partial)
    if (wanted.enabled && !register(wanted)) throw new Error(`${wanted.shortcut} is not available`)
    await shortcut.update(partial)
    applyShortcut()
    return shortcut.cached()
  }

  let syncing: Promise<unknown> | null = null
  /** Before the helper's first answer, a page would see the defaults, and save them with its change. */
  const onceSynced = <R>(work: () => Promise<R>) => (syncing ? syncing.then(work) : work())

  return {
    applyShortcut,
    async syncWithHelper() {
      const sync = Promise.all([notifications.get(startLimitMs), readShortcut(startLimitMs)])
      syncing = sync
      await sync
      if (syncing === sync) syncing = null
    },
    register(channels) {
      channels.handle('desktop:notification-prefs:get', () => onceSynced(() => notifications.get()))
      channels.handle('desktop:notification-prefs:update', (_page, partial) =>
        onceSynced(() => notifications.update(partial)),
      )
      channels.handle('desktop:shortcut-prefs:get', () => onceSynced(() => readShortcut()))
      channels.handle('desktop:shortcut-prefs:update', (_page, partial) =>
        onceSynced(() => updateShortcut(partial)),
      )
    },
  }
}
