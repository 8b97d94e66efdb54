// Names the section of a letter that an entry is from, where that changes its meaning.
import type { Composition, CompositionSection, FhirResource } from 'fhir/r4'
import { withQualifiedName, type BundledNames } from './referred-names'
import { idIn, objectsOf, trimmed } from './values/plain'

/** The titles of the sections, by the id of each entry. */
const titlesByEntry = ({ section }: Composition | CompositionSection): [id: string, title: string][] =>
  objectsOf(section).flatMap((one) => [
    ...objectsOf(one.entry).map(({ reference }): [string, string] => [idIn(reference), trimmed(one.title)]),
    ...titlesByEntry(one),
  ])

/**
 * What was "Diagnosis on admission" may have been ruled out since, and "Treatment given" is not for home. `kindOf` says
 * which entries will stand in one list.
 */
export function nameLetterSections(
  resources: FhirResource[],
  names: BundledNames,
  kindOf: (resource: FhirResource) => unknown,
): FhirResource[] {
  const titles = new Map(
    resources.flatMap((one) => (one.resourceType === 'Composition' ? titlesByEntry(one) : [])),
  )
  const titleOf = ({ id = '' }: FhirResource) => titles.get(id) ?? ''
  return ['diagnosis', 'medications', 'currentMedications'].reduce((all, kind) => {
    const isOfKind = (one: FhirResource) => kindOf(one) === kind
    const used = new Set(all.filter(isOfKind).map(titleOf).filter(Boolean))
    return used.size > 1
      ? all.map((one) => (isOfKind(one) ? withQualifiedName(one, titleOf(one), names) : one))
      : all
  }, resources)
}
