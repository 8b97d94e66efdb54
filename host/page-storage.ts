import type { WebContents } from 'electron'
import type { HostChannels } from './bridge/channels.ts'

/**
 * The pages' session storage, which lasts through reloads. It is kept in memory, because Chromium would write it to
 * disk in plain text, where names and notes stay readable for some time after they were deleted.
 */
export function createPageStorage() {
  let held = new WeakMap<WebContents, Map<string, string>>()

  return {
    /** For sign-out. */
    clear(): void {
      held = new WeakMap()
    },
    registerChannels(channels: HostChannels): void {
      channels.answerSync('page-storage:read', (page) => Object.fromEntries(held.get(page) ?? []))
      channels.on('page-storage:write', (page, key, value) => {
        const values = held.get(page) ?? new Map<string, string>()
        held.set(page, values)
        if (value === null) values.delete(key)
        else values.set(key, value)
      })
    },
  }
}
