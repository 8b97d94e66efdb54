import { messageOf } from '@common/error-text.ts'
import { GENERIC_ERROR } from '@/core/app-constants'
import { getApiHost } from '@/core/hosts'
import { apiFetch } from '@/core/request'
import { telemetry } from '@/core/telemetry'

export type MemoryCategory = 'profile' | 'template'

/** A short statement about how the doctor writes, which the service applies to notes. */
export interface MemoryLine {
  id: string
  statement: string
  category: MemoryCategory
  template_id: string | null
  template_name?: string | null
  /** "doctor" for a line added by hand; anything else was learned. */
  source: string
  times_seen: number
  last_seen: string
}

export interface MemoryApiError {
  code: string
  message: string
}

/** `error` is set exactly when the status is 400 or more. */
export interface MemoryApiResult<T> {
  status_code: number
  data?: T
  error?: MemoryApiError
}

async function request<T>(
  action: string,
  path: string,
  { body, ...init }: { method: string; body?: object; signal?: AbortSignal },
): Promise<MemoryApiResult<T>> {
  try {
    const response = await apiFetch(`${getApiHost()}/voice/api/v1/memory/lines${path}`, {
      ...init,
      ...(body && { headers: { 'Content-Type': 'application/json' }, body: JSON.stringify(body) }),
    })
    const status_code = response.status
    // The host reports a timeout or a lost connection as status 0.
    if (status_code === 0) throw new Error('Network request failed')
    if (status_code === 204) return { status_code }
    const data = (await response.json()) as (T & { error?: MemoryApiError }) | null
    if (status_code < 400) return { status_code, data: data ?? undefined }
    return { status_code, error: data?.error ?? { code: 'unknown', message: GENERIC_ERROR } }
  } catch (error) {
    if (!init.signal?.aborted)
      telemetry.error(error, { domain: 'api', component: 'voice_api', extra: { action } })
    return {
      status_code: 500,
      error: { code: 'network_error', message: messageOf(error, 'Network request failed') },
    }
  }
}

export function listMemoryLines({
  category,
  templateId,
  signal,
}: { category?: MemoryCategory; templateId?: string; signal?: AbortSignal } = {}) {
  const query = new URLSearchParams({
    ...(category && { category }),
    ...(templateId && { template_id: templateId }),
  }).toString()
  return request<{ lines?: MemoryLine[] }>('memory_lines_list', query && `?${query}`, {
    method: 'GET',
    signal,
  })
}

export const addMemoryLine = (body: Pick<MemoryLine, 'category' | 'statement' | 'template_id'>) =>
  request<MemoryLine>('memory_line_add', '', { method: 'POST', body })

/** The edited line may come back under a new id. */
export const editMemoryLine = (id: string, body: { statement: string }) =>
  request<MemoryLine>('memory_line_edit', `/${encodeURIComponent(id)}`, { method: 'PATCH', body })

export const deleteMemoryLine = (id: string) =>
  request<never>('memory_line_delete', `/${encodeURIComponent(id)}`, { method: 'DELETE' })
