/*
 * Measures how late a repeating timer fires, leaving a breadcrumb for a delay over 2 s and
 * reporting one over 8 s, at most once in five minutes.
 */
import type { Reporting } from '../contracts.ts'

const tickMs = 2000
const worthNotingMs = 2000
const worthReportingMs = 8000
const reportPauseMs = 300_000

/** Reports when the host's event loop was blocked. */
export function startEventLoopMonitor(reporting: Reporting): void {
  let lastTick = Date.now()
  let lastReport = 0
  setInterval(() => {
    const now = Date.now()
    // A tick 5000 ms after the previous one gives a lag of 3000: noted, but not reported.
    const lag_ms = now - lastTick - tickMs
    lastTick = now
    if (lag_ms <= worthNotingMs) return
    reporting.recordBreadcrumb('perf', 'event_loop_blocked', { lag_ms }, 'warning')
    if (lag_ms <= worthReportingMs || now - lastReport <= reportPauseMs) return
    lastReport = now
    reporting.reportEvent('event_loop_blocked', { lag_ms })
  }, tickMs).unref()
}
