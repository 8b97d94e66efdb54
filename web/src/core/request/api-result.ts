import { messageOf } from '@common/error-text.ts'
import { isRecord } from '@common/is-record.ts'
import { parseJson } from '@common/parse-json.ts'
import { GENERIC_ERROR } from '@/core/app-constants'
import type { TransportResponse } from '@/core/http-message'
import { isAbortError } from './abort'
import { apiFetch } from './api-fetch'

/** Every failure has a `status_code` of 400 or more: 499 when aborted, 500 when there was no usable response. */
export type ApiResult<T> =
  | { ok: true; status_code: number; data: T }
  | { ok: false; status_code: number; error: string; body?: unknown; unanswered?: true }

/** `apiFetch` wrapped in a result, with the JSON body as its data. Never throws. */
export const apiResult = <T>(url: string, init?: RequestInit, fallback?: string): Promise<ApiResult<T>> =>
  toApiResult<T>(() => apiFetch(url, init), fallback)

/** Status 0, the host's time-out or lost network, is a failure. So is a success whose body is not JSON. */
async function toApiResult<T>(
  send: () => Promise<TransportResponse>,
  fallback = GENERIC_ERROR,
): Promise<ApiResult<T>> {
  try {
    const response = await send()
    if (response.status === 0) return { ok: false, status_code: 500, error: fallback, unanswered: true }
    const text = await response.text()
    const body = parseJson(text)
    if (response.status >= 400)
      return { ok: false, status_code: response.status, error: serverMessage(body) || fallback, body }
    if (body === undefined && text.trim()) return { ok: false, status_code: 500, error: fallback }
    return { ok: true, status_code: response.status, data: body as T }
  } catch (error) {
    if (isAbortError(error)) return { ok: false, status_code: 499, error: 'Request aborted' }
    return { ok: false, status_code: 500, error: messageOf(error, fallback), unanswered: true }
  }
}

function serverMessage(body: unknown): string | undefined {
  if (!isRecord(body)) return undefined
  const { error, message } = body
  return [isRecord(error) ? error['message'] : error, message].find((text) => typeof text === 'string')
}
