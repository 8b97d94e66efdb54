/*
 * Runs a host against the rig's helper and services, and checks that recordings arrive complete
 * whatever gets in the way. A typical test starts a recording, puts a fault into the services, the
 * account or the store, and stops the recording. The upload goes on in the background, so the test
 * then waits for a status with `reaches` or for a number of chunks with `expectUploaded`. Stopping
 * adds a last chunk, so a recording that is started and stopped at once has one. The two tables at
 * the end call the retry delay and the expiry check directly, without a rig.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { otherSampleDoctor, sampleDoctor } from '@services/sample/people.ts'
import { createToken } from '@services/sign-in/tokens.ts'
import { desk } from '../../../dev/shell/desk.ts'
import { idOf, setUpNativeRecordings, soon, type NativeRecordingsRig } from '../native-recordings.testing.ts'
import { syncBackoffDelay } from './session-sync.ts'
import { isUploadUrlExpiring } from './upload-chunk.ts'

vi.setConfig({ testTimeout: 30_000 })
const id = idOf(1)

/** A recording whose first chunk has reached the service. */
async function recording() {
  const rig = await setUpNativeRecordings()
  expect(await rig.start(id)).toMatchObject({ ok: true, systemAudio: true, voiceProcessing: false })
  rig.helper().writeChunk()
  await rig.reaches(id, { state: 'waiting', chunksUploaded: 1, ended: false })
  return rig
}

/**
 * `desk` is shared by the tests of this file, so its flag is also set back when a test fails
 * before it goes online again. The returned function clears the faults before it sends the
 * message, because the message can start an upload at once.
 */
function goOffline(rig: NativeRecordingsRig): () => void {
  desk.online = false
  onTestFinished(() => void (desk.online = true))
  rig.services.fail({ path: '/', drop: true })
  return () => {
    desk.online = true
    rig.services.clearFaults()
    rig.say('connectivity:renderer-online')
  }
}

describe('a recording is uploaded completely', () => {
  it.each<[string, (rig: NativeRecordingsRig) => unknown]>([
    ['with nothing in its way', () => {}],
    ['after a 401', (rig) => rig.control('expire-token')],
    ['after its form expired', (rig) => rig.control('expire-forms')],
    ['after the service lost its session', (rig) => rig.held.delete(id)],
    [
      "after a Wi-Fi network's login page",
      (rig) => {
        // The page comes with status 200, so the status alone would pass for success. One such
        // answer to a chunk and one to the end request must each lead to a repeat.
        for (const path of ['/storage/', '/end'])
          rig.services.fail({ path, status: 200, body: '<!doctype html><p>Log in', times: 1 })
      },
    ],
    ['after errors of the storage', (rig) => rig.services.fail({ path: '/storage/', status: 500, times: 2 })],
    [
      'when an ended session refuses the second end',
      (rig) => {
        // The first end request takes effect, but its response is lost. The host has to ask again,
        // and must take the 409 to mean that the session has already ended.
        rig.services.fail({ path: '/end', drop: true, afterWork: true, times: 1 })
        rig.services.fail({ path: '/end', status: 409 })
      },
    ],
    [
      'while another process holds the write lock',
      async (rig) => {
        // BEGIN IMMEDIATE takes SQLite's write lock at once, and the commit gives it back after
        // 400 ms. With `-e` there is no script path in the arguments, so `argv[1]` is the database
        // file.
        const script = `const db = new (require('@photostructure/sqlite').DatabaseSync)(process.argv[1], { timeout: 5000 })
        db.exec('BEGIN IMMEDIATE'); console.log('locked'); setTimeout(() => db.exec('COMMIT'), 400)`
        let release!: () => void
        // The storage request is held until the other process has printed "locked". The host's
        // write that marks the chunk as synced therefore meets the lock, instead of coming before
        // it.
        rig.services.fail({
          path: '/storage/',
          times: 1,
          heldUntil: new Promise<void>((resolve) => (release = resolve)),
        })
        void once(
          spawn(process.execPath, ['-e', script, join(rig.storeFolder, 'nalvoscribe.db')]).stdout,
          'data',
        ).then(release)
      },
    ],
  ])('%s', async (_name, disturb) => {
    const rig = await recording()
    await disturb(rig)
    // This is the second chunk, after the one from `recording()`. Stopping adds the third, hence
    // the count of 3 below.
    rig.helper().writeChunk()
    expect(await rig.call('native-session:stop', id)).toMatchObject({ ok: true, chunkCount: 3 })
    await rig.expectUploaded(id, 3)
    expect(rig.held.list()[0]).toMatchObject({ userStatus: 'recording_started', received: { length: 3 } })
  })

  it('when it was recorded without a network', async () => {
    const rig = await setUpNativeRecordings()
    const goOnline = goOffline(rig)
    await rig.start(id)
    await rig.call('native-session:stop', id)
    await rig.reaches(id, { state: 'offline', chunksUploaded: 0, lastError: { code: 'network' } })
    goOnline()
    await rig.expectUploaded(id, 1)
  })

  it.each([
    ['creating', '/sessions?'],
    ['uploading', '/storage/'],
    ['ending', '/end'],
  ])('when the host restarts while %s', async (_state, path) => {
    const rig = await setUpNativeRecordings()
    let release!: () => void
    // Holding the request stops the upload in a known step. The wait for the request in the log
    // then makes sure that the restart hits that step and not an earlier one.
    rig.services.fail({ path, times: 1, heldUntil: new Promise<void>((resolve) => (release = resolve)) })
    await rig.start(id)
    await rig.call('native-session:stop', id)
    await soon(() => expect(rig.services.log.some((request) => request.path.includes(path))).toBe(true))
    // The request still arrives, but the host is gone before the response
    release()
    rig.restartHost()
    await rig.expectUploaded(id, 1)
    // A step cut short by the restart is no failure: the worker drops its error once the sync has
    // been stopped.
    expect(rig.reporting.reportError).not.toHaveBeenCalled()
  })

  it('when the host restarts while waiting, and a chunk has no row', async () => {
    const rig = await recording()
    // The chunk has a file but no row, and the session is ended by SQL instead of a stop. Both
    // chunks arrive only if the restarted host finds the file by itself.
    rig.helper().writeChunk({ withRow: false })
    rig.helper().run(`UPDATE sessions SET session_status = 'ended'`)
    rig.restartHost()
    await rig.expectUploaded(id, 2)
  })

  it('when the helper writes its row only after accepting the start', async () => {
    const rig = await setUpNativeRecordings()
    rig.link.request.mockResolvedValueOnce({})
    await rig.start(id)
    await soon(() => expect(rig.reporting.reportError).toHaveBeenCalled())
    // Without a session row `emitStatus` has no snapshot to send, so the failure is reported but
    // no status goes out.
    expect(rig.pushed).toEqual([])
    rig.helper().requests['session.start']!({ localSessionId: id })
    await rig.call('native-session:stop', id)
    await rig.expectUploaded(id, 1)
  })

  it('into an existing session, when the payload has only its id', async () => {
    const rig = await setUpNativeRecordings()
    rig.held.create(id)
    await rig.start(id, {})
    await rig.call('native-session:stop', id)
    await rig.expectUploaded(id, 1)
    expect(rig.services.log.map(({ method }) => method)).not.toContain('PATCH')
  })

  it('through the back end, when that is the upload target', async () => {
    const rig = await setUpNativeRecordings()
    const upload_url = `${rig.services.url}/voice/v1/sessions/${id}/files/`
    // The service does create the session, but its answer is replaced by one whose upload URL
    // points to the back end instead of the storage.
    rig.services.fail({
      path: '/sessions?',
      afterWork: true,
      status: 201,
      body: { upload_url, expires_at: 4102444800 },
    })
    await rig.start(id)
    await rig.call('native-session:stop', id)
    await rig.expectUploaded(id, 1)
    // Uploads to the back end need the token, while a presigned storage form must not see it.
    expect(rig.services.log.find(({ path }) => path.endsWith('/1.mp3'))?.headers['authorization']).toBe(
      `Bearer ${rig.account.token}`,
    )
  })
})

it('defers the upload while another account is signed in, also across a restart', async () => {
  const rig = await recording()
  rig.account.token = createToken(otherSampleDoctor.uuid)
  await rig.call('native-session:stop', id)
  // The restart empties the memory, so the host can know the owner only from the stored pair of
  // ids.
  rig.restartHost()
  await rig.reaches(id, { state: 'auth_required', chunksUploaded: 1 })
  // The check of the account runs before each send, so the other account's token must not appear
  // in any logged request.
  expect(JSON.stringify(rig.services.log)).not.toContain(rig.account.token)
  rig.account.token = createToken(sampleDoctor.uuid)
  await rig.expectUploaded(id, 2)
})

it('does not treat a rejected end request as success after a failed token refresh', async () => {
  const rig = await recording()
  rig.account.refreshes = false
  // The 401 can't be cured, because the refresh fails, and the repeated request gets a 422. Unlike
  // the lost response in the table above, nothing here shows that the session was ended, so the
  // refusal has to count as a failure.
  rig.services.fail({ path: '/end', status: 401, times: 1 })
  rig.services.fail({ path: '/end', status: 422, body: 'no JSON' })
  await rig.call('native-session:stop', id)
  await rig.reaches(id, { state: 'failed', lastError: { code: 'session_end_failed' } })
})

it('does not mark a session as synced while a late chunk is unsent', async () => {
  const rig = await recording()
  await rig.call('native-session:stop', id)
  await rig.expectUploaded(id, 2)
  rig.helper().run(`UPDATE chunks SET sync_status = 'not_synced' WHERE session_chunk_serial_number = 2`)
  // With its file gone the chunk can't be sent. The error shows that the synced session was really
  // opened again and its late chunk looked for.
  rmSync(join(rig.storeFolder, 'audio-chunks', id, '2.mp3'))
  rig.host().handleNativeSessionEvent('chunk_ready', { localSessionId: id })
  await rig.reaches(id, { state: 'failed', lastError: { code: 'chunk_file_missing' } })
})

it('does not upload a cancelled session until it is retried, and frees the queue immediately', async () => {
  const rig = await setUpNativeRecordings()
  const goOnline = goOffline(rig)
  await rig.start(id)
  await rig.call('native-session:stop', id)
  await rig.reaches(id, { state: 'offline' })
  await rig.call('native-session:cancel-sync', id)
  // The worker was waiting for the network on behalf of the first session. The second one gets its
  // own network error only if the cancel ended that wait.
  await rig.start(idOf(2))
  await rig.reaches(idOf(2), { lastError: { code: 'network' } })
  await rig.call('native-session:cancel-sync', idOf(2))
  goOnline()
  rig.restartHost()
  // Both sessions were cancelled before the restart, so nothing is left to run. This shows that a
  // cancel outlives the host's memory.
  expect(await rig.call('local-sessions:sync-all')).toMatchObject({ state: { running: false } })
  await rig.call('native-session:retry', id)
  await rig.expectUploaded(id, 1)
})

it('finishes "sync everything" even if a session has no sync meta', async () => {
  const rig = await recording()
  rig.helper().run(`INSERT INTO sessions VALUES (?, 'ended', 1, 2, 'w', 'u', 'not_synced')`, idOf(2))
  rig.helper().run(`UPDATE sessions SET session_status = 'ended'`)
  const [first, second] = await Promise.all([
    rig.call('local-sessions:sync-all'),
    rig.call('local-sessions:sync-all'),
  ])
  // Only the session with sync meta is pending. The second call finds the first still running and
  // starts nothing.
  expect([first, second]).toMatchObject([
    { started: true, state: { running: true, pending: 1 } },
    { started: false },
  ])
  await rig.expectUploaded(id, 1)
  expect(await rig.call('local-sessions:sync-state')).toMatchObject({ running: false, pending: 0 })
})

// Attempts 5 and 99 share their limits, because attempt 5 is already over the cap: 2000 × 32 =
// 64,000 ms, cut to 60,000.
it.each([
  [1, 3200, 4800],
  [5, 48_000, 72_000],
  [99, 48_000, 72_000],
])('waits before retry %i between %i and %i ms', (attempt, least, most) => {
  expect(syncBackoffDelay(attempt)).toSatisfy((delay: number) => delay >= least && delay <= most)
})

// An expiry is given in Unix seconds or as an ISO date. One that is 10 s away already counts as
// expiring, and text that is no date does not. The titles use the row's index, since the values
// change with the clock.
it.each([
  [String(Math.round(Date.now() / 1000) + 3600), false],
  [String(Math.round(Date.now() / 1000) + 10), true],
  [new Date(Date.now() + 3_600_000).toISOString(), false],
  [new Date(0).toISOString(), true],
  ['soon', false],
])('parses upload URL expiry %#', (expiresAt, expiring) =>
  expect(isUploadUrlExpiring(expiresAt)).toBe(expiring),
)
