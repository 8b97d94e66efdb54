import { useEffect, type ReactNode } from 'react'
import { initTelemetry } from '../telemetry'

let started = false

export function TelemetryInit({ children }: { children?: ReactNode }) {
  useEffect(() => {
    if (started) return
    started = true
    initTelemetry().catch((error: unknown) => console.error('Analytics init failed:', error))
  }, [])
  return children
}
