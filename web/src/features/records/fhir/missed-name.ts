import type { CodeableConcept, FhirResource } from 'fhir/r4'
import { medicineOf, type BundledNames } from './referred-names'
import { codingsOf, conceptText, firstCodeOf, hasCode, qualified } from './values/concepts'
import { objectsOf } from './values/plain'

/** Of what has no name of its own. */
const TYPE_NAMES = new Map([
  ['CarePlan', 'Care plan'],
  ['ClinicalImpression', 'Clinical impression'],
  ['ImagingStudy', 'Imaging study'],
  ['ImmunizationRecommendation', 'Recommended vaccinations'],
  ['NutritionOrder', 'Diet order'],
  ['QuestionnaireResponse', 'Questionnaire'],
  ['VisionPrescription', 'Prescription for glasses'],
])

/** How to name an entry that no section shows. Empty for one that nobody would miss. */
export function missedName(resource: FhirResource, names: BundledNames): string {
  const { resourceType } = resource
  if (resourceType === 'MedicationAdministration' || resourceType === 'MedicationDispense')
    return conceptText(medicineOf(resource, names))
  if (resourceType === 'Goal') return conceptText(resource.description)
  if (resourceType === 'Device') return conceptText(resource.type)
  if (resourceType === 'AdverseEvent') return conceptText(resource.event)
  // Such as a wish not to be resuscitated. Most others are about the use of data.
  if (resourceType === 'Consent')
    return hasCode(codingsOf(resource.scope), 'adr') ? conceptText(objectsOf(resource.category)[0]) : ''
  // The results of a report are observations of their own. One without any may be a letter or an image.
  if (resourceType === 'DiagnosticReport' && !resource.conclusion && objectsOf(resource.result).length > 0)
    return ''
  type Named = Partial<Record<'code' | 'vaccineCode' | 'verificationStatus', CodeableConcept>>
  const { code, vaccineCode, verificationStatus } = resource as Named
  const state = firstCodeOf(verificationStatus) === 'refuted' ? 'refuted' : ''
  return conceptText(qualified(code ?? vaccineCode, state)) || (TYPE_NAMES.get(resourceType) ?? '')
}
