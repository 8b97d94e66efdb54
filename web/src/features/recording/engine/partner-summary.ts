/** Brings what the partner's agent knows of a patient into the session's Context document. */
import { apiFetch, getTransport, withAuthRetry } from '@/core/request'
import { settings } from '@/core/settings'
import { useAppStore, type SessionDocument } from '@/core/store'
import { ensureContextDocument, findContextDocument } from './context-document'
import { scribeService } from './scribe-service'

const PARTNER_SOURCE = 'rodadaruzur'
const HEADING = '## Patient information — for reference only, not used in output generation'

/** How a document's markdown is stored. That belongs to `note`, a higher layer, so `app` supplies it. */
interface ContextStorage {
  decodeMarkdown(stored: string): string | null
  saveDocumentMarkdown(
    sessionId: string,
    documentId: string,
    markdown: string,
    editUrl: string | null,
  ): Promise<boolean>
}

let storage: ContextStorage

export function provideContextStorage(contextStorage: ContextStorage): void {
  storage = contextStorage
}

/** Whether the partner's agent booked the appointment. */
export const isPartnerAgentSource = (source?: string | null) => source?.toLowerCase() === PARTNER_SOURCE

/** Writes the partner's summary above whatever the doctor has there already. True when it stands there. */
export async function seedPartnerContext(sessionId: string, conversationId: string): Promise<boolean> {
  const showLoading = (context_summary_loading: boolean) =>
    useAppStore.getState().setSessionV2Ui(sessionId, { context_summary_loading })
  showLoading(true)
  try {
    const summary = await fetchSummary(conversationId)
    return summary !== null && (await writeSummary(sessionId, summary))
  } catch (error) {
    console.error('Failed to seed RodadAruzur patient context:', error)
    return false
  } finally {
    showLoading(false)
  }
}

async function fetchSummary(conversationId: string): Promise<string | null> {
  const id = encodeURIComponent(conversationId)
  try {
    const response = await apiFetch(`${settings.agentHost}/korvath/nalvo-agent/sessions/${id}/summary`)
    const { summary, error } = (await response.json()) as {
      summary?: string
      error?: { code?: string; msg?: string }
    }
    if (error) console.error('Patient context summary error:', error.code, error.msg)
    return !error && response.ok && summary?.trim() ? summary : null
  } catch (error) {
    console.error('Failed to fetch patient context summary:', error)
    return null
  }
}

async function writeSummary(sessionId: string, summary: string): Promise<boolean> {
  const documentId = await ensureContextDocument(sessionId)
  const document = findContextDocument(sessionId)
  if (!documentId || !document) return false
  const existing = await readExisting(document)
  if (existing === null) return false
  if (existing.includes(summary)) return true
  const content = [`${HEADING}\n\n${summary}`, existing.trim()].filter(Boolean).join('\n\n')
  if (!(await storage.saveDocumentMarkdown(sessionId, documentId, content, document.edit_url))) return false
  useAppStore.getState().setSessionV2Document(sessionId, documentId, { content })
  return true
}

/** The document's text, empty when nothing was written yet; null when that can't be told. */
async function readExisting({ document_id, get_url, content }: SessionDocument): Promise<string | null> {
  const createdHere = !get_url && content === null
  if (createdHere) return ''
  // What was typed may not be saved yet.
  const typed = content ?? ''
  const answer = await withAuthRetry(
    () => scribeService.getDocument({ documentId: document_id }),
    'read context document',
  )
  if (answer.error_code || !answer.data) return null
  if (!answer.data.presigned_url) return typed
  const response = await getTransport().request(answer.data.presigned_url)
  if (response.status === 404) return typed
  return response.ok ? storage.decodeMarkdown(await response.text()) : null
}
