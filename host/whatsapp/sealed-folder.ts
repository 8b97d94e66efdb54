import { existsSync } from 'node:fs'
import { chmod, mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { parseJson } from '../../common/parse-json.ts'
import { retry } from '../../common/retry.ts'
import { SerialQueue } from '../../common/serial-queue.ts'
import { renameWithRetry } from '../atomic-file.ts'
import { sealedText } from '../sealed-text.ts'

export interface SealedFolder {
  exists(name: string): boolean
  /**
   * Null if the file is missing, damaged, or was encrypted by another user or machine. Rejects if it is temporarily
   * unreadable.
   */
  read(name: string): Promise<string | null>
  write(files: Record<string, string | null>): Promise<void>
}

/**
 * A folder of small text files, encrypted by the operating system for this user. Plain-text files from an earlier
 * version are encrypted when the folder is opened. Names are untrusted, and can't escape the folder.
 */
export function createSealedFolder(folder: string) {
  const pathOf = (name: string) =>
    join(folder, `${name.replaceAll(/[/\\]/g, '__').replaceAll(':', '-')}.json`)
  /** Reads are queued too, because Windows can't replace a file that is open. */
  const changes = new SerialQueue()
  let removals = 0

  async function openNow(removalsBefore: number): Promise<SealedFolder> {
    if (!sealedText.available())
      throw new Error("The system's encryption is not available, so WhatsApp can't be linked now")
    await mkdir(folder, { recursive: true })
    await chmod(folder, 0o700)
    for (const file of await readdir(folder)) {
      const path = join(folder, file)
      if (!file.endsWith('.json')) {
        await rm(path, { recursive: true })
        continue
      }
      const text = await readFile(path, 'utf8')
      // A power cut can leave a file of zeros. Encrypted as well, it would prevent every new link.
      if (!isSealed(text) && parseJson(text)) await replace(path, text)
    }
    return {
      exists: (name) => existsSync(pathOf(name)),
      read: (name) => changes.run(() => readSealed(pathOf(name))),
      write: (files) =>
        changes.run(async () => {
          // A write after a removal would recreate the deleted files
          if (removals !== removalsBefore) return
          for (const [name, text] of Object.entries(files))
            if (text === null) await rm(pathOf(name), { force: true })
            else await replace(pathOf(name), text)
        }),
    }
  }

  return {
    /** Waits for a removal that is in flight. */
    open(): Promise<SealedFolder> {
      const removalsBefore = removals
      return changes.run(() => openNow(removalsBefore))
    },
    exists: (name: string) => existsSync(pathOf(name)),
    remove(): Promise<void> {
      removals++
      return changes.run(() => rm(folder, { recursive: true, force: true }))
    },
  }
}

const isSealed = (text: string) => /^[0-9a-f]+$/.test(text)

async function readSealed(path: string): Promise<string | null> {
  if (!existsSync(path)) return null
  // On Windows a virus scanner or a backup may hold the file for a moment
  const sealed = await retry(() => readFile(path, 'utf8'), { attempts: 6, delayMs: [20, 50, 100] })
  try {
    return sealedText.open(sealed) || null
  } catch {
    return null
  }
}

async function replace(path: string, text: string): Promise<void> {
  await writeFile(`${path}.part`, sealedText.seal(text), { mode: 0o600 })
  await renameWithRetry(`${path}.part`, path)
}
