/*
 * Tests the blob store on both of its paths: the page's database when there is no host, and the
 * host's files otherwise. The first import installs an in-memory IndexedDB, so the database code
 * runs for real. That database outlives a single test, which is why the first group clears it
 * after each one.
 */
import 'fake-indexeddb/auto'
import { afterEach, describe, expect, it, vi } from 'vitest'
import { openAudioChunksDb, saveChunkToIndexedDB } from './audio-chunks-db'
import { blobStore } from './blob-store'

const audio = (text: string) => new Blob([text])

describe('without a host', () => {
  // The arguments do not matter here: without a host, a delete clears the audio of all sessions.
  afterEach(() => blobStore.delete('', ''))

  it("concatenates a session's chunks in numeric order", async () => {
    await blobStore.put('s1', '2.mp3', audio('a'))
    await blobStore.put('s1', '10.mp3', new TextEncoder().encode('b'))
    await blobStore.put('s1', '1.mp3', audio('c'))
    await blobStore.put('s2', '1.mp3', audio('other'))
    // The order is 1, 2, 10, which gives 'cab'. Sorting the names as text would give 'cba'.
    expect(await (await blobStore.get('s1', ''))?.text()).toBe('cab')
    // The list holds positions, not the file names that were stored.
    expect(await blobStore.list('s1')).toEqual(['0', '1', '2'])
    expect([await blobStore.has('s1'), await blobStore.has('s3')]).toEqual([true, false])
    expect(await blobStore.get('s3', '')).toBeNull()
  })

  it('stores only a view’s own bytes, and keeps the first of two chunks with the same name', async () => {
    const warned = vi.spyOn(console, 'warn').mockImplementation(() => {})
    // The view skips the 7 bytes of 'before ', but shares its buffer with them. Storing the buffer
    // instead of the view would bring them back.
    await blobStore.put('s1', '1.mp3', new TextEncoder().encode('before after').subarray(7))
    await blobStore.put('s1', '1.mp3', audio('again'))
    expect(await (await blobStore.get('s1', ''))?.text()).toBe('after')
    expect(warned).toHaveBeenCalledOnce()
  })

  it('can be cleared, and still works afterwards', async () => {
    await blobStore.put('s1', '1.mp3', audio('a'))
    await blobStore.put('s2', '1.mp3', audio('b'))
    // The check runs while the delete is clearing the store, and neither may fail because of the
    // other. The following line shows that deleting from s1 also removes s2.
    await Promise.all([blobStore.delete('s1', '1.mp3'), blobStore.has('s1')])
    expect(await blobStore.has('s2')).toBe(false)
    await blobStore.put('s2', '1.mp3', audio('c'))
    expect(await blobStore.has('s2')).toBe(true)
  })

  it('lets another page delete the database', async () => {
    await blobStore.put('s1', '1.mp3', audio('a'))
    const request = indexedDB.deleteDatabase('ScribeAudioChunksDB')
    await new Promise((resolve, reject) => {
      request.addEventListener('success', resolve)
      // An open connection that ignores the request for a new version blocks the deletion, so the
      // store has to let go of its own.
      request.addEventListener('blocked', reject)
    })
    expect(await blobStore.has('s1')).toBe(false)
  })

  it.each([
    ['QuotaExceededError', { message: 'Storage limit reached. Please free up disk space.', full: true }],
    ['UnknownError', { message: 'IndexedDB error', full: false }],
  ])('distinguishes a full disk from other errors: %s', async (name, { message, full }) => {
    const db = await openAudioChunksDb()
    // Throwing from the transaction call is enough to test the translation of errors, without
    // filling a disk.
    const transaction = vi.spyOn(db, 'transaction').mockImplementation(() => {
      throw new DOMException('no', name)
    })
    const chunk = { txnID: 's1', fileName: '1.mp3', chunkData: [new Uint8Array(1)], indexedDB: db }
    await expect(saveChunkToIndexedDB(chunk)).rejects.toEqual({ message, is_db_limit_exceeded: full })
    transaction.mockRestore()
    db.close()
  })
})

describe('with a host', () => {
  afterEach(() => {
    delete window.blobApi
  })

  it('stores audio in the host’s files', async () => {
    const files = new Map<string, Uint8Array>()
    // The map acts as the host's disk, with folder and name joined as the key, such as 's1/1.mp3'.
    window.blobApi = {
      put: async (folder, name, data) => void files.set(`${folder}/${name}`, data),
      get: async (folder, name) => files.get(`${folder}/${name}`) ?? null,
      list: async (folder) => Array.from(files.keys()).filter((key) => key.startsWith(`${folder}/`)),
      delete: async () => files.clear(),
    }
    await blobStore.put('s1', '1.mp3', audio('a'))
    // The host receives the bytes of the blob, not the Blob itself.
    expect(files.get('s1/1.mp3')).toEqual(new TextEncoder().encode('a'))
    expect(await (await blobStore.get('s1', '1.mp3'))?.text()).toBe('a')
    expect([await blobStore.has('s1'), await blobStore.get('s2', '1.mp3')]).toEqual([true, null])
    await blobStore.delete('s1', '1.mp3')
    expect(await blobStore.has('s1')).toBe(false)
  })
})
