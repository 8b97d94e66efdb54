/** Copies the partner agent's patient summary into the session's Context document. */
import { retryOnce } from '@common/retry.ts'
import { sessionOf, useAppStore } from '@/core/store'

const PARTNER_SOURCE = 'rodadaruzur'
const HEADING = '## Patient information — for reference only, not used in output generation'

/** Resolves to true once the markdown is in the session's context. */
type ContextWriter = (sessionId: string, markdown: string) => Promise<boolean>

let prependToContext: ContextWriter

/** Writing the context needs the editor's document format, a higher layer, so `app` supplies it. */
export function provideContextWriter(writer: ContextWriter): void {
  prependToContext = writer
}

/** Whether the partner's agent booked the appointment. */
export const isPartnerAgentSource = (source?: string | null) => source?.toLowerCase() === PARTNER_SOURCE

/** Writes the partner's summary above the existing context. True once the context contains it. */
export async function seedPartnerContext(sessionId: string, conversationId: string): Promise<boolean> {
  const showLoading = (context_summary_loading: boolean) =>
    useAppStore.getState().setSessionV2Ui(sessionId, { context_summary_loading })
  showLoading(true)
  try {
    const patientOid = sessionOf(sessionId)?.patient_details?.oid
    const { fetchSummary } = await import('./fetch-partner-summary')
    const summary = await fetchSummary(conversationId)
    if (summary === null) return false
    return await retryOnce(async () => {
      // The session may have got another patient meanwhile
      if (patientOid && sessionOf(sessionId)?.patient_details?.oid !== patientOid) return false
      if (await prependToContext(sessionId, `${HEADING}\n\n${summary}`)) return true
      throw new Error('The summary could not be written')
    })
  } catch (error) {
    console.error('Failed to seed RodadAruzur patient context:', error)
    return false
  } finally {
    showLoading(false)
  }
}
