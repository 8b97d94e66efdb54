// Medicines and specimens are often given by reference: to a contained resource, to another of the bundle, or to none.
import type {
  Bundle,
  CodeableConcept,
  FhirResource,
  Medication,
  MedicationRequest,
  MedicationStatement,
  Observation,
  Reference,
} from 'fhir/r4'
import { conceptText, qualified, withStrength } from './values/concepts'
import { ratioText } from './values/observed-value'
import { joinFilled, objectsOf, trimmed, withoutServer } from './values/plain'

/** The names of a bundle's medicines and specimens, by every reference that can mean them. */
export type BundledNames = Map<string, CodeableConcept>

/** A mixture often has no name but its ingredients'. Without the strength, "5 mL" is no dose. */
function medicineName({ code: ownCode, ingredient }: Medication): CodeableConcept | undefined {
  const code = withStrength(ownCode)
  const ingredients = objectsOf(ingredient)
  const strengths = ingredients.map(({ strength }) => (strength ? ratioText(strength) : ''))
  const name = conceptText(code)
  if (name) return /\d/.test(name) ? code : qualified(code, joinFilled(strengths, ' + '))
  const parts = ingredients.map((one, at) =>
    joinFilled([conceptText(one.itemCodeableConcept), strengths[at]], ' '),
  )
  return { text: joinFilled(parts, ' + ') }
}

function nameOf(resource: FhirResource | undefined): CodeableConcept | undefined {
  if (resource?.resourceType === 'Medication') return medicineName(resource)
  return resource?.resourceType === 'Specimen' ? resource.type : undefined
}

export function bundledNames(bundle: unknown): BundledNames {
  const names: BundledNames = new Map()
  for (const { fullUrl, resource } of objectsOf((bundle as Bundle | null | undefined)?.entry)) {
    const name = nameOf(resource)
    for (const reference of [trimmed(fullUrl), resource?.id && `${resource.resourceType}/${resource.id}`])
      if (name && reference) names.set(reference, name)
  }
  return names
}

type Referring = MedicationRequest | MedicationStatement | Observation

function referredName({ contained }: Referring, to: Reference | undefined, bundled: BundledNames) {
  const reference = trimmed(to?.reference)
  const inside = objectsOf(contained).find(({ id }) => reference === `#${id}`)
  const found = nameOf(inside) ?? bundled.get(reference) ?? bundled.get(withoutServer(reference))
  return conceptText(found) ? found : { text: trimmed(to?.display) }
}

export function medicineOf(
  order: MedicationRequest | MedicationStatement,
  bundled: BundledNames,
): CodeableConcept | undefined {
  const { medicationCodeableConcept: own, medicationReference } = order
  if (conceptText(own)) return withStrength(own)
  const found = referredName(order, medicationReference, bundled)
  // Never left out: the doctor would take the list for complete.
  return conceptText(found) ? found : { text: 'Unknown medicine' }
}

/** Or the number of one, which names no kind. */
const USUAL_SPECIMEN = /\b(blood|bld|serum|ser|plasma|plas)\b|\d{3}/i

/** Undefined for blood: only a glucose of the spinal fluid has to say so. */
export function unusualSpecimenOf(result: Observation, bundled: BundledNames): CodeableConcept | undefined {
  const specimen = referredName(result, result.specimen, bundled)
  return USUAL_SPECIMEN.test(conceptText(specimen)) ? undefined : specimen
}
