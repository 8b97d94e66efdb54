import { patientSummary } from './patient-summary'
import { readContextMarkdown, UNREAD_NOTICE } from './read-note'

export async function getPatientContext(sessionId: string) {
  const markdown = await readContextMarkdown(sessionId)
  return {
    patient: patientSummary(sessionId),
    // The agent checks medicines against these notes, and must not mistake a failed read for "no allergies"
    context_note: {
      document_id: 'context',
      markdown: markdown ?? '',
      ...(markdown === null && { notice: UNREAD_NOTICE }),
    },
  }
}
