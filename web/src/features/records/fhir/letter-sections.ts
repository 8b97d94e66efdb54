// Names the section of a letter that an entry is from, or its role in the stay, where that changes its meaning.
import type { Composition, CompositionSection, FhirResource } from 'fhir/r4'
import { withQualifiedName, type BundledNames } from './referred-names'
import { conceptText } from './values/concepts'
import { idIn, objectsOf, trimmed } from './values/plain'

/** The titles of the sections, by the id of each entry. */
const titlesByEntry = ({ section }: Composition | CompositionSection): [id: string, title: string][] =>
  objectsOf(section).flatMap((one) => [
    ...objectsOf(one.entry).map(({ reference }): [string, string] => [idIn(reference), trimmed(one.title)]),
    ...titlesByEntry(one),
  ])

function rolesOf(resource: FhirResource): [id: string, role: string][] {
  if (resource.resourceType === 'Composition') return titlesByEntry(resource)
  if (resource.resourceType !== 'Encounter') return []
  const roles = objectsOf(resource.diagnosis).filter(({ use }) => conceptText(use))
  return roles.map(({ condition, use }) => [idIn(condition?.reference), conceptText(use)])
}

/**
 * What was "Diagnosis on admission" may have been ruled out since, "Treatment given" is not for home, and an illness of the
 * "Family history" is a relative's. `kindOf` says which entries will stand in one list.
 */
export function nameLetterSections(
  resources: FhirResource[],
  names: BundledNames,
  kindOf: (resource: FhirResource) => unknown,
): FhirResource[] {
  const roles = new Map(resources.flatMap(rolesOf))
  const roleOf = ({ id = '' }: FhirResource) => roles.get(id) ?? ''
  const rolesByKind = new Map<unknown, Set<string>>(
    ['diagnosis', 'medications', 'currentMedications'].map((kind) => {
      const listed = resources.filter((one) => kindOf(one) === kind)
      return [kind, new Set(listed.map(roleOf).filter(Boolean))]
    }),
  )
  return resources.map((one) => {
    const isOfSeveral = (rolesByKind.get(kindOf(one))?.size ?? 0) > 1
    const isRelatives = one.resourceType === 'Condition' && /\bfamily\b/i.test(roleOf(one))
    return isOfSeveral || isRelatives ? withQualifiedName(one, roleOf(one), names) : one
  })
}
