/*
 * Tests a recording whose audio comes from the native helper instead of the page. The page starts
 * the session, the helper delivers chunks, and the program uploads them as numbered files. The
 * test compares the service's view with the local list, before and after the helper ends.
 */
import { rmSync } from 'node:fs'
import { expect, it, onTestFinished } from 'vitest'
import type { BridgeObjects } from '../host/bridge/contract.ts'
import { openApp } from './harness/app.ts'
import { heldSessions } from './harness/consultation.ts'
import { installScriptedHelper } from './harness/native-helper.ts'
import { appFolderWith } from './harness/test-page.ts'
import { until } from './harness/until.ts'

declare const recordingApi: Required<BridgeObjects['recordingApi']>
declare const scribeApi: BridgeObjects['scribeApi']
declare const errors: unknown[]

it('uploads a native recording while it runs, and finishes it after the helper crashed', async () => {
  const appFolder = appFolderWith({ 'index.html': '<!doctype html><script>errors = []</script>' })
  const helper = await installScriptedHelper(appFolder, 'darwin')
  // Registered before the program opens, so the helper and folder are cleaned up even if that
  // fails.
  onTestFinished(async () => {
    await helper.close()
    rmSync(appFolder, { recursive: true, force: true })
  })
  const { page, services } = await openApp({ env: helper.env, settings: { appFolder, platform: 'darwin' } })
  await until('the helper', () => helper.starts.length === 1)

  // Both the page and the service know the session by this id.
  const id = `sc-${'a'.repeat(28)}`
  const started = await page.evaluate((localSessionId) => {
    recordingApi.nativeSessions.onError((error) => errors.push(error))
    scribeApi.updateStatus('recording', localSessionId)
    const createPayload = { session_id: localSessionId, templates: [], communication_protocol: 'http' }
    return recordingApi.nativeSessions.start({
      localSessionId,
      workspaceId: 'w',
      userOid: 'u',
      createPayload,
    })
  }, id)
  expect(started).toMatchObject({ ok: true })

  const held = async () => (await heldSessions(services.url)).find((session) => session.id === id)
  helper.tell({ chunk: { withRow: true } })
  await until('the first chunk', async () => (await held())?.files['1.mp3'])
  // The first file is there while the session is still open, so the upload does not wait for the
  // end.
  expect((await held())?.end).toBeNull()

  helper.tell({ chunk: { withRow: false } })
  // The helper exits right after its second chunk, so the program has to finish the recording
  // without it.
  helper.tell({ exit: 1 })
  const listed = () => page.evaluate(async () => (await recordingApi.localSessions.list()).sessions[0])
  await until('the upload', async () => (await listed())?.syncState === 'synced')
  // Both chunks arrived in order, and the session was ended once, not again by a retry.
  expect(await held()).toMatchObject({
    received: [{ fileName: '1.mp3' }, { fileName: '2.mp3' }],
    end: { sent: 2, uploaded: 2, calls: 1 },
  })
  // The page learns of the crash although no audio was lost.
  expect(await page.evaluate(() => errors)).toMatchObject([{ localSessionId: id, code: 'HELPER_RESTARTED' }])
  expect(await page.evaluate(async (id) => (await recordingApi.localSessions.getAudio(id)).length, id)).toBe(
    10,
  )
  await page.evaluate(() => scribeApi.updateStatus('not-started', ''))
})
