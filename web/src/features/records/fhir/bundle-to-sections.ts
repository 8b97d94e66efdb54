import type { Bundle, BundleEntry, CodeableConcept, FhirResource } from 'fhir/r4'
import { errorText } from '@common/error-text.ts'
import { buildSections } from './build-sections'
import { classifyResource, isForbidden } from './classify'
import { collectorsInto, nothingCollected } from './collect'
import { withContext } from './context'
import { letterSections, practitionerSpecialties, readPrescriptionHeader, sectionCodeOf } from './header'
import { toWrittenSections } from './readers/observations'
import { bundledNames } from './referred-names'
import { stripHtmlDeep } from './text/html'
import type { ConversionDiagnostic, PrescriptionConversion } from './types'
import { conceptText } from './values/concepts'
import { idIn, objectsOf, trimmed } from './values/plain'

/** Some laboratories put the results into their report. */
const withResults = (resource: FhirResource): FhirResource[] =>
  resource.resourceType === 'DiagnosticReport' ? [resource, ...objectsOf(resource.contained)] : [resource]

/** A resource without an id is referred to by its entry's address. */
function withId({ fullUrl, resource }: BundleEntry): FhirResource[] {
  const id = idIn(fullUrl)
  return resource ? [{ ...(id && { id }), ...resource }] : []
}

const resourcesOf = (bundle: unknown): FhirResource[] =>
  objectsOf((bundle as Bundle | null | undefined)?.entry)
    .flatMap(withId)
    .flatMap(withResults)
    .filter(({ resourceType }) => typeof resourceType === 'string')
    .map(stripHtmlDeep)

/** How to name an entry that no section shows. Empty for one that nobody would miss. */
function missedName(resource: FhirResource): string {
  const { resourceType } = resource
  if (resourceType === 'Device') return conceptText(resource.type)
  if (resourceType === 'Goal') return conceptText(resource.description)
  // The results of a report are observations of their own. One without any may be a letter or an image.
  const isReport = resourceType === 'DiagnosticReport' && !resource.conclusion
  if (resourceType === 'List' || (isReport && objectsOf(resource.result).length > 0)) return ''
  type Named = Partial<Record<'code' | 'vaccineCode' | 'medicationCodeableConcept', CodeableConcept>>
  const { code, vaccineCode, medicationCodeableConcept } = resource as Named
  const name =
    conceptText(code ?? vaccineCode ?? medicationCodeableConcept) ||
    ('medicationReference' in resource ? trimmed(resource.medicationReference?.display) : '')
  return name && isForbidden(resource) ? `Do not: ${name}` : name
}

/** Takes any value and never fails: a resource that can't be shown gets a diagnostic. */
export function fhirBundleToSections(
  bundle: unknown,
  { showCustomSections = true } = {},
): PrescriptionConversion {
  const resources = resourcesOf(bundle)
  const header = readPrescriptionHeader(resources)
  const sections = letterSections(resources)
  const names = bundledNames(bundle)
  const found = nothingCollected()
  const specialties = practitionerSpecialties(resources)
  const collectors = collectorsInto(found, {
    prescribedOn: header.date,
    specialties,
    names,
    showCustomSections,
  })

  const notShown = new Set<string>()
  /** The ids of the resources that no section shows, other than withdrawn ones. */
  const unread = new Set<string | undefined>()
  function miss(resource: FhirResource): void {
    const name = missedName(resource)
    if (name) notShown.add(name)
  }

  function collect(resource: FhirResource): string | undefined {
    try {
      const { resourceType, id = '' } = resource
      const section = sections.get(`${resourceType}/${id}`) ?? sections.get(`urn:uuid:${id}`)
      const bucket = classifyResource(resource, sectionCodeOf(section))
      // The classification has matched the resource's type to the bucket.
      if (typeof bucket === 'string') {
        const reason = collectors[bucket](
          withContext(resource, trimmed(section?.title), header.date, names) as never,
        )
        if (reason || bucket === 'header') unread.add(id)
        return reason
      }
      if (bucket.isWithdrawn) return bucket.reason
      unread.add(id)
      miss(resource)
      return bucket.reason
    } catch (error) {
      miss(resource)
      return `could not be read: ${errorText(error)}`
    }
  }

  const diagnostics: ConversionDiagnostic[] = []
  for (const resource of resources) {
    const reason = collect(resource)
    if (reason) diagnostics.push({ resourceType: resource.resourceType, id: resource.id ?? null, reason })
  }
  const letters = resources.filter((resource) => resource.resourceType === 'Composition')
  found.surveyNotes.unshift(...letters.flatMap((letter) => toWrittenSections(letter, unread)))
  return { header, sections: buildSections(found), notShown: [...notShown], diagnostics }
}
