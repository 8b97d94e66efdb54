// What a bundle says about itself, and about how its resources relate.
import type { CompositionSection, FhirResource } from 'fhir/r4'
import type { PrescriptionHeader } from './types'
import { codingsOf, conceptDisplay, findExtension } from './values/concepts'
import { joinFilled, objectsOf, withoutServer } from './values/plain'

/**
 * Narrows the union of all resources to the one with this resourceType, so that callers can read
 * its fields without a cast.
 */
type ResourceOf<Type> = Extract<FhirResource, { resourceType: Type }>

/**
 * Takes the first resource of the type in the bundle's order, or undefined if there is none.
 */
const findResource = <Type extends FhirResource['resourceType']>(resources: FhirResource[], type: Type) =>
  resources.find((resource): resource is ResourceOf<Type> => resource.resourceType === type)

/**
 * The first value that is a string, else null. An empty string counts as found, so it stops the
 * search for a later value.
 */
const firstText = (...values: unknown[]) => values.find((value) => typeof value === 'string') ?? null

/**
 * "Practitioner/12" gives "12", and so does a full address that ends in it. Undefined if the
 * reference is not a string.
 */
const idOf = (reference: unknown) => firstText(reference)?.split('/').at(-1)

/**
 * Each field has its sources in order of preference and is null if none has a string. The ids come
 * from the resources themselves before the references in the letter, while the doctor's name is
 * first taken from the letter's author.
 */
export function readPrescriptionHeader(resources: FhirResource[]): PrescriptionHeader {
  const composition = findResource(resources, 'Composition')
  const encounter = findResource(resources, 'Encounter')
  const patient = findResource(resources, 'Patient')
  const practitioner = findResource(resources, 'Practitioner')
  const attachment = findResource(resources, 'DocumentReference')?.content?.[0]?.attachment
  const author = composition?.author?.[0]
  // An export of many years may begin with the oldest
  const visits = resources.flatMap((one) => (one.resourceType === 'Encounter' && one.period?.start) || [])
  // FHIR dates begin with the year, then the month and the day, so sorting them as text puts the
  // latest visit last. It counts only if the letter has no date.
  return {
    prescriptionId: firstText(composition?.identifier?.value),
    date: firstText(composition?.date, visits.toSorted().at(-1)),
    doctorName: firstText(author?.display, practitioner?.name?.[0]?.text),
    doctorId: firstText(practitioner?.id, idOf(author?.reference)),
    patientName: firstText(patient?.name?.[0]?.text, composition?.subject?.display),
    patientId: firstText(patient?.id, idOf(composition?.subject?.reference)),
    careContextId: firstText(
      findExtension(composition, 'care_context_id')?.valueString,
      findExtension(encounter, 'care_context_id')?.valueString,
    ),
    pdfUrl: firstText(attachment?.url),
    pdfBase64: firstText(attachment?.data),
  }
}

/** The section of the letter that lists a resource, by the resource's reference. One with a code comes first. */
export function letterSections(resources: FhirResource[]): Map<string, CompositionSection> {
  const sections = new Map<string, CompositionSection>()
  for (const section of objectsOf(findResource(resources, 'Composition')?.section))
    for (const entry of objectsOf(section.entry)) {
      const reference = withoutServer(entry.reference)
      // A section with a code replaces whatever was stored, and one without only fills a gap. If a
      // resource is listed first under an uncoded section and then under a coded one, the coded
      // one stays; of two coded ones, the later stays.
      if (sectionCodeOf(section) || !sections.has(reference)) sections.set(reference, section)
    }
  return sections
}

/**
 * Skips codings that have only a display text, so the code may come from the second or a later
 * coding. Undefined without a section or a code.
 */
export const sectionCodeOf = (section: CompositionSection | undefined) =>
  codingsOf(section?.code).find(({ code }) => code)?.code

/** By the reference of the practitioner, and by that of the role. */
export function practitionerSpecialties(resources: FhirResource[]): Map<string, string> {
  const specialties = new Map<string, string>()
  for (const role of resources) {
    if (role.resourceType !== 'PractitionerRole') continue
    const text = joinFilled(objectsOf(role.specialty).map(conceptDisplay), ', ')
    // The role's id is tested before the key is built, or a role without one would be stored as
    // "PractitionerRole/undefined". For a practitioner with several roles, the last role that
    // names a specialty counts.
    for (const reference of [role.practitioner?.reference, role.id && `PractitionerRole/${role.id}`])
      if (text && reference) specialties.set(reference, text)
  }
  return specialties
}
