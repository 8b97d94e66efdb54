import { patientOfSession, refreshPatientBriefly } from '@/features/patient'
import { patientSummary } from './patient-summary'
import { readContextMarkdown, UNREAD_NOTICE } from './read-note'

export async function getPatientContext(sessionId: string) {
  const oid = patientOfSession(sessionId)?.oid
  const [markdown] = await Promise.all([
    readContextMarkdown(sessionId),
    // The details may have been corrected at another computer
    oid && refreshPatientBriefly(oid),
  ])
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
