import { closeSync, fsyncSync, mkdirSync, openSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { rename } from 'node:fs/promises'
import { dirname } from 'node:path'
import { retry } from '../common/retry.ts'

/** Replaces a file atomically, so that a crash leaves either the old or the new content. Only its owner can read it. */
export function writeFileAtomically(path: string, content: string | Uint8Array): void {
  mkdirSync(dirname(path), { recursive: true })
  const temporary = `${path}.${process.pid}.tmp`
  retrySync(() => rmSync(temporary, { force: true }))
  try {
    const file = openSync(temporary, 'wx', 0o600)
    try {
      writeFileSync(file, content)
      fsyncSync(file)
    } finally {
      closeSync(file)
    }
    retrySync(() => renameSync(temporary, path))
  } catch (error) {
    rmSync(temporary, { force: true })
    throw error
  }
}

const attempts = 10
const transientErrors = new Set<string | undefined>(['EPERM', 'EACCES', 'EBUSY'])
const isTransient = (error: unknown) => transientErrors.has((error as NodeJS.ErrnoException).code)

/** On Windows a virus scanner or a backup may hold either file for a moment. */
export function renameWithRetry(from: string, to: string): Promise<void> {
  return retry(() => rename(from, to), { attempts, delayMs: [20, 50, 100, 200], shouldRetry: isTransient })
}

/** Waits up to two seconds for a file that another program holds, since a start and a sign-out need their settings. */
export function retrySync<T>(work: () => T): T {
  for (let attempt = 1; ; attempt++) {
    try {
      return work()
    } catch (error) {
      if (attempt === attempts || !isTransient(error)) throw error
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 8 * attempt ** 2)
    }
  }
}
