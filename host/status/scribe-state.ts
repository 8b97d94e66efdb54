import { Listeners } from '../../common/listeners.ts'
import type { ScribeStatus } from '../bridge/contract.ts'
import type { ScribeChange, ScribeState } from '../contracts.ts'

export interface ScribeStateKeeper extends ScribeState {
  set(status: ScribeStatus, cause: ScribeChange): void
}

const pausedStatuses = new Set(['recording_paused', 'paused'])

export function createScribeState(): ScribeStateKeeper {
  let status: ScribeStatus = { processingStatus: 'not-started', sessionId: '' }
  const changed = new Listeners<[ScribeChange]>()
  const phase = () => status.processingStatus.toLowerCase()
  return {
    changed,
    get hostScribeStatus() {
      return status
    },
    get recordingRunning() {
      return phase() === 'recording' || pausedStatuses.has(phase())
    },
    get paused() {
      return pausedStatuses.has(phase())
    },
    set(next, cause) {
      status = next
      changed.emit(cause)
    },
  }
}
