import { createCipheriv, createDecipheriv, createHash, randomBytes } from 'node:crypto'
import { existsSync } from 'node:fs'
import { mkdir, open, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { SerialQueue } from '../common/serial-queue.ts'
import { renameWithRetry } from './atomic-file.ts'
import type { HostChannels } from './bridge/channels.ts'
import type { SettingsStore } from './contracts.ts'
import { resolveInside } from './inside-folder.ts'
import { sealedText } from './sealed-text.ts'

/** Encrypted copies of recorded audio, one folder per recording session. */
export interface BlobStore {
  save(folder: string, fileName: string, data: Uint8Array): Promise<void>
  /** Reads one file. With an empty file name, concatenates the folder's files in chunk order. */
  fetchStoredAudio(folder: string, fileName: string): Promise<Uint8Array | null>
  list(folder: string): Promise<string[]>
  deleteAll(): Promise<void>
  /** Records that all of a session's audio was uploaded. The doctor can still download the local copies for a month. */
  markSent(folder: string): Promise<void>
  /** By default all of it, however recent. */
  deleteSent(sentBefore?: number): Promise<void>
  /**
   * Switches the store to this doctor's audio. The previous doctor's folder is moved aside rather than deleted, since
   * it may hold audio that was not uploaded yet.
   */
  assignTo(doctorId: string): Promise<void>
}

const keyEntry = 'storageManager:encryptionKey'
const ownerEntry = 'storageManager:owner'
const [ivLength, tagLength] = [12, 16]
const keepSentMs = 30 * 86_400_000
/** Retries, because another program may briefly lock a file in the folder. */
const removeOptions = { recursive: true, force: true, maxRetries: 5 }

export function createBlobStore(options: { userData: string; store: SettingsStore }): BlobStore {
  const { userData, store } = options
  const root = join(userData, 'file-storage')
  const partFile = join(userData, 'file-storage.part')
  /** Holds an empty marker file for each fully uploaded session. */
  const sentMarks = join(userData, 'file-storage.sent')
  const leftBy = (owner: string) => join(userData, `file-storage-${owner}`)
  const changes = new SerialQueue()
  let key: Buffer | null = null

  function getKey(): Buffer {
    if (key) return key
    if (!sealedText.available())
      throw new Error(
        "[storageManager] The system's encryption is not available, so audio can't be stored now",
      )
    key = openStoredKey(store.get(keyEntry)) ?? createKey()
    return key
  }

  function createKey(): Buffer {
    const created = randomBytes(32)
    store.set(keyEntry, sealedText.seal(created.toString('hex')))
    return created
  }

  function folderPath(folder: string): string {
    const path = resolveInside(root, folder)
    if (!path) throw new Error(`[storageManager] Invalid folder name: ${folder}`)
    return path
  }

  async function readWholeFolder(path: string): Promise<Uint8Array | null> {
    const entries = await readdir(path, { withFileTypes: true }).catch(emptyWhenMissing)
    const names = entries.filter((entry) => entry.isFile()).map((entry) => entry.name)
    if (names.length === 0) return null
    names.sort(byNumber)
    return Buffer.concat(await Promise.all(names.map((name) => readOne(join(path, name)))))
  }

  const readOne = async (path: string) => decrypt(await readFile(path), getKey())

  const deleteSent = (sentBefore = Infinity) =>
    changes.run(async () => {
      for (const folder of await readdir(sentMarks).catch(emptyWhenMissing)) {
        const mark = join(sentMarks, folder)
        if ((await stat(mark)).mtimeMs >= sentBefore) continue
        await rm(join(root, folder), removeOptions)
        await rm(mark, removeOptions)
      }
    })

  return {
    save: async (folder, fileName, data) => {
      const path = join(folderPath(folder), lastComponent(fileName))
      if (!lastComponent(fileName)) throw new Error('[storageManager] A file name is needed')
      const content = encrypt(data, getKey())
      await changes.run(async () => {
        await mkdir(dirname(path), { recursive: true })
        await rm(join(sentMarks, basename(dirname(path))), { force: true })
        const file = await open(partFile, 'w', 0o600)
        try {
          await file.writeFile(content)
          await file.sync()
        } finally {
          await file.close()
        }
        await renameWithRetry(partFile, path)
      })
    },
    fetchStoredAudio: async (folder, fileName) => {
      const path = folderPath(folder)
      const name = lastComponent(fileName)
      return name ? readOne(join(path, name)) : readWholeFolder(path)
    },
    list: async (folder) => readdir(folderPath(folder)).catch(emptyWhenMissing),
    markSent: async (folder) => {
      await changes.run(async () => {
        const path = folderPath(folder)
        if (dirname(path) !== root || !existsSync(path)) return
        await mkdir(sentMarks, { recursive: true })
        await writeFile(join(sentMarks, basename(path)), '')
      })
      await deleteSent(Date.now() - keepSentMs)
    },
    deleteSent,
    deleteAll: () => changes.run(() => rm(root, removeOptions)),
    assignTo: (doctorId) =>
      changes.run(async () => {
        const owner = createHash('sha256').update(doctorId).digest('hex').slice(0, 16)
        const last = store.get(ownerEntry)
        if (last === owner) return
        // If no owner was recorded, the existing audio is taken to be this doctor's.
        if (typeof last === 'string') {
          await renameWithRetry(root, leftBy(last)).catch(emptyWhenMissing)
          await renameWithRetry(leftBy(owner), root).catch(emptyWhenMissing)
        }
        store.set(ownerEntry, owner)
      }),
  }
}

export function registerBlobChannels(channels: HostChannels, blobs: BlobStore): void {
  channels.handle('storage:saveAudio', (_page, ...args) => blobs.save(...args))
  channels.handle('storage:fetchAudio', (_page, ...args) => blobs.fetchStoredAudio(...args))
  channels.handle('storage:listFiles', (_page, folder) => blobs.list(folder))
  // The page can't know of every recording that an old failure left unsent.
  channels.handle('storage:deleteAll', () => blobs.deleteSent())
}

function openStoredKey(sealed: unknown): Buffer | null {
  if (typeof sealed !== 'string') return null
  try {
    const key = Buffer.from(sealedText.open(sealed), 'hex')
    if (key.length === 32) return key
  } catch {
    // Logged below. Files encrypted with that key can no longer be read.
  }
  console.error('[storageManager] Failed to decrypt encryption key')
  return null
}

function encrypt(data: Uint8Array, key: Buffer): Buffer {
  const iv = randomBytes(ivLength)
  const cipher = createCipheriv('aes-256-gcm', key, iv)
  const text = Buffer.concat([cipher.update(data), cipher.final()])
  return Buffer.concat([iv, cipher.getAuthTag(), text])
}

function decrypt(content: Buffer, key: Buffer): Buffer {
  const decipher = createDecipheriv('aes-256-gcm', key, content.subarray(0, ivLength), {
    authTagLength: tagLength,
  })
  decipher.setAuthTag(content.subarray(ivLength, ivLength + tagLength))
  return Buffer.concat([decipher.update(content.subarray(ivLength + tagLength)), decipher.final()])
}

function lastComponent(fileName: string): string {
  const name = basename(fileName)
  if (name === '.' || name === '..') throw new Error(`[storageManager] Invalid file name: ${fileName}`)
  return name
}

/** Sorts chunks by their number, and any other names after them. */
function byNumber(a: string, b: string): number {
  const [x, y] = [parseInt(a, 10), parseInt(b, 10)]
  if (x === y || (Number.isNaN(x) && Number.isNaN(y))) return a.localeCompare(b)
  return (Number.isNaN(x) ? Infinity : x) - (Number.isNaN(y) ? Infinity : y)
}

function emptyWhenMissing(error: NodeJS.ErrnoException): never[] {
  if (error.code === 'ENOENT') return []
  throw error
}
