import { rmSync, writeFileSync } from 'node:fs'
import type { Platform } from '../environment.ts'

const defaultPath = '/tmp/brisko-pill-owner.nalvoscribe.pid'

/** A file that tells the macOS helper which host process owns it. */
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
        // The folder is world-writable, so never follow a symlink that someone planted there
        rmSync(path, { force: true })
        writeFileSync(path, String(process.pid), { flag: 'wx', mode: 0o600 })
      }),
    removeOwnerPidFile: () => attempt('remove', () => rmSync(path, { force: true })),
  }
}

export type OwnerPidFile = ReturnType<typeof createOwnerPidFile>
