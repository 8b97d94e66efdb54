/*
 * Answers pages that read or change the system audio switch, and pushes each change to all
 * windows. Stored and incoming values go through the same normalization, so a damaged setting
 * reads as on.
 */
import { pushToAllWindows, type HostChannels } from '../bridge/channels.ts'
import type { SystemAudioPrefs } from '../bridge/contract.ts'
import type { SettingsStore } from '../contracts.ts'
import { asRecord, lenientBoolean } from './lenient.ts'

/**
 * The WhatsApp preferences use the same key, so the two must not share a store.
 */
const key = 'prefs'

/** Whether a recording includes the computer's own audio. On by default. */
export function registerSystemAudioPreferences(channels: HostChannels, store: SettingsStore): void {
  const stored = () => normalizeSystemAudioPrefs(store.get(key))
  channels.handle('desktop:system-audio-prefs:get', stored)
  channels.handle('desktop:system-audio-prefs:update', (_page, partial) => {
    // A missing or null field keeps the stored value.
    const prefs = normalizeSystemAudioPrefs({ enabled: asRecord(partial)['enabled'] ?? stored().enabled })
    store.set(key, prefs)
    pushToAllWindows('desktop:system-audio-prefs-updated', prefs)
    return prefs
  })
}

function normalizeSystemAudioPrefs(value: unknown): SystemAudioPrefs {
  const { enabled } = asRecord(value)
  // Unlike the other preferences, a number means nothing here.
  return { enabled: typeof enabled === 'number' || lenientBoolean(enabled, true) }
}
