import type { ClientToolContext } from '@/features/agent'
import { requestDrugDetails, searchMedicines, signedInDoctorId } from '@/features/note/catalogue'

/** By session: the names of the ids that a search has returned. Any other id that the agent sends may be invented. */
const foundMedicines = new Map<string, Map<string, string>>()

export const foundMedicineName = (sessionId: string, id: string) => foundMedicines.get(sessionId)?.get(id)

export async function searchMedicine(
  sessionId: string,
  { query }: { query: string },
  { signal }: ClientToolContext,
) {
  const drugs = await searchMedicines(query.trim(), signedInDoctorId(), signal)
  const found = foundMedicines.get(sessionId) ?? new Map<string, string>()
  foundMedicines.set(sessionId, found)
  for (const { id, name } of drugs) {
    found.set(id, name)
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
