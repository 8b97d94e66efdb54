/*
 * Runs the sealed folder against a real temporary directory, with Electron's encryption replaced
 * by byte reversal and `node:fs/promises` spied on, so that a test can make single calls fail. The
 * tests also list the parent directory, which shows files that escaped the folder or came back
 * after its removal.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { readFile, rename } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createSealedFolder } from './sealed-folder.ts'

/**
 * Hoisted because `vi.mock` factories run before the module's ordinary constants are initialised.
 */
const system = vi.hoisted(() => ({ available: true }))
vi.mock('electron', () => ({
  safeStorage: {
    isEncryptionAvailable: () => system.available,
    encryptString: (text: string) => Buffer.from(text).reverse(),
    decryptString: (sealed: Buffer) => Buffer.from(sealed).reverse().toString(),
  },
}))

vi.mock('node:fs/promises', { spy: true })

let parent: string
const folder = () => join(parent, 'whatsapp-auth')
beforeEach(() => {
  system.available = true
  // Drops the lasting `readFile` rejection that the locked-file test sets, which would otherwise
  // leak into later tests.
  vi.resetAllMocks()
  parent = mkdtempSync(join(tmpdir(), 'sealed-'))
})
afterEach(() => rmSync(parent, { recursive: true }))

it('encrypts files, including those of earlier versions, and makes them readable only by the user', async () => {
  mkdirSync(folder())
  writeFileSync(join(folder(), 'creds.json'), '{"me":1}')
  const files = await createSealedFolder(folder()).open()
  expect(await files.read('creds')).toBe('{"me":1}')
  // The slashes become `__` and the colon `-`, so this ends up inside the folder as
  // `session-1-2__..__..__x.json`.
  await files.write({ 'session-1:2/../../x': '{"key":2}' })
  expect(await files.read('session-1:2/../../x')).toBe('{"key":2}')
  expect(readdirSync(parent)).toEqual(['whatsapp-auth'])
  for (const name of readdirSync(folder())) {
    expect(readFileSync(join(folder(), name), 'utf8')).toMatch(/^[0-9a-f]+$/)
    // Masks the bits of group and others: 0o600 gives 0, but 0o644 would give 0o044.
    expect(statSync(join(folder(), name)).mode & 0o077).toBe(0)
  }
  expect(statSync(folder()).mode & 0o077).toBe(0)
})

it('treats a file that a power cut has filled with zeros as missing', async () => {
  mkdirSync(folder())
  writeFileSync(join(folder(), 'creds.json'), Buffer.alloc(100))
  const files = await createSealedFolder(folder()).open()
  expect(await files.read('creds')).toBeNull()
})

it('waits for a locked file instead of treating it as missing', async () => {
  const files = await createSealedFolder(folder()).open()
  const held = Object.assign(new Error('EBUSY: resource busy or locked'), { code: 'EBUSY' })
  vi.mocked(rename).mockRejectedValueOnce(held)
  await files.write({ creds: '{"me":1}' })
  vi.mocked(readFile).mockRejectedValueOnce(held)
  expect(await files.read('creds')).toBe('{"me":1}')
  vi.mocked(readFile).mockRejectedValue(held)
  // Null here would make the client take the pairing for unusable and delete it.
  await expect(files.read('creds')).rejects.toThrow('EBUSY')
  // Null although `readFile` still rejects, because existence is checked first.
  expect(await files.read('other')).toBeNull()
})

it('is not recreated by a write after it was removed', async () => {
  const sealed = createSealedFolder(folder())
  const files = await sealed.open()
  await sealed.open() // for the next connection
  const written = files.write({ creds: '{}' })
  await sealed.remove()
  await written
  // The removal count is now 1, but these files were opened at 0, so the write returns early.
  await files.write({ creds: '{}' })
  expect(readdirSync(parent)).toEqual([])
})

it('stores nothing while encryption is unavailable', async () => {
  system.available = false
  await expect(createSealedFolder(folder()).open()).rejects.toThrow('encryption is not available')
  expect(readdirSync(parent)).toEqual([])
})
