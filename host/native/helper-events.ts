import type {
  MainWindow,
  Notifications,
  Reporting,
  ResultNavigation,
  ScribeState,
  SendScribeCommand,
  WriteLog,
} from '../contracts.ts'
import { asRecord, lenientBoolean } from '../preferences/lenient.ts'
import type { Responder } from './native-bridge.ts'

export interface HelperEventsOptions {
  scribe: ScribeState
  reporting: Reporting
  writeOverlayLog: WriteLog
  sendScribeCommand: SendScribeCommand
  mainWindow: Pick<MainWindow, 'get' | 'focusMainWindow'>
  results: Pick<ResultNavigation, 'openWindowFor'>
  notifications: Pick<Notifications, 'showNotification'>
  /** The number of start commands that the page has not acknowledged yet. */
  countPendingStartCommands: () => number
  /** Handles events of sessions that the helper records itself. Returns false for any other event. */
  handleNativeSessionEvent?: (name: string, payload: unknown) => boolean
}

const duplicateMs = 500
/** A meeting may release the microphone for a moment, such as between its waiting room and the call. */
const releasedMs = 3000
/** Shorter than a consultation. */
const shortUseMs = 60_000
const commandOf = {
  'recording.start': 'start',
  'recording.pause': 'pause',
  'recording.resume': 'resume',
  'recording.stop': 'stop',
} as const

const isCommandEvent = (name: string): name is keyof typeof commandOf => Object.hasOwn(commandOf, name)

/** Handles the events and requests from the helper's overlay. */
export function createHelperEvents(options: HelperEventsOptions) {
  const { scribe, reporting, writeOverlayLog, sendScribeCommand, mainWindow, results } = options
  const lastArrivals = new Map<string, number>()

  function isDuplicateHelperEvent(name: string, payload: unknown): boolean {
    if (!isCommandEvent(name) && name !== 'scribe.result.view') return false
    const now = performance.now()
    for (const [key, at] of lastArrivals) if (now - at >= duplicateMs) lastArrivals.delete(key)
    const key = `${name}:${payload === undefined ? '' : JSON.stringify(payload)}`
    const isDuplicate = lastArrivals.has(key)
    lastArrivals.set(key, now)
    return isDuplicate
  }

  function onHelperEvent(name: string, payload: unknown): void {
    if (options.handleNativeSessionEvent?.(name, payload)) return
    writeOverlayLog('native->main event received', { name, payload })
    if (isDuplicateHelperEvent(name, payload)) {
      writeOverlayLog('ignored duplicate native event', { name, payload })
      return
    }
    console.log('[NativeBridge] event', name, payload)
    if (isCommandEvent(name)) passCommandOn(name)
    else if (name === 'overlay.open.app') mainWindow.focusMainWindow()
    else if (name === 'scribe.result.view') viewResult(asRecord(payload)['transactionId'])
    else if (name === 'microphone.usage.changed') onMicrophoneUsage(name, asRecord(payload)['isInUse'])
    else writeOverlayLog('unhandled native event', { name, payload })
  }

  function passCommandOn(name: keyof typeof commandOf): void {
    const isApplicable = (name === 'recording.start') !== scribe.recordingRunning && !scribe.hasJustStarted
    if (isApplicable) sendScribeCommand(commandOf[name], name)
    else
      writeOverlayLog(
        `ignored native ${name} — ${scribe.recordingRunning ? 'already recording' : 'not recording'}`,
      )
  }

  function viewResult(transactionId: unknown): void {
    reporting.recordBreadcrumb('scribe', 'output_viewed', { session_id: transactionId, source: 'overlay' })
    mainWindow.focusMainWindow()
    if (transactionId && !mainWindow.get()) {
      writeOverlayLog('scribe.result.view: window not open — recreating and queuing view-transaction', {
        transactionId,
      })
      results.openWindowFor({ transactionId })
    } else writeOverlayLog('scribe.result.view: window already open — focusing only', { transactionId })
  }

  /** Whether another program uses the microphone, as for a call, and the first session recorded since then. */
  let isInCall = false
  let inCallSince = -Infinity
  let callSessionId = ''
  let waitsForCall: (() => void) | null = null

  /** The doctor may join the call only after starting the recording. */
  function whenInCall(show: () => void): void {
    if (isInCall) show()
    else waitsForCall = show
  }

  function keepCallSession(): void {
    if (isInCall && scribe.recordingRunning) callSessionId ||= scribe.hostScribeStatus.sessionId
  }
  scribe.changed.add(keepCallSession)
  scribe.changed.add(() => {
    if (!scribe.recordingRunning) waitsForCall = null
  })

  let wasPaused = false
  let resumedAt = -Infinity
  scribe.changed.add(() => {
    if (wasPaused && !scribe.paused) resumedAt = performance.now()
    wasPaused = scribe.paused
  })

  /** Runs while a recording's call has released the microphone, perhaps only for a moment. */
  let releaseTimer: NodeJS.Timeout | undefined

  function onMicrophoneUsage(sourceEvent: string, rawIsInUse: unknown): void {
    const isInUse = lenientBoolean(rawIsInUse, null)
    if (isInUse !== null) clearTimeout(releaseTimer)
    if (isInUse === false && scribe.recordingRunning)
      releaseTimer = setTimeout(applyMicrophoneUsage, releasedMs, sourceEvent, rawIsInUse)
    else applyMicrophoneUsage(sourceEvent, rawIsInUse)
  }

  /**
   * When another program releases the microphone, its call has ended, and so has the consultation. Neither a call that began
   * with an earlier session ends the recording, nor one for which it was paused, and resumed just before or after the
   * release.
   */
  function applyMicrophoneUsage(sourceEvent: string, rawIsInUse: unknown): void {
    const isInUse = lenientBoolean(rawIsInUse, null)
    const { processingStatus, sessionId } = scribe.hostScribeStatus
    const isLastPatientsCall = callSessionId !== '' && callSessionId !== sessionId
    const isPrivateCall = performance.now() - resumedAt < 2 * releasedMs
    const wasShort = isInCall && performance.now() - inCallSince < shortUseMs
    if (isInUse && !isInCall) inCallSince = performance.now()
    isInCall = isInUse ?? isInCall
    if (!isInCall) callSessionId = ''
    else {
      waitsForCall?.()
      waitsForCall = null
    }
    keepCallSession()
    const isRecording = ['recording', 'recording_paused'].includes(processingStatus.toLowerCase())
    const hasEnded = isInUse === false && isRecording && !isLastPatientsCall && !isPrivateCall
    if (hasEnded) sendScribeCommand('stop', sourceEvent)
    else
      writeOverlayLog('microphone usage event ignored', {
        sourceEvent,
        rawIsInUse,
        isInUse,
        processingStatus,
      })
    const isWorthSaying = wasShort || !hasEnded
    if (isInUse === false && scribe.recordingRunning && !isPrivateCall && isWorthSaying)
      notifyOfCallEnd(hasEnded)
  }

  /** Only the doctor knows whether the consultation is over. */
  function notifyOfCallEnd(hasEnded: boolean): void {
    const state = hasEnded ? 'has ended' : `is still ${scribe.paused ? 'paused' : 'running'}`
    const whatNext = hasEnded
      ? 'If the consultation goes on, start a new session.'
      : 'If the consultation is over, end the session.'
    const title = `The recording ${state}`
    const body = `Another program has stopped using the microphone, as after a call. ${whatNext}`
    options.notifications.showNotification({ title, body }, { force: true })
  }

  function onHelperRequest(name: string, _payload: unknown, responder: Responder): void {
    if (name !== 'scribe.getStatus') {
      const code = 'UNKNOWN_REQUEST'
      writeOverlayLog('native->main request received', { name, unknown: true })
      responder.error({ code, message: `Unknown request: ${name}` })
      writeOverlayLog('main->native response sent', { name, ok: false, code })
      return
    }
    const status = scribe.hostScribeStatus
    const pendingStartCommandCount = options.countPendingStartCommands()
    writeOverlayLog('native->main request received', { name, status })
    responder.ok({
      ...status,
      hasPendingStartCommand: pendingStartCommandCount > 0,
      pendingStartCommandCount,
    })
    writeOverlayLog('main->native response sent', { name, ok: true, status })
  }

  return { onHelperEvent, onHelperRequest, whenInCall }
}
