/*
 * Times a call and sends telemetry when it goes badly. `startCallReport` starts the clock and
 * fixes the service and endpoint; the caller then ends it with `answered` for a response or
 * `failed` for an error. An answer below 400 within the limit leaves no trace.
 */
import { telemetry } from '@/core/telemetry'
import { isObjectStorage } from './origins'

const SLOW_CALL_MS = 5000

const SERVICES_BY_PATH: [service: string, parts: string[]][] = [
  ['integrations', ['/voice/api/v1/integrations']],
  ['voice_api', ['/voice/api/v1/memory', '/voice/api/v2', '/voice/api/v3', '/voice/v1']],
  ['connect_auth', ['/connect-auth/']],
  ['felmar', ['/profiles/v1/patient']],
  ['mdb', ['/mdb/v1/']],
]

/** The service name that a call is reported under. */
function serviceOf(url: string): string {
  // Storage is checked first, so a storage URL whose path contains a listed part still counts as
  // `s3`.
  if (isObjectStorage(url)) return 's3'
  return SERVICES_BY_PATH.find(([, parts]) => parts.some((part) => url.includes(part)))?.[0] ?? 'unknown'
}

/** The path without its query, which may name a patient. */
const endpointOf = (url: string) => (URL.canParse(url) ? new URL(url).pathname : url)

/** Measures one call, and reports it when it fails or is slow. */
export function startCallReport(url: string, method: string, isRetry: boolean) {
  const started = Date.now()
  const service = serviceOf(url)
  const endpoint = endpointOf(url)
  // The duration is taken when this runs, so it must be called at the end, not in advance.
  const details = (status: number) => ({
    endpoint,
    method,
    status_code: status,
    duration_ms: Date.now() - started,
  })
  return {
    answered(status: number) {
      const measured = details(status)
      if (status >= 400) {
        telemetry.error(new Error(`API call failed: ${method} ${endpoint} ${status}`), {
          domain: 'api',
          component: service,
          extra: { ...measured, is_retry: isRetry },
        })
      } else if (measured.duration_ms > SLOW_CALL_MS) {
        // Exactly 5000 ms is not slow yet; 5001 ms is.
        telemetry.log({ name: 'slow_api_call', properties: { ...measured, service } })
      }
    },
    // Without a response there is no status, so 0 is reported.
    failed(error: Error) {
      telemetry.error(error, {
        domain: 'api',
        component: service,
        extra: { ...details(0), is_retry: isRetry, error_message: error.message },
      })
      console.error(`${method} ${endpoint} failed:`, error)
    },
  }
}
