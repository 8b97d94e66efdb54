import { getMdbHost } from '@/core/hosts'
import { apiResult, type ApiResult } from '@/core/request'
import { useAppStore } from '@/core/store'
import { telemetry } from '@/core/telemetry'

type Query = Record<string, string | number | undefined>

interface CatalogueCall<T> {
  url: string
  query?: Query
  init: RequestInit
  /** Extracts the result from a response body of any shape. */
  read: (body: unknown) => T
  failureText: string
  component?: 'mdb' | 'voice' | 'voice_api'
  /** Goes into the error report. */
  extra: { action: string } & Record<string, unknown>
  /** An abort returns status 499 and is not reported. Without this it counts as a failure. */
  quietAbort?: boolean
}

export const signedInDoctorId = () => useAppStore.getState().loggedInUserDetails?.oid || undefined

export const mdbUrl = (path: string) => `${getMdbHost()}${path}`

/** Never throws. */
export async function callCatalogue<T>(call: CatalogueCall<T>): Promise<ApiResult<T>> {
  const result = await apiResult<unknown>(call.url + queryString(call.query), call.init, call.failureText)
  if (result.ok) return { ...result, data: call.read(result.data) }
  // `apiFetch` has already reported an error that the service itself sent
  if (result.body !== undefined || (result.status_code === 499 && call.quietAbort)) return result
  telemetry.error(new Error(result.error), {
    domain: 'api',
    component: call.component ?? 'mdb',
    extra: call.extra,
  })
  return { ...result, status_code: 500 }
}

function queryString(query: Query = {}): string {
  const params = new URLSearchParams()
  for (const [key, value] of Object.entries(query)) if (value !== undefined) params.set(key, String(value))
  return params.size ? `?${params.toString()}` : ''
}
