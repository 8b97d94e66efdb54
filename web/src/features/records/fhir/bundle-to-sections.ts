import type { Bundle, BundleEntry, FhirResource } from 'fhir/r4'
import { errorText } from '@common/error-text.ts'
import { buildSections } from './build-sections'
import { classifyResource } from './classify'
import { collectorsInto, nothingCollected } from './collect'
import { compositionSectionCodes, practitionerSpecialties, readPrescriptionHeader } from './header'
import { nameLetterSections } from './letter-sections'
import { missedName } from './missed-name'
import { nameOtherPeople } from './other-people'
import { toWrittenSections } from './readers/observations'
import { bundledNames } from './referred-names'
import { withReportDetails } from './reports'
import { stripHtmlDeep } from './text/html'
import { tellResultsApart } from './told-apart'
import type { ConversionDiagnostic, PrescriptionConversion } from './types'
import { idIn, objectsOf } from './values/plain'
import { withVisitDates } from './visits'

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

/** Takes any value and never fails: a resource that can't be shown gets a diagnostic. */
export function fhirBundleToSections(
  bundle: unknown,
  { showCustomSections = true } = {},
): PrescriptionConversion {
  const names = bundledNames(bundle)
  const entries = tellResultsApart(
    nameOtherPeople(withVisitDates(withReportDetails(resourcesOf(bundle))), names),
  )
  const sectionCodes = compositionSectionCodes(entries)
  const classify = (resource: FhirResource) => {
    const { resourceType, id = '' } = resource
    const sectionCode = sectionCodes.get(`${resourceType}/${id}`) ?? sectionCodes.get(`urn:uuid:${id}`)
    return classifyResource(resource, sectionCode)
  }
  const resources = nameLetterSections(entries, names, classify)
  const header = readPrescriptionHeader(resources)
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
    const name = missedName(resource, names)
    if (name) notShown.add(name)
  }

  function collect(resource: FhirResource): string | undefined {
    try {
      const { id = '' } = resource
      const bucket = classify(resource)
      // The classification has matched the resource's type to the bucket.
      if (typeof bucket === 'string') {
        const reason = collectors[bucket](resource as never)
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
