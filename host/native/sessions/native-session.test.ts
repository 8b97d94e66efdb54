import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { sampleChunk } from '../../../dev/native-recorder.ts'
import { desk } from '../../../dev/shell/desk.ts'
import { idOf, setUpNativeRecordings, soon } from '../native-recordings.testing.ts'

// Longer than the 15 seconds that `soon` may wait, so a failed check reports its own assertion and
// not a general test time-out.
vi.setConfig({ testTimeout: 30_000 })
const id = idOf(1)
/**
 * Carries the same code as the bridge's own time-out error, which is what the host passes on to
 * the page.
 */
const timeOut = Object.assign(new Error('timed out'), { code: 'BRIDGE_TIMEOUT' })

// Each row spoils one part of an otherwise valid request. The host has to refuse it by itself, so
// the helper must not receive any request.
it.each([
  [{ localSessionId: '../x' }, 'Invalid localSessionId'],
  [{ userOid: '' }, 'workspaceId and userOid are required'],
  [{ createPayload: { session_id: idOf(2) } }, 'createPayload.session_id must equal localSessionId'],
])('refuses to start with %j', async (change, message) => {
  const { call, link } = await setUpNativeRecordings()
  const request = {
    localSessionId: id,
    workspaceId: 'w',
    userOid: 'u',
    createPayload: { session_id: id },
    ...change,
  }
  expect(await call('native-session:start', request)).toEqual({ ok: false, code: 'INVALID_PAYLOAD', message })
  expect(link.request).not.toHaveBeenCalled()
})

it('returns an error result when the helper is disconnected', async () => {
  const { call, link, start } = await setUpNativeRecordings()
  // Starting and pausing report the lost connection, while the state request treats an unreachable
  // helper as idle and still succeeds.
  link.isConnected.mockReturnValue(false)
  const failure = { ok: false, code: 'HELPER_DISCONNECTED' }
  expect([await start(id), await call('native-session:pause', id)]).toMatchObject([failure, failure])
  expect(await call('native-session:get-state', null)).toMatchObject({ state: 'idle', sync: null })
})

it('stops the helper after a start that timed out', async () => {
  const { link, start } = await setUpNativeRecordings()
  link.request.mockRejectedValueOnce(timeOut)
  expect(await start(id)).toMatchObject({ ok: false, code: 'BRIDGE_TIMEOUT' })
  expect(link.request).toHaveBeenLastCalledWith('session.stop', { localSessionId: id }, { timeoutMs: 30_000 })
})

it('a failed duplicate start does not affect the running recording or its upload', async () => {
  const rig = await setUpNativeRecordings()
  await rig.start(id)
  expect(await rig.start(id, {})).toMatchObject({ ok: false, code: 'ALREADY_RECORDING' })
  // The first duplicate is refused and this second one times out. Neither may disturb the original
  // session: a stop like the one after a failed first start would end it, and the pause below
  // would then not find it.
  rig.link.request.mockRejectedValueOnce(timeOut)
  await rig.start(id)
  await rig.call('native-session:pause', id)
  expect(await rig.call('native-session:get-state', null)).toMatchObject({
    localSessionId: id,
    state: 'paused',
  })
  rig.host().stopActiveNativeSession()
  await rig.expectUploaded(id, 1)
})

it('ends and uploads the session of a crashed helper, and notifies the page once', async () => {
  const rig = await setUpNativeRecordings()
  await rig.start(id)
  rig.scribeStatus.processingStatus = 'recording'
  rig.helper().writeChunk()
  // This chunk is written with `withRow` off, yet the upload must contain it. That is why two
  // chunks are expected and not one.
  rig.helper().writeChunk({ withRow: false })
  await rig.restartHelper()
  await rig.expectUploaded(id, 2)
  // The second restart finds the session already ended. The list of errors must still have exactly
  // one entry, so a repeated notice would fail the test.
  await rig.restartHelper()
  await rig.call('native-session:get-state', null)
  expect(rig.pushed.filter(([channel]) => channel === 'native-session:error')).toMatchObject([
    [expect.anything(), { localSessionId: id, code: 'HELPER_RESTARTED', fatal: true }],
  ])
})

it('does not end a session that started during the new helper’s status request', async () => {
  const rig = await setUpNativeRecordings()
  // Keeps the helper's status answer open until the test calls `answer`. A session can then start
  // between the question and the reply.
  let answer!: (status: object) => void
  rig.link.request.mockReturnValueOnce(new Promise((resolve) => (answer = resolve)))
  await rig.restartHelper()
  await rig.start(id)
  rig.scribeStatus.processingStatus = 'recording'
  // The idle answer belongs to a question asked before the session began. Taking it as current
  // would end a running recording.
  answer({ state: 'idle' })
  // The checks below look for things that must not have happened. Made straight after the answer
  // they would pass too early, so the test first waits for this event.
  await soon(() =>
    expect(rig.reporting.reportEvent).toHaveBeenCalledWith('session_sync_pending', { sessions: 1 }),
  )
  expect((await rig.call('local-sessions:list', 1)).sessions).toMatchObject([{ sessionStatus: 'ongoing' }])
  expect(rig.pushed.map(([channel]) => channel)).not.toContain('native-session:error')
})

it('still starts and forwards events when the store fails', async () => {
  const rig = await setUpNativeRecordings()
  // Closes the store while the host waits for the helper's reply to the start, so later work on
  // the store fails. Recording must go on without it, with the error reported and the end event
  // still passed to the page.
  rig.link.request.mockImplementationOnce(async () => rig.host().closeLocalStore())
  expect(await rig.start(id)).toMatchObject({ ok: true })
  expect(rig.host().handleNativeSessionEvent('session.ended', { localSessionId: id })).toBe(true)
  expect(rig.pushed).toEqual([['native-session:ended', { localSessionId: id }]])
  expect(rig.reporting.reportError).toHaveBeenCalled()
})

it('validates a noise suppression level before sending it to the helper', async () => {
  const { call, link } = await setUpNativeRecordings()
  await expect(call('desktop:noise-suppression:update', 'low' as never)).rejects.toThrow(
    'Invalid noise suppression level: low',
  )
  expect(link.request).not.toHaveBeenCalled()
  // The level is read back with a separate request, which shows that the helper really took it
  // over.
  await call('desktop:noise-suppression:update', 'high')
  expect(await call('desktop:noise-suppression:get')).toBe('high')
})

it('lists sessions in pages of 100, newest first', async () => {
  const { call, helper } = await setUpNativeRecordings()
  // Rows go straight into the database, and a higher number means a later session. Of the 102
  // sessions, page 1 holds 102 down to 3, which leaves 2 and 1 for page 2.
  for (let n = 1; n <= 102; n++)
    helper().run(`INSERT INTO sessions VALUES (?, 'ended', ?, 0, 'w', 'u', 'synced')`, idOf(n), n)
  // 2.5 is not a whole number, so the first page is returned.
  expect(await call('local-sessions:list', 2.5)).toMatchObject({
    page: 1,
    total: 102,
    sessions: { length: 100 },
  })
  expect((await call('local-sessions:list', 2)).sessions).toMatchObject([
    { localSessionId: idOf(2), syncState: 'synced' },
    { localSessionId: idOf(1) },
  ])
})

it("exports a session's chunks as one file", async () => {
  const { call, helper, start, storeFolder } = await setUpNativeRecordings()
  await start(id)
  expect(await call('local-sessions:export-audio', id)).toMatchObject({
    message: 'This session has no audio',
  })
  helper().writeChunk()
  helper().writeChunk()
  expect(await call('local-sessions:export-audio', id)).toEqual({ ok: false, cancelled: true })
  const path = join(storeFolder, 'export.mp3')
  desk.chosenFiles.push([path])
  expect(await call('local-sessions:export-audio', id)).toEqual({ ok: true, path })
  // The exported bytes must be the first chunk followed directly by the second, with nothing
  // between them.
  expect([...readFileSync(path)]).toEqual([...sampleChunk(1), ...sampleChunk(2)])
  await expect(call('local-sessions:get-audio', '..')).rejects.toThrow('Invalid localSessionId')
})
