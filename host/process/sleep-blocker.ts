/*
 * Holds at most one system power blocker at a time, and only while a recording runs unpaused.
 * Every change of the scribe state calls one of two functions, which share the id of the current
 * blocker; null means that none is held. Both accept repeated calls, so the listener needn't
 * compare the old state with the new one.
 */
import { powerSaveBlocker } from 'electron'
import type { Reporting, ScribeState } from '../contracts.ts'
import type { Platform } from '../environment.ts'

interface SleepBlocker {
  holdSleepBlocker(): void
  releaseSleepBlocker(): void
}

/** Keeps the computer awake during a recording, unless it is paused. */
export function createSleepBlocker(options: {
  platform: Platform
  scribe: ScribeState
  reporting: Reporting
}): SleepBlocker {
  const { platform, scribe, reporting } = options
  // On battery, Windows ends "prevent-app-suspension" five minutes after its sleep time-out
  const type = platform === 'win32' ? 'prevent-display-sleep' : 'prevent-app-suspension'
  let sleepBlockerId: number | null = null

  function holdSleepBlocker(): void {
    // The state may change several times within one recording. Starting again would overwrite the
    // only id by which the earlier blocker can be stopped.
    if (sleepBlockerId !== null && powerSaveBlocker.isStarted(sleepBlockerId)) return
    sleepBlockerId = powerSaveBlocker.start(type)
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
