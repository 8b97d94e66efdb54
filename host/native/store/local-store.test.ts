/*
 * Tests the local store against real SQLite files in a temporary folder, with a second connection
 * in the role of the helper. Each test builds its own store through closedStore or openStore,
 * which also register the cleanup, so no state passes between tests. Times are small made-up
 * numbers, chosen so that the order of sessions and chunks is easy to follow.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from '@photostructure/sqlite'
import { expect, it, onTestFinished, vi } from 'vitest'
import { silentReporting } from '../../testing.ts'
import { createLocalStore } from './local-store.ts'

function closedStore() {
  const folder = mkdtempSync(join(tmpdir(), 'nalvoscribe-store-'))
  const reportError = vi.fn()
  // With a busy timeout of 0, SQLite reports a lock at once, so only the store's own retries are
  // at work.
  const store = createLocalStore({ folder, reporting: { ...silentReporting, reportError }, busyTimeoutMs: 0 })
  onTestFinished(() => {
    vi.restoreAllMocks()
    store.closeLocalStore()
    rmSync(folder, { recursive: true, force: true })
  })
  return { folder, file: join(folder, 'nalvoscribe.db'), reportError, store }
}

/** A store with one open session, "a", and a second connection that acts as the helper. */
function openStore() {
  const parts = closedStore()
  parts.store.openLocalStore()
  const helper = new DatabaseSync(parts.file)
  onTestFinished(() => helper.close())
  // The session begins at 100, before every other session in these tests.
  helper.exec(`INSERT INTO sessions VALUES ('a', 'ongoing', 100, NULL, 'w', 'u', 'not_synced')`)
  parts.store.createSyncMeta({ localSessionId: 'a', createPayload: '{}', clientId: 'doc-web' })
  return { ...parts, helper }
}

/**
 * The time 150 is later than the start of "a", so it can be recognised as the end time below.
 */
const chunk = { local_session_id: 'a', session_chunk_serial_number: 1, chunk_name: '1.mp3', chunk_time: 150 }

it('can be opened again after it failed to open', () => {
  const { file, store } = closedStore()
  writeFileSync(file, 'This is not a database. '.repeat(50))
  expect(store.openLocalStore).toThrow()
  // The failed open must leave no half-open connection behind, or the second open would return
  // early.
  expect(store.countSessions).toThrow('[localStore] not initialised')
  rmSync(file)
  store.openLocalStore()
  expect(store.countSessions()).toBe(0)
})

it('retries a busy database three times, then reports it', () => {
  const { helper, reportError, store } = openStore()
  // Replaces the blocking wait, so the test doesn't sleep, and records each delay.
  const wait = vi.spyOn(Atomics, 'wait').mockReturnValue('timed-out')
  helper.exec('BEGIN IMMEDIATE')
  expect(() => store.bumpSyncAttempts('a')).toThrow('locked')
  // Four attempts have three waits between them: 200 times 1, 2 and 3. The fourth failure is
  // thrown.
  expect(wait.mock.calls.map((call) => call[3])).toEqual([200, 400, 600])
  expect(reportError).toHaveBeenCalledOnce()
  // The helper releases its lock during the first wait, so the second attempt succeeds. The result
  // 1 shows that the failed attempts counted nothing.
  wait.mockImplementationOnce(() => (helper.exec('COMMIT'), 'timed-out'))
  expect(store.bumpSyncAttempts('a')).toBe(1)
})

it('adopts only regular, numbered files of known sessions, once', () => {
  const { folder, store } = openStore()
  // One folder is named like a chunk, and the other belongs to no session.
  for (const path of ['a/4.mp3', 'unknown'])
    mkdirSync(join(folder, 'audio-chunks', path), { recursive: true })
  for (const path of ['a/1.mp3', 'a/2.mp3', 'a/notes.txt', 'a/3.MP3', 'unknown/1.mp3'])
    writeFileSync(join(folder, 'audio-chunks', path), path)
  // Only 1.mp3 and 2.mp3 qualify: the extension is case-sensitive. The second call finds their
  // rows and adds none.
  expect([store.adoptOrphanChunkFiles(), store.adoptOrphanChunkFiles()]).toEqual([2, 0])
  expect(String(store.readChunkFile('a', '../unknown/1.mp3'))).toBe('a/1.mp3')
  // The first id leads out of the chunk folder, the second to the chunk folder itself.
  for (const id of ['..', '.'])
    expect(() => store.readChunkFile(id, 'nalvoscribe.db')).toThrow('Invalid session id')
})

it('ends orphan sessions at their last chunk', () => {
  const { helper, store } = openStore()
  store.insertChunkIfMissing(chunk)
  for (const [id, start] of [
    ['empty', 110],
    ['active', 120],
    ['newer', 200],
  ])
    helper.exec(`INSERT INTO sessions VALUES ('${id}', 'pause', ${start}, NULL, 'w', 'u', 'not_synced')`)
  // "active" is exempt by its id, and "newer" because 200 is not before 200.
  expect(store.finalizeOrphanSessions('active', 200).sort()).toEqual(['a', 'empty'])
  // Newest first: "newer" and "active" are still open, "empty" ends at its own start for want of
  // chunks, and "a" ends at its chunk.
  expect(store.listSessions(10, 0).map((session) => session.end_time)).toEqual([null, null, 110, 150])
})

it('refuses to mark a session with an unsent chunk as synced', () => {
  const { store } = openStore()
  store.insertChunkIfMissing(chunk)
  expect(store.markSessionSynced('a')).toBe(false)
  store.markChunkSynced(store.nextUnsyncedChunk('a')!.chunk_id, 1)
  expect(store.markSessionSynced('a')).toBe(true)
})

it('refuses unknown columns, and rolls the whole change back', () => {
  const { store } = openStore()
  store.insertChunkIfMissing(chunk)
  store.markChunkSynced(store.nextUnsyncedChunk('a')!.chunk_id, 1)
  // The column check runs after the chunks were reset, so the count below proves that the reset
  // was undone.
  expect(() => store.resetChunksForResync('a', { 'attempts = 9, client_id': 'x' } as never)).toThrow(
    'Unknown sync meta column',
  )
  expect(store.chunkCounts('a')).toEqual({ total: 1, synced: 1 })
})
