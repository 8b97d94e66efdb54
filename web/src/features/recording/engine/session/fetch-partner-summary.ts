/*
 * Reads a conversation's summary from the agent's host; failures are logged and become null.
 */
import { retryOnce } from '@common/retry.ts'
import { apiFetch } from '@/core/request'
import { settings } from '@/core/settings'

/** Null if the partner's agent has none, or can't be reached. */
export async function fetchSummary(conversationId: string): Promise<string | null> {
  const id = encodeURIComponent(conversationId)
  try {
    const { ok, summary, error } = await retryOnce(async () => {
      const response = await apiFetch(`${settings.agentHost}/korvath/nalvo-agent/sessions/${id}/summary`)
      // Throwing makes retryOnce ask again. A 4xx answer with a JSON body does not throw, so it
      // ends without a second request.
      if (response.status >= 500) throw new Error(`The partner's agent answered ${response.status}`)
      const body = (await response.json()) as { summary?: string; error?: { code?: string; msg?: string } }
      return { ...body, ok: response.ok }
    })
    if (error) console.error('Patient context summary error:', error.code, error.msg)
    // A blank summary counts as none; any other is returned untrimmed.
    return !error && ok && summary?.trim() ? summary : null
  } catch (error) {
    console.error('Failed to fetch patient context summary:', error)
    return null
  }
}
