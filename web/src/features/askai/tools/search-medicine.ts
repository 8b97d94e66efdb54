import type { ClientToolContext } from '@/features/agent'
import { requestDrugDetails, searchMedicines, signedInDoctorId } from '@/features/note/catalogue'

/** By session: the ids that a search has returned. Any other id that the agent sends may be invented. */
const knownMedicationIds = new Map<string, Set<string>>()

export const isKnownMedicationId = (sessionId: string, id: string) =>
  !!knownMedicationIds.get(sessionId)?.has(id)

export async function searchMedicine(
  sessionId: string,
  { query }: { query: string },
  { signal }: ClientToolContext,
) {
  const drugs = await searchMedicines(query.trim(), signedInDoctorId(), signal)
  const known = knownMedicationIds.get(sessionId) ?? new Set()
  knownMedicationIds.set(sessionId, known)
  for (const { id, name } of drugs) {
    known.add(id)
    // So that a row that uses the id can show them at once
    requestDrugDetails(id, name)
  }
  return {
    matches: drugs.map(({ id, name, subtitle }) => ({
      medication_id: id,
      name,
      ...(subtitle && { subtitle }),
    })),
  }
}
