import type { SessionPhase } from '@/core/enums'
import { countWaiting } from '@common/count-waiting.ts'
import { Listeners } from '@common/listeners.ts'
import { retry } from '@common/retry.ts'
import { sleep } from '@common/sleep.ts'
import { withAuthRetry } from '@/core/request'
import { changeSession, sessionOf, type SessionError } from '@/core/store'
import { telemetry } from '@/core/telemetry'
import { completeAppointmentOf } from '../appointment/appointment-scribe-sessions'
import { setSessionError } from '../session/session-error'
import { scribeService } from '../scribe-service'
import { readSessionDetails } from '../session/session-loader'

const WAIT_LIMIT_MS = 60_000
const ASK_EVERY_MS = 2000
const LONGEST_PAUSE_MS = 10_000
const ASK_AGAIN_EVERY_MS = 30_000
/** For a working day: an outage may last for hours. */
const ASK_AGAIN_TIMES = 1440

export const PROCESSING_FAILED: SessionError = {
  code: 'processing_failed',
  message: 'Failed to process data. Please try again.',
}

/** Emits when a session has been processed and loaded, so that its notes can be generated. */
export const notesDue = new Listeners<[sessionId: string]>()

/** The active polls, newest last. */
let waits: { sessionId: string; abort: AbortController }[] = []

/**
 * Waits until a session is processed, and loads it into the store in the given phase; "output" also triggers
 * note generation. "success" always means that the session is loaded.
 */
export async function pollUntilProcessed(
  sessionId: string,
  phase?: SessionPhase,
  { transcriptFirst = false }: { transcriptFirst?: boolean } = {},
): Promise<'success' | 'failed'> {
  const wait = { sessionId, abort: new AbortController() }
  const { signal } = wait.abort
  const startedAt = Date.now()
  waits.push(wait)
  try {
    const status = await waitForStatus(sessionId, signal, transcriptFirst ? 'transcript' : undefined)
    if (signal.aborted) return 'failed'
    if (!status) {
      const properties = {
        session_id: sessionId,
        poll_duration_ms: Date.now() - startedAt,
        network_online: navigator.onLine,
      }
      telemetry.log({ name: 'processing_timeout', properties })
    }
    const isOver = status === 'failed' || status === 'expired'
    const isLoaded =
      !status || isOver
        ? await isProcessedAnyway(sessionId, phase)
        : await loadWithRetry(sessionId, phase, signal)
    if (signal.aborted) return 'failed'
    if (!isLoaded) {
      if (phase === 'output' && !isOver) void resumeOnceAnswered(sessionId)
      return 'failed'
    }
    if (phase === 'output') notesDue.emit(sessionId)
    return 'success'
  } finally {
    waits = waits.filter((other) => other !== wait)
  }
}

/** Aborts a session's polls; each translation has its own. Defaults to the most recent poll. */
export function abortSessionPoll(sessionId?: string): void {
  const due = sessionId === undefined ? waits.slice(-1) : waits.filter((wait) => wait.sessionId === sessionId)
  for (const { abort } of due) abort.abort()
}

/** Waits for the session's notes, and completes its appointment. False on failure, with the error in the store. */
export async function pollForNotes(sessionId: string): Promise<boolean> {
  const outcome = await pollUntilProcessed(sessionId, 'output', { transcriptFirst: true })
  if (outcome === 'failed') setSessionError(sessionId, PROCESSING_FAILED)
  else completeAppointmentOf(sessionId)
  return outcome === 'success'
}

/** Waits for the notes of an uploaded file or a pasted transcript; the outcome is in the store. */
export function startBackgroundPoll(sessionId: string): void {
  pollForNotes(sessionId).catch((error: unknown) => {
    console.error('background session poll failed:', error)
    setSessionError(sessionId, PROCESSING_FAILED)
  })
}

/** Asks until the service answers: an "online" event tells only that the local network is back. */
async function resumeOnceAnswered(sessionId: string): Promise<void> {
  for (let count = 0; count < ASK_AGAIN_TIMES; count++) {
    await sleep(ASK_AGAIN_EVERY_MS)
    if (sessionOf(sessionId)?.error?.code !== PROCESSING_FAILED.code) return
    if (!(await readStatus(sessionId, 'transcript').catch(() => null))) continue
    // The doctor may have opened the session meanwhile, and be writing in its note
    changeSession(sessionId, ({ phase }) => ({
      phase: phase === 'output' ? phase : 'processing',
      error: null,
    }))
    return startBackgroundPoll(sessionId)
  }
}

/** Null while the session is being processed. */
async function readStatus(sessionId: string, templateId?: string): Promise<string | null> {
  const response = await withAuthRetry(
    () => scribeService.getSessionStatus(sessionId, templateId, 'v2'),
    'get session status',
  )
  const isReady = response.success && (response.status_code === 200 || response.status_code === 206)
  return isReady ? response.data.status : null
}

/** Null on timeout or abort. */
async function waitForStatus(
  sessionId: string,
  signal: AbortSignal,
  templateId?: string,
): Promise<string | null> {
  const waitedMs = countWaiting(LONGEST_PAUSE_MS)
  let backOffMs = ASK_EVERY_MS
  while (waitedMs() < WAIT_LIMIT_MS && !signal.aborted) {
    let pauseMs = ASK_EVERY_MS
    try {
      const status = await readStatus(sessionId, templateId)
      backOffMs = ASK_EVERY_MS
      if (status) return status
    } catch {
      pauseMs = backOffMs
      backOffMs = Math.min(backOffMs * 2, LONGEST_PAUSE_MS)
    }
    await sleep(pauseMs, signal).catch(() => {})
  }
  return null
}

/** The status may lag behind the notes. */
async function isProcessedAnyway(sessionId: string, phase?: SessionPhase): Promise<boolean> {
  const details = await readSessionDetails(sessionId).catch(() => null)
  if (details?.status !== 'processed') return false
  if (phase) changeSession(sessionId, { phase })
  return true
}

async function loadWithRetry(
  sessionId: string,
  phase: SessionPhase | undefined,
  signal: AbortSignal,
): Promise<boolean> {
  const load = async () => {
    if (!(await readSessionDetails(sessionId, phase))) throw new Error('The session could not be loaded')
    return true
  }
  return retry(load, { attempts: 2, delayMs: ASK_EVERY_MS, signal }).catch(() => false)
}
