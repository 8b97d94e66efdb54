// Adds to the name of a diagnosis or a medicine what only its surroundings say.
import type { FhirResource, MedicationRequest } from 'fhir/r4'
import { medicineOf, type BundledNames } from './referred-names'
import { allCodings, hasCode, qualified } from './values/concepts'
import { formatFhirDate } from './values/dates'

/** Headings under which an entry isn't a present diagnosis of the patient's, or a medicine to take now. */
const CHANGES_MEANING =
  /\b(admission|admitting|inpatient|in hospital|administered|discontinued|stopped|ruled out|family history)\b/i

/** Where or when a medicine was prescribed, if it is not one to take now. */
function orderContext(
  { category, status, authoredOn }: MedicationRequest,
  recordedOn: string | null,
): string {
  if (hasCode(allCodings(category), 'inpatient')) return 'in hospital'
  const day = formatFhirDate(authoredOn)
  return status === 'completed' && day && day !== formatFhirDate(recordedOn) ? `prescribed on ${day}` : ''
}

/** `heading` is that of the letter's section. */
export function withContext(
  resource: FhirResource,
  heading: string,
  recordedOn: string | null,
  names: BundledNames,
): FhirResource {
  const role = CHANGES_MEANING.test(heading) ? heading : ''
  const { resourceType } = resource
  if (resourceType === 'Condition' && role) return { ...resource, code: qualified(resource.code, role)! }
  if (resourceType !== 'MedicationRequest' && resourceType !== 'MedicationStatement') return resource
  const context = role || (resourceType === 'MedicationRequest' ? orderContext(resource, recordedOn) : '')
  return context
    ? { ...resource, medicationCodeableConcept: qualified(medicineOf(resource, names), context)! }
    : resource
}
