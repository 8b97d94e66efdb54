import { useEffect, type ReactNode } from 'react'
import { initTelemetry } from '../telemetry'

const START_WITHIN_MS = 3000

let started = false

/** Starts telemetry when the page is idle. Until then the hub buffers the calls. */
export function TelemetryInit({ children }: { children?: ReactNode }) {
  useEffect(() => {
    if (started) return
    started = true
    const start = () =>
      void initTelemetry().catch((error: unknown) => console.error('Analytics init failed:', error))
    requestIdleCallback(start, { timeout: START_WITHIN_MS })
  }, [])
  return children
}
