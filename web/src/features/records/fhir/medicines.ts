// Medicines are often given by reference: to a contained resource, to another of the bundle, or to none at all.
import type { Bundle, CodeableConcept, Medication, MedicationRequest, MedicationStatement } from 'fhir/r4'
import { conceptText } from './values/concepts'
import { joinFilled, objectsOf, trimmed } from './values/plain'

/** The names of a bundle's medicines, by every reference that can mean them. */
export type BundledMedicines = Map<string, CodeableConcept>

/** A mixture often has no name but its ingredients'. */
function nameOf({ code, ingredient }: Medication): CodeableConcept {
  const ingredients = objectsOf(ingredient).map((one) => conceptText(one.itemCodeableConcept))
  return code && conceptText(code) ? code : { text: joinFilled(ingredients, ' + ') }
}

export function bundledMedicines(bundle: unknown): BundledMedicines {
  const medicines: BundledMedicines = new Map()
  for (const { fullUrl, resource } of objectsOf((bundle as Bundle | null | undefined)?.entry)) {
    if (resource?.resourceType !== 'Medication') continue
    for (const reference of [trimmed(fullUrl), resource.id && `Medication/${resource.id}`])
      if (reference) medicines.set(reference, nameOf(resource))
  }
  return medicines
}

export function medicineOf(
  order: MedicationRequest | MedicationStatement,
  bundled: BundledMedicines,
): CodeableConcept | undefined {
  const { medicationCodeableConcept: own, medicationReference, contained } = order
  if (conceptText(own)) return own
  const reference = trimmed(medicationReference?.reference)
  const inside = objectsOf(contained).find(({ id }) => reference === `#${id}`)
  const found =
    inside?.resourceType === 'Medication'
      ? nameOf(inside)
      : (bundled.get(reference) ?? bundled.get(reference.split('/').slice(-2).join('/')))
  // Never left out: the doctor would take the list for complete.
  return conceptText(found) ? found : { text: trimmed(medicationReference?.display) || 'Unknown medicine' }
}
