/*
 * Gathers what the browser reveals about the computer and its connection into one plain object,
 * with a fixed text or 0 for most missing values.
 */
import { timeZoneName } from '@common/time-zone.ts'
interface ConnectionInfo {
  effectiveType?: string
  rtt?: number
  downlink?: number
  type?: string
}

const NOT_AVAILABLE = 'Not available'

/** Facts about this computer, sent with each new session for support. */
export function collectSystemInfo() {
  // Not every browser has `deviceMemory` and `connection`, so they are typed as optional, and
  // their keys are left out of the result when absent.
  const { platform, language, hardwareConcurrency, deviceMemory, connection } = navigator as Navigator & {
    deviceMemory?: number
    connection?: ConnectionInfo
  }
  return {
    platform: platform || NOT_AVAILABLE,
    language: language || NOT_AVAILABLE,
    timeZone: timeZoneName() ?? '',
    ...(hardwareConcurrency ? { hardwareConcurrency } : {}),
    ...(deviceMemory ? { deviceMemory } : {}),
    ...(connection && {
      networkInfo: {
        effectiveType: connection.effectiveType || NOT_AVAILABLE,
        latency: connection.rtt || 0,
        downloadSpeed: connection.downlink || 0,
        connectionType: connection.type || NOT_AVAILABLE,
      },
    }),
  }
}
