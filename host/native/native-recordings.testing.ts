import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { WebContents } from 'electron'
import { expect, onTestFinished, vi } from 'vitest'
import { recordingSessions } from '@services/recording/index.ts'
import { SessionStore } from '@services/recording/session-store.ts'
import { sampleDoctor } from '@services/sample/people.ts'
import { startServices } from '@services/server.ts'
import { createToken } from '@services/sign-in/tokens.ts'
import { createNativeRecorder, sampleChunk } from '../../dev/native-recorder.ts'
import type { InvokeChannels, SessionSyncStatus } from '../bridge/contract.ts'
import type { HelperLink } from '../contracts.ts'
import { memoryStore, silentReporting, testChannels, testEnvironment } from '../testing.ts'
import { createNativeRecordings } from './native-recordings.ts'

/**
 * Pads with zeros to the 28 digits that a local session id needs, so 1 becomes 27 zeros followed
 * by a 1. Decimal digits are also valid in the hexadecimal pattern.
 */
export const idOf = (number: number) => `sc-${String(number).padStart(28, '0')}`
/**
 * Retries the check every 5 ms until it stops throwing, and fails after 15 seconds.
 */
export const soon = (check: () => unknown) => vi.waitFor(check, { timeout: 15_000, interval: 5 })

/** The host's native recordings, with the real store, the stand-in helper's recorder and the stand-in voice service. */
export async function setUpNativeRecordings() {
  const userData = mkdtempSync(join(tmpdir(), 'nalvoscribe-native-'))
  const storeFolder = join(userData, 'localstore')
  // Holds what the service has received, so tests can compare the uploaded files with the recorded
  // ones.
  const held = new SessionStore()
  // Port 0 lets the system pick a free port, so test files can run side by side. The chosen one is
  // part of `services.url`.
  const services = await startServices({ services: recordingSessions(held), port: 0 })
  // Tests can change this object while the host runs. The token is read at each request, and
  // setting `refreshes` to false makes the next refresh fail.
  const account = { token: createToken(sampleDoctor.uuid), refreshes: true }
  const ownerSettings = memoryStore()
  // The host gets this same object each time, so a test changes the status by assigning to its
  // fields.
  const scribeStatus = { processingStatus: 'not-started', sessionId: '' }
  const reporting = { ...silentReporting, reportError: vi.fn(), reportEvent: vi.fn() }
  const pushed: [channel: string, payload: unknown][] = []
  const page = {
    isDestroyed: () => false,
    send: (channel: string, payload: unknown) => pushed.push([channel, payload]),
  }
  const { channels, say } = testChannels(page)
  // The request mock finds `helper` only when it is called, which is why it can be declared before
  // the variable and still reach a restarted helper.
  const link = {
    isConnected: vi.fn(() => true),
    sendEvent() {},
    request: vi.fn<HelperLink['request']>(async (name, payload) => helper.requests[name]!(payload as never)),
  }

  // Each host uses the same folder, owner settings and service, so a restarted one finds the
  // sessions of its predecessor. The platform is fixed to macOS because start() does nothing on
  // others.
  function startHost() {
    const recordings = createNativeRecordings({
      environment: testEnvironment(
        { apiHost: services.url },
        { platform: 'darwin', folders: { app: '', resources: '', userData } },
      ),
      reporting,
      ownerSettings,
      getScribeStatus: () => scribeStatus,
      writeOverlayLog() {},
      tokens: { getAuthToken: () => account.token },
      async connectAuthRefresh() {
        if (account.refreshes) account.token = createToken(sampleDoctor.uuid)
        return { ok: account.refreshes, isNetworkError: false }
      },
      getBridge: () => link,
      getPage: () => page as unknown as WebContents,
      // A constant 10 ms keeps retries fast, however many attempts have failed.
      backoffDelay: () => 10,
    })
    recordings.start(channels)
    return recordings
  }
  const startHelper = () =>
    createNativeRecorder(storeFolder, (name, payload) => host.handleNativeSessionEvent(name, payload))
  // Uploading stops before the store closes, so that it does not go on working with a closed
  // store.
  function stopHost(): void {
    host.stop()
    host.closeLocalStore()
  }

  let host = startHost()
  let helper = startHelper()
  onTestFinished(async () => {
    stopHost()
    helper.close()
    await services.close()
    rmSync(userData, { recursive: true, force: true })
  })

  const call = async <C extends keyof InvokeChannels>(channel: C, ...args: Parameters<InvokeChannels[C]>) =>
    (await say(channel, ...args)) as ReturnType<InvokeChannels[C]>
  // Later pushes replace earlier ones, so the last match is the current status. It is undefined
  // before the first push, which makes `reaches` try again.
  const statusOf = (id: string) =>
    pushed
      .filter(([channel]) => channel === 'native-session:sync-status')
      .map(([, status]) => status as SessionSyncStatus)
      .findLast((status) => status.localSessionId === id)
  const reaches = (id: string, status: object) => soon(() => expect(statusOf(id)).toMatchObject(status))

  return {
    account,
    call,
    held,
    link,
    pushed,
    reaches,
    reporting,
    say,
    scribeStatus,
    services,
    storeFolder,
    host: () => host,
    helper: () => helper,
    control: (action: string) => fetch(`${services.url}/recording-sessions/${action}`, { method: 'POST' }),
    start: (id: string, createPayload: object = { templates: [], communication_protocol: 'http' }) =>
      call('native-session:start', {
        localSessionId: id,
        workspaceId: sampleDoctor.workspaceId,
        userOid: sampleDoctor.oid,
        createPayload: { ...createPayload, session_id: id },
      }),
    // Replaces only the host. The helper keeps its state, including a recording in progress.
    restartHost(): void {
      stopHost()
      host = startHost()
    },
    /** Simulates a fresh helper, with no active session, connecting to the host. */
    async restartHelper(): Promise<void> {
      helper.close()
      helper = startHelper()
      // Let a millisecond pass, so that existing sessions are older than the new connection
      const now = Date.now()
      // If the clock read 1000 when the helper restarted, this waits for at least 1001. A session
      // started in that same millisecond would otherwise look as new as the connection.
      await soon(() => expect(Date.now()).toBeGreaterThan(now))
      host.reconcileNativeSessions()
    },
    /** Asserts that the service has one ended session with exactly this many chunks. */
    async expectUploaded(id: string, chunks: number): Promise<void> {
      // The synced state is awaited first, because the service's copy is complete only then. For
      // two chunks, the session must hold 1.mp3 and 2.mp3 and have ended with 2 sent and 2
      // uploaded.
      await reaches(id, { state: 'synced', chunksUploaded: chunks, lastError: null })
      const files = Array.from(
        { length: chunks },
        (_, index) => [`${index + 1}.mp3`, sampleChunk(index + 1)] as const,
      )
      expect(held.list()).toMatchObject([{ files: new Map(files), end: { sent: chunks, uploaded: chunks } }])
    },
  }
}

export type NativeRecordingsRig = Awaited<ReturnType<typeof setUpNativeRecordings>>
