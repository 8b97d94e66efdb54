import { powerSaveBlocker } from 'electron'
import type { Reporting, ScribeState } from '../contracts.ts'

interface SleepBlocker {
  holdSleepBlocker(): void
  releaseSleepBlocker(): void
}

/** Keeps the system from suspending the application during a recording, unless it is paused. */
export function createSleepBlocker(options: { scribe: ScribeState; reporting: Reporting }): SleepBlocker {
  const { scribe, reporting } = options
  let sleepBlockerId: number | null = null

  function holdSleepBlocker(): void {
    if (sleepBlockerId !== null && powerSaveBlocker.isStarted(sleepBlockerId)) return
    sleepBlockerId = powerSaveBlocker.start('prevent-app-suspension')
    reporting.recordBreadcrumb('power', 'sleep_blocked')
  }

  function releaseSleepBlocker(): void {
    if (sleepBlockerId === null) return
    if (powerSaveBlocker.isStarted(sleepBlockerId)) powerSaveBlocker.stop(sleepBlockerId)
    sleepBlockerId = null
    reporting.recordBreadcrumb('power', 'sleep_allowed')
  }

  scribe.changed.add(() => {
    if (scribe.recordingRunning && !scribe.paused) holdSleepBlocker()
    else releaseSleepBlocker()
  })
  return { holdSleepBlocker, releaseSleepBlocker }
}
