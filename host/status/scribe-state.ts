/*
 * Holds the latest recording status in memory, and derives the running, paused and just-started
 * flags from it at each read. `set` replaces the status before it emits the cause, so listeners
 * that read the state see the new values.
 */
import { Listeners } from '../../common/listeners.ts'
import type { ScribeStatus } from '../bridge/contract.ts'
import type { ScribeChange, ScribeState } from '../contracts.ts'

export interface ScribeStateKeeper extends ScribeState {
  set(status: ScribeStatus, cause: ScribeChange): void
}

const pausedStatuses = new Set(['recording_paused', 'paused'])

const isPaused = ({ processingStatus }: ScribeStatus) => pausedStatuses.has(processingStatus.toLowerCase())

/** A paused recording counts as running. */
export const isRecordingRunning = (status: ScribeStatus) =>
  status.processingStatus.toLowerCase() === 'recording' || isPaused(status)

export function createScribeState(): ScribeStateKeeper {
  let status: ScribeStatus = { processingStatus: 'not-started', sessionId: '' }
  let startedAt = -Infinity
  const changed = new Listeners<[ScribeChange]>()
  return {
    changed,
    get hostScribeStatus() {
      return status
    },
    get recordingRunning() {
      return isRecordingRunning(status)
    },
    get hasJustStarted() {
      return isRecordingRunning(status) && performance.now() - startedAt < 1000
    },
    get paused() {
      return isPaused(status)
    },
    set(next, cause) {
      // Has to compare before `status` is replaced. Only the step from not running to running
      // restarts the clock: recording, paused, recording keeps the first time.
      if (isRecordingRunning(next) && !isRecordingRunning(status)) startedAt = performance.now()
      status = next
      changed.emit(cause)
    },
  }
}
