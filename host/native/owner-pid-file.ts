import { rmSync, writeFileSync } from 'node:fs'
import type { Platform } from '../environment.ts'

const defaultPath = '/tmp/brisko-pill-owner.nalvoscribe.pid'

/** Tells the helper on macOS which process it belongs to. */
export function createOwnerPidFile(platform: Platform, path = defaultPath) {
  const attempt = (what: string, work: () => void) => {
    if (platform !== 'darwin') return
    try {
      work()
    } catch (error) {
      console.error(`Failed to ${what} owner pid file`, error)
    }
  }
  return {
    writeOwnerPidFile: () =>
      attempt('write', () => {
        // Everybody may write to that folder: a link that somebody put there must not be followed
        rmSync(path, { force: true })
        writeFileSync(path, String(process.pid), { flag: 'wx', mode: 0o600 })
      }),
    removeOwnerPidFile: () => attempt('remove', () => rmSync(path, { force: true })),
  }
}

export type OwnerPidFile = ReturnType<typeof createOwnerPidFile>
