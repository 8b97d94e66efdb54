import { existsSync } from 'node:fs'
import { chmod, mkdir, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { SerialQueue } from '../../common/serial-queue.ts'
import { sealedText } from '../sealed-text.ts'

export interface SealedFolder {
  exists(name: string): boolean
  /** Null when there is no such file. */
  read(name: string): Promise<string | null>
  write(files: Record<string, string | null>): Promise<void>
}

/**
 * A folder of small texts that only this user can read, encrypted by the operating system. What an earlier version left
 * in clear is encrypted when the folder is opened. A name may come from outside: none leads out of the folder.
 */
export function createSealedFolder(folder: string) {
  const pathOf = (name: string) =>
    join(folder, `${name.replaceAll(/[/\\]/g, '__').replaceAll(':', '-')}.json`)
  const changes = new SerialQueue()

  async function openNow(): Promise<SealedFolder> {
    if (!sealedText.available())
      throw new Error("The system's encryption is not available, so WhatsApp can't be linked now")
    await mkdir(folder, { recursive: true })
    await chmod(folder, 0o700)
    for (const file of await readdir(folder)) {
      const path = join(folder, file)
      if (!file.endsWith('.json')) await rm(path, { recursive: true })
      else if (!isSealed(await readFile(path, 'utf8'))) await replace(path, await readFile(path, 'utf8'))
    }
    let forgotten = false
    forget = () => (forgotten = true)
    return {
      exists: (name) => existsSync(pathOf(name)),
      async read(name) {
        const sealed = await readFile(pathOf(name), 'utf8').catch(() => null)
        return sealed && sealedText.open(sealed)
      },
      write: (files) =>
        changes.run(async () => {
          // A late write would bring back what was removed
          if (forgotten) return
          for (const [name, text] of Object.entries(files))
            if (text === null) await rm(pathOf(name), { force: true })
            else await replace(pathOf(name), text)
        }),
    }
  }

  let forget = () => {}

  return {
    /** Waits for a removal that is under way. */
    open: () => changes.run(openNow),
    exists: (name: string) => existsSync(pathOf(name)),
    remove(): Promise<void> {
      forget()
      return changes.run(() => rm(folder, { recursive: true, force: true }))
    },
  }
}

const isSealed = (text: string) => /^[0-9a-f]+$/.test(text)

async function replace(path: string, text: string): Promise<void> {
  await writeFile(`${path}.part`, sealedText.seal(text), { mode: 0o600 })
  await rename(`${path}.part`, path)
}
