/*
 * Tests the blob store against real files in a temporary folder, with a fake for the system's
 * encryption and a rename that can be made to fail. Opening a second store on the same folder
 * stands for a restart, since the first one keeps its key in memory. The tests cover chunk order,
 * name checks, key loss, change of owner, locked files and the clean-up of uploaded audio.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, utimesSync } from 'node:fs'
import { rename } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createBlobStore, registerBlobChannels } from './blob-store.ts'
import { createSettingsStore } from './settings-store.ts'
import { testChannels } from './testing.ts'

/**
 * Vitest moves mock factories above the imports, so the state they share has to be created by
 * vi.hoisted.
 */
const system = vi.hoisted(() => ({ available: true, key: 1 }))
vi.mock('electron', () => ({
  safeStorage: {
    isEncryptionAvailable: () => system.available,
    // The key number is put before the text, as in "1|abc", so that changing system.key makes
    // earlier values impossible to open.
    encryptString: (text: string) => Buffer.from(`${system.key}|${text}`),
    decryptString(sealed: Buffer) {
      const [key, text] = sealed.toString().split('|')
      if (!system.available || Number(key) !== system.key) throw new Error('the key ring is locked')
      return text
    },
  },
}))

// Renames really happen unless a test queues a failure for the next call.
vi.mock('node:fs/promises', async (original) => {
  const real = await original<{ rename: typeof rename }>()
  return { ...real, rename: vi.fn<typeof rename>(real.rename) }
})

let userData: string
const openStore = () => createBlobStore({ userData, store: createSettingsStore(userData, 'settings') })
const bytes = (text: string) => new TextEncoder().encode(text)
const text = (data: Uint8Array | null) => data && new TextDecoder().decode(data)

beforeEach(() => {
  Object.assign(system, { available: true, key: 1 })
  userData = mkdtempSync(join(tmpdir(), 'blobs-'))
})
afterEach(() => rmSync(userData, { recursive: true }))

it('concatenates a session’s chunks in order, also after a restart', async () => {
  const blobs = openStore()
  // Saved at once and out of order. Sorting by name would put 10 and 12 before 2.
  await Promise.all([12, 2, 1, 10].map((n) => blobs.save('s1', `${n}.mp3`, bytes(`<${n}>`))))
  // Only the last part of the file name counts, so this replaces 2.mp3, and the list below still
  // has four files.
  await blobs.save('s1', 'elsewhere/2.mp3', bytes('<two>'))
  expect(text(await openStore().fetchStoredAudio('s1', ''))).toBe('<1><two><10><12>')
  expect(text(await blobs.fetchStoredAudio('s1', '10.mp3'))).toBe('<10>')
  expect((await blobs.list('s1')).length).toBe(4)
  expect(readFileSync(join(userData, 'file-storage/s1/1.mp3')).includes('<1>')).toBe(false)
  await blobs.deleteAll()
  expect(await blobs.fetchStoredAudio('s1', '')).toBeNull()
  expect(await blobs.list('s1')).toEqual([])
  // A missing single file rejects, whereas a missing folder read as a whole gives null.
  await expect(blobs.fetchStoredAudio('s1', '1.mp3')).rejects.toThrow('ENOENT')
})

// The third folder begins with the store's own folder name, so a plain comparison of prefixes
// would let it through.
it.each([
  ['../outside', '1.mp3', 'Invalid folder name: ../outside'],
  ['/tmp', '1.mp3', 'Invalid folder name: /tmp'],
  ['../file-storage-2', '1.mp3', 'Invalid folder name'],
  ['s1', '..', 'Invalid file name'],
])('rejects folder %s with file %s', async (folder, file, message) => {
  await expect(openStore().save(folder, file, bytes('x'))).rejects.toThrow(message)
  // Names are checked before the key is created, so not even a settings file appears.
  expect(readdirSync(userData)).toEqual([])
})

it('keeps its key while encryption is unavailable, and replaces a key that can’t be decrypted', async () => {
  await openStore().save('s1', '1.mp3', bytes('x'))
  system.available = false
  // A new store has no key in memory and must ask the system. It has to refuse here, because a
  // fresh key would make 1.mp3 unreadable.
  await expect(openStore().save('s1', '2.mp3', bytes('y'))).rejects.toThrow('encryption is not available')
  system.available = true
  expect(text(await openStore().fetchStoredAudio('s1', ''))).toBe('x')
  // The stored key was sealed under key 1, so it can't be opened now and is replaced.
  system.key = 2
  vi.spyOn(console, 'error').mockReturnValueOnce()
  const blobs = openStore()
  await blobs.save('s1', '2.mp3', bytes('y'))
  // The old file was encrypted with the lost key, so authentication fails; 2.mp3 is readable even
  // after a restart because the new key was stored.
  await expect(blobs.fetchStoredAudio('s1', '1.mp3')).rejects.toThrow()
  expect(text(await openStore().fetchStoredAudio('s1', '2.mp3'))).toBe('y')
})

it('returns only the signed-in doctor’s audio, and keeps the others’', async () => {
  const blobs = openStore()
  await blobs.save('s1', '1.mp3', bytes('of Asha'))
  // No owner is recorded yet, so the existing audio becomes Asha's. The switch to Ravi then moves
  // it aside.
  await blobs.assignTo('asha')
  await blobs.assignTo('ravi')
  expect(await blobs.fetchStoredAudio('s1', '')).toBeNull()
  await blobs.save('s2', '1.mp3', bytes('of Ravi'))
  await openStore().assignTo('asha')
  expect(text(await blobs.fetchStoredAudio('s1', ''))).toBe('of Asha')
  expect(await blobs.list('s2')).toEqual([])
})

it('stores a chunk and switches owner while a virus scanner locks a file', async () => {
  // Fails just the next rename, with the EPERM code of a locked file, so a single retry succeeds.
  const held = () =>
    vi.mocked(rename).mockRejectedValueOnce(Object.assign(new Error('held'), { code: 'EPERM' }))
  const blobs = openStore()
  await blobs.assignTo('asha')
  held()
  await blobs.save('s1', '1.mp3', bytes('x'))
  expect(await blobs.list('s1')).toEqual(['1.mp3'])
  held()
  await blobs.assignTo('ravi')
  expect(await blobs.list('s1')).toEqual([])
})

it('deletes only audio that was uploaded', async () => {
  const blobs = openStore()
  for (const session of ['sent', 'unsent', 'continued']) await blobs.save(session, '1.mp3', bytes(session))
  // Marking a session without a folder does nothing.
  for (const session of ['sent', 'continued', 'never recorded here']) await blobs.markSent(session)
  // A new chunk removes the session's sent mark, so "continued" counts as not uploaded again.
  await blobs.save('continued', '2.mp3', bytes(' later'))
  const page = testChannels()
  registerBlobChannels(page.channels, openStore())
  // Despite its name, the channel deletes only sessions marked as sent, whatever their age.
  await page.say('storage:deleteAll')
  expect((await blobs.list('')).sort()).toEqual(['continued', 'unsent'])
})

it('keeps uploaded audio for a month', async () => {
  const blobs = openStore()
  for (const session of ['old', 'recent', 'unsent']) await blobs.save(session, '1.mp3', bytes(session))
  await blobs.markSent('old')
  // In seconds, as utimesSync expects: 35 days, which is past the 30 that sent audio is kept.
  const fiveWeeksAgo = Date.now() / 1000 - 35 * 86_400
  utimesSync(join(userData, 'file-storage.sent/old'), fiveWeeksAgo, fiveWeeksAgo)
  // Marking any session also triggers the clean-up, which removes "old" by the time of its mark
  // and spares the fresh one.
  await blobs.markSent('recent')
  expect((await blobs.list('')).sort()).toEqual(['recent', 'unsent'])
})
