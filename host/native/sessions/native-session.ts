/*
 * Runs native recordings for a page: IPC calls become requests to the helper, and helper events
 * come back as pushes to the page and as triggers for the upload. The id in activeNativeSessionId
 * links both directions: a successful start sets it, and a stop, an end event, a fatal error or a
 * status response can change it. Because requests are asynchronous, several methods compare that
 * id before and after an await, so that an old answer doesn't overwrite newer state. The IPC
 * registration also opens the sync status subscription, which reconciliation needs to find still
 * open.
 */
import type { WebContents } from 'electron'
import { push, type HostChannels } from '../../bridge/channels.ts'
import type {
  HostFailure,
  NativeSessionEvent,
  NativeSessionRequest,
  NativeSessionState,
  PushChannel,
  PushChannels,
  ScribeStatus,
} from '../../bridge/contract.ts'
import type { HelperLink, Reporting, WriteLog } from '../../contracts.ts'
import { asRecord } from '../../preferences/lenient.ts'
import { isRecordingRunning } from '../../status/scribe-state.ts'
import type { LocalStore } from '../store/local-store.ts'
import type { RecordingOwners } from '../sync/recording-owners.ts'
import type { SessionSync } from '../sync/session-sync.ts'
import {
  askHelper,
  askHelperSessionStatus,
  isLocalSessionId,
  numberOrZero,
  registerNoiseSuppression,
  textOrNull,
  toHostFailure,
} from './helper-requests.ts'

export interface NativeSessionOptions {
  store: LocalStore
  sync: SessionSync
  owners: RecordingOwners
  reporting: Reporting
  writeOverlayLog: WriteLog
  getBridge: () => HelperLink
  getPage: () => WebContents | null
  getScribeStatus: () => ScribeStatus
}

/**
 * Limits both the stop request and the wait for "session.ended". Both clocks start together, so a
 * stop takes about 10 seconds at worst, not 20.
 */
const stopLimitMs = 10_000

/** The reported fields of "session.ended", with their names in the event. */
const endedFields = {
  local_session_id: 'localSessionId',
  chunk_count: 'chunkCount',
  duration_ms: 'durationMs',
  reason: 'reason',
  system_audio_samples: 'systemAudioSamples',
  system_audio_peak: 'systemAudioPeak',
  stored_audio_ms: 'storedAudioMs',
  mic_audio_ms: 'micAudioMs',
  system_driven_ms: 'systemDrivenMs',
  mic_restarts: 'micRestarts',
  system_restarts: 'systemRestarts',
}

/**
 * Returns the reason for refusing the request, or null if it is acceptable. The session id has to
 * match in both places, since the local rows and the payload for the back end must describe the
 * same session.
 */
function validateStart(request: unknown): string | null {
  const { localSessionId, workspaceId, userOid, createPayload } = asRecord(request)
  if (!isLocalSessionId(localSessionId)) return 'Invalid localSessionId'
  if (!textOrNull(workspaceId) || !textOrNull(userOid)) return 'workspaceId and userOid are required'
  return asRecord(createPayload)['session_id'] === localSessionId
    ? null
    : 'createPayload.session_id must equal localSessionId'
}

/** Lets a page record through the native helper, and drives the upload from the helper's events. */
export function createNativeSession(options: NativeSessionOptions) {
  const { store, sync, owners, reporting, writeOverlayLog, getBridge, getPage, getScribeStatus } = options
  /** The session that the host believes the helper is recording. */
  let activeNativeSessionId: string | null = null
  // A set of objects rather than a map by id, because two stop calls for the same session may wait
  // at once and each needs its own timer.
  const stopWaiters = new Set<{ id: string; end: () => void }>()
  // Also serves as the sign that the IPC is registered and not yet disposed;
  // reconcileNativeSessions checks it after its await.
  let unsubscribeStatus: (() => void) | undefined

  const ask = (name: string, payload: unknown, timeoutMs: number) =>
    askHelper(getBridge(), name, payload, timeoutMs)
  const report = (error: unknown, extra: Record<string, unknown>) =>
    reporting.reportError(error, { domain: 'recording', component: 'native_session', extra })

  /** A store error must not undo the helper's action or keep its events from reaching the page. */
  function reportingFailure(localSessionId: string, work: () => void): void {
    try {
      work()
    } catch (error) {
      report(error, { localSessionId })
    }
  }

  const kick = (id: string) => reportingFailure(id, () => sync.kickSessionSync(id))

  // May run twice for one session, from the event and again from stopNativeSession, so each step
  // tolerates a repeat. The active id is cleared only if it still names this session, since
  // another one may have started meanwhile. The last kick uploads what the final chunk left to
  // send.
  function onSessionOver(id: string): void {
    for (const waiter of stopWaiters) if (waiter.id === id) waiter.end()
    if (activeNativeSessionId === id) activeNativeSessionId = null
    kick(id)
  }

  async function startNativeSession(request: NativeSessionRequest) {
    const fault = validateStart(request)
    if (fault) return { ok: false, code: 'INVALID_PAYLOAD', message: fault } satisfies HostFailure
    const { localSessionId, workspaceId, userOid } = request
    // Read before the request, which can take 25 seconds, so that the owner is remembered with the
    // subject that was current when the start was asked for.
    const subject = owners.currentSubject()
    // A repeat is a start for a session that is already active or already has a row. If it fails,
    // the existing recording and its upload must be left alone, so abandonStart is skipped.
    let isRepeat = activeNativeSessionId === localSessionId
    try {
      // Inside the try, because the store throws when it isn't open; the page then gets a failure
      // result instead of a rejected call.
      isRepeat ||= !!store.getSession(localSessionId)
      // Keep the payload of a running upload: it may refer to a re-created back-end session
      if (!isRepeat || !store.getSyncMeta(localSessionId))
        store.createSyncMeta({
          localSessionId,
          createPayload: JSON.stringify(request.createPayload),
          clientId: textOrNull(request.clientId) ?? 'doc-web',
        })
      const startTime = Date.now()
      const deviceLabel = typeof request.deviceLabel === 'string' ? request.deviceLabel : null
      // The sync meta is written before this request, so it exists by the time the first
      // "chunk_ready" event kicks the upload.
      const result = await ask(
        'session.start',
        { localSessionId, workspaceId, userOid, deviceLabel, startTime },
        25_000,
      )

      // Set only after the helper has confirmed. The two steps below report their own errors, so
      // they can't turn a running recording into a failed start.
      activeNativeSessionId = localSessionId
      reportingFailure(localSessionId, () => owners.remember(userOid, subject))
      reportingFailure(localSessionId, () => sync.restartSessionSync(localSessionId))
      const started = {
        systemAudio: !!result['systemAudio'],
        voiceProcessing: !!result['voiceProcessing'],
        startTime: typeof result['startTime'] === 'number' ? result['startTime'] : startTime,
      }
      reporting.reportEvent('native_session_started', {
        local_session_id: localSessionId,
        ...started,
        system_audio_permission: result['systemAudioPermission'] ?? 'unknown',
      })
      return { ok: true as const, ...started }
    } catch (error) {
      const failure = toHostFailure(error)
      const { code, message } = failure
      writeOverlayLog('native session start failed', { localSessionId, code, message })
      report(new Error(`Native session start failed: ${message}`), { localSessionId, code })
      // The second test matters when a status response or a parallel start has made this session
      // active during the request: it is then really recording and must not be cancelled.
      if (!isRepeat && activeNativeSessionId !== localSessionId) abandonStart(localSessionId, code)
      return failure
    }
  }

  // Undoes a failed first start. The upload is cancelled in every case, but the helper is asked to
  // stop only after a timeout, the one code that leaves open whether it received the request.
  // Nobody awaits the stop, so the page gets its failure at once, and both outcomes are handled to
  // avoid an unhandled rejection.
  function abandonStart(localSessionId: string, code: string): void {
    reportingFailure(localSessionId, () => sync.cancelSessionSync(localSessionId))
    if (code !== 'BRIDGE_TIMEOUT') return
    // The helper may still start recording, and nothing would stop it
    ask('session.stop', { localSessionId }, 30_000).then(
      () => writeOverlayLog('stopped helper session after start timeout', { localSessionId }),
      (error: unknown) =>
        writeOverlayLog('could not stop helper session after start timeout', {
          localSessionId,
          message: toHostFailure(error).message,
        }),
    )
  }

  /** Runs a page's call for one session. Errors are returned as a result, never thrown. */
  async function withSession<T>(id: unknown, work: (id: string) => Promise<T>) {
    try {
      // The id comes from a page over IPC, so its type is checked at run time.
      if (typeof id !== 'string') throw new Error('localSessionId required')
      return { ok: true as const, ...(await work(id)) }
    } catch (error) {
      return toHostFailure(error)
    }
  }

  // The waiter is added before the request is sent, because the event can arrive before the
  // response. If the helper answers after 2 seconds and the event comes after 3, the stop returns
  // after 3; without an event it returns after 10. If the request fails, the timer still removes
  // the waiter.
  async function stopNativeSession(id: string) {
    // The last chunk is in the store only once the helper emits "session.ended"
    const ended = new Promise<void>((resolve) => {
      const end = () => {
        clearTimeout(timer)
        stopWaiters.delete(waiter)
        resolve()
      }
      const timer = setTimeout(end, stopLimitMs)
      const waiter = { id, end }
      stopWaiters.add(waiter)
    })
    const { chunkCount, durationMs } = await ask('session.stop', { localSessionId: id }, stopLimitMs)
    await ended
    // Needed when the timer, not the event, ended the wait: the active id would otherwise stay
    // set.
    onSessionOver(id)
    return { chunkCount: numberOrZero(chunkCount), durationMs: numberOrZero(durationMs) }
  }

  async function getNativeSessionState(id: unknown): Promise<NativeSessionState> {
    // Example: "a" is active, and a stop clears it while the request runs. The ids then differ, so
    // a late answer that still names "a" is not stored. A busy helper that gives no id leaves the
    // known one in place.
    const activeBefore = activeNativeSessionId
    const status = await askHelperSessionStatus(getBridge())
    // A start or stop that finished meanwhile is newer than this response
    if (activeNativeSessionId === activeBefore)
      activeNativeSessionId = status.state === 'idle' ? null : (status.localSessionId ?? activeBefore)
    // The page may ask about a session other than the recorded one; the sync status then belongs
    // to the session it asked for.
    const shown = textOrNull(id) ?? status.localSessionId
    return { ...status, sync: shown ? sync.getSyncStatus(shown) : null }
  }

  function sendToPage<C extends PushChannel>(channel: C, ...args: Parameters<PushChannels[C]>): void {
    push(getPage(), channel, ...args)
  }

  // Returns whether the name was one of the session events, so the caller can tell when an event
  // is still unhandled.
  function handleNativeSessionEvent(name: string, payload: unknown): boolean {
    const event = asRecord(payload) as NativeSessionEvent
    const id = textOrNull(event.localSessionId)
    switch (name) {
      case 'audio.level':
        sendToPage('native-session:audio-level', event)
        return true
      case 'chunk_ready':
        sendToPage('native-session:chunk', event)
        // Each chunk kicks the upload, so sending goes on during the recording. A failing kick is
        // reported and doesn't escape to the caller.
        if (id) kick(id)
        return true
      case 'session.ended':
        reporting.reportEvent(
          'native_session_ended',
          Object.fromEntries(Object.entries(endedFields).map(([to, from]) => [to, event[from]])),
        )
        // This resolves the waiting stops, but their code continues only after this handler has
        // finished, so the page is pushed "ended" before a stop call returns.
        if (id) onSessionOver(id)
        sendToPage('native-session:ended', event)
        return true
      case 'session.error':
        writeOverlayLog('native session error', event)
        report(new Error(`native session error: ${String(event['code'])}: ${String(event['message'])}`), {
          localSessionId: id,
          fatal: event['fatal'],
        })
        // Only an explicit true ends the session. After any other error the recording counts as
        // still running, and the page is merely told.
        if (id && event['fatal'] === true) onSessionOver(id)
        sendToPage('native-session:error', event)
        return true
      default:
        return false
    }
  }

  function adoptOrphanChunks(): void {
    const count = store.adoptOrphanChunkFiles()
    if (count > 0) reporting.reportEvent('native_session_orphan_chunks_adopted', { count })
  }

  /** Runs when a helper connects: ends and uploads the sessions that the previous helper left open. */
  async function reconcileNativeSessions(): Promise<void> {
    // Taken before the request, so that a session started while it runs isn't mistaken for an
    // orphan: only sessions that began earlier are finalised.
    const connectedAt = Date.now()
    const activeBefore = activeNativeSessionId
    try {
      // Comes before the finalising, which takes the end time from the last chunk row; adopted
      // files have to be in the table by then.
      adoptOrphanChunks()
      const status = await askHelperSessionStatus(getBridge())
      // A quit during the status request has closed the store
      if (!unsubscribeStatus) return
      // With null, no session is exempt and every open one that began before the connection is
      // ended.
      const recorded = status.state === 'idle' ? null : status.localSessionId
      const sessions = store.finalizeOrphanSessions(recorded, connectedAt)
      if (sessions.length > 0) reporting.reportEvent('native_session_orphans_finalised', { sessions })
      sync.queueUnsyncedSessions()

      // A crash is announced only if the host's status says a recording is running, the helper
      // records nothing, and the session active before the request is still the active one. If the
      // host had "a" and the new helper is idle, "a" is ended and the page gets HELPER_RESTARTED.
      if (
        !isRecordingRunning(getScribeStatus()) ||
        recorded ||
        !activeBefore ||
        activeNativeSessionId !== activeBefore
      )
        return
      reporting.reportEvent('native_helper_crashed_mid_session', { local_session_id: activeBefore })
      onSessionOver(activeBefore)
      sendToPage('native-session:error', {
        localSessionId: activeBefore,
        code: 'HELPER_RESTARTED',
        message: 'The native helper restarted; the session was ended',
        fatal: true,
      })
    } catch (error) {
      reporting.reportError(error, { domain: 'sync', component: 'reconcile' })
    }
  }

  return {
    handleNativeSessionEvent,
    adoptOrphanChunks,
    reconcileNativeSessions,

    registerNativeSessionIpc(channels: HostChannels): void {
      // Pause and resume have no result of their own, so the page receives just ok, or the
      // failure.
      const forward = (name: string) => (_page: unknown, id: unknown) =>
        withSession(id, (localSessionId) => ask(name, { localSessionId }, 5000).then(() => ({})))
      // Ignores an id that isn't text, without an error to the page.
      const ofText = (act: (id: string) => void) => (_page: unknown, id: unknown) => {
        if (typeof id === 'string') act(id)
      }
      channels.handle('native-session:start', (_page, request) => startNativeSession(request))
      channels.handle('native-session:pause', forward('session.pause'))
      channels.handle('native-session:resume', forward('session.resume'))
      channels.handle('native-session:stop', (_page, id) => withSession(id, stopNativeSession))
      channels.handle('native-session:get-state', (_page, id) => getNativeSessionState(id))
      channels.handle(
        'native-session:retry',
        ofText((id) => sync.restartSessionSync(id)),
      )
      channels.handle(
        'native-session:cancel-sync',
        ofText((id) => sync.cancelSessionSync(id)),
      )
      registerNoiseSuppression(channels, getBridge, writeOverlayLog)
      unsubscribeStatus = sync.subscribeSyncStatus((snapshot) =>
        sendToPage('native-session:sync-status', snapshot),
      )
    },

    /** Used at quit if the page doesn't stop the recording in time, so that the helper still writes its last chunk. */
    async stopActiveNativeSession(timeoutMs = 3000): Promise<void> {
      // A failed or late stop is ignored so that it can't hold up the quit beyond timeoutMs, and
      // the id is cleared either way.
      const localSessionId = activeNativeSessionId
      if (!localSessionId || !getBridge().isConnected()) return
      await ask('session.stop', { localSessionId }, timeoutMs).catch(() => {})
      activeNativeSessionId = null
    },

    // Clearing the subscription makes a reconciliation in progress return before it touches the
    // store. Ending the waiters releases pending stops without the rest of their 10 seconds.
    disposeNativeSessionIpc(): void {
      unsubscribeStatus?.()
      unsubscribeStatus = undefined
      for (const waiter of stopWaiters) waiter.end()
    },
  }
}
