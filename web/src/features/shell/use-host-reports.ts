/*
 * Watches the recording session in the store and tells the host about each change of its phase, id
 * or error. The hook selects plain values, so the effect runs when one of them differs and not on
 * every store update. It remembers the phase of its last run, because a session that disappears
 * can be told from one that was never there only by what came before.
 */
import { useEffect, useRef } from 'react'
import { SessionPhase } from '@/core/enums'
import { useHostBridge, type HostBridgeAdapter } from '@/core/platform'
import { recordingSession, useAppStore, type AppStore } from '@/core/store'
import { reportedPhase } from './recording-session'

const { IDLE, RECORDING, PAUSED, PROCESSING, OUTPUT, ERROR } = SessionPhase

interface Report {
  phase: SessionPhase | undefined
  previous: SessionPhase | undefined
  sessionId: string
  errorCode: string | undefined
  errorMessage: string | undefined
}

/** Reports the recording session's status to the host. Its tray, menu, overlay and deferred quit follow that. */
export function useHostReports(): void {
  const bridge = useHostBridge()
  const sessionId = useAppStore((state) => state.sessionV2Ongoing.recording_session_id)
  const phase = useAppStore((state) => reportedPhase(recordingSession(state)))
  const errorCode = useAppStore((state) => failureOf(state)?.api_code ?? failureOf(state)?.code)
  const errorMessage = useAppStore((state) => failureOf(state)?.message)
  // Refs, because writing them must not cause another render.
  const previous = useRef<SessionPhase>(undefined)
  const isFirst = useRef(true)

  useEffect(() => {
    // Don't announce a session that was already complete before a reload.
    const shouldAnnounce = !isFirst.current || phase !== OUTPUT
    isFirst.current = false
    if (shouldAnnounce)
      report(bridge, { phase, previous: previous.current, sessionId, errorCode, errorMessage })
    // Written after the report, which still needs the old value.
    previous.current = phase
  }, [bridge, phase, sessionId, errorCode, errorMessage])
}

/**
 * The error counts only while the reported phase is ERROR, so one left on the session from before
 * is not sent along.
 */
function failureOf(state: AppStore) {
  const session = recordingSession(state)
  return reportedPhase(session) === ERROR ? session?.error : null
}

/**
 * Without an active phase, the previous one decides: from PAUSED to undefined the session was
 * discarded, while from OUTPUT to undefined it had simply finished, and nothing is sent.
 */
function report(bridge: HostBridgeAdapter, current: Report): void {
  const { phase, previous, sessionId, errorCode, errorMessage } = current
  if (phase === RECORDING || phase === PAUSED || phase === PROCESSING) bridge.updateStatus(phase, sessionId)
  else if (phase === OUTPUT) bridge.notifyProcessingCompleted(sessionId, 'completed')
  else if (phase === ERROR)
    bridge.notifyError(errorCode ?? 'unknown_error', errorMessage ?? 'An error occurred.')
  else if (previous && previous !== IDLE && previous !== OUTPUT) bridge.notifySessionDiscarded()
}
