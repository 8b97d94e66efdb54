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

/** What a letter lists under several titles: a diagnosis on admission may have been ruled out by the discharge. */
const LISTED: unknown[] = [
  'diagnosis',
  'medications',
  'currentMedications',
  'labInvestigations',
  'procedures',
]

/** Such as "Family history" over a diagnosis, or "Discontinued medications". */
const CHANGES_MEANING = /\b(family|ruled out|stopped|discontinued)\b/i

/** `kindOf` says which entries will stand in one list. */
export function nameLetterSections(
  resources: FhirResource[],
  names: BundledNames,
  kindOf: (resource: FhirResource) => unknown,
): FhirResource[] {
  const roles = new Map(resources.flatMap(rolesOf))
  const entries = resources.map((resource) => {
    const kind = kindOf(resource)
    // Of measurements, only those of one name need it: the pulse on admission, and at discharge
    const measured = resource.resourceType === 'Observation' ? conceptText(resource.code) : ''
    const list = LISTED.includes(kind) || measured ? `${String(kind)} ${measured}` : ''
    return { resource, list, role: roles.get(resource.id ?? '') ?? '' }
  })
  const rolesByList = new Map<string, Set<string>>()
  for (const { list, role } of entries)
    if (list && role) rolesByList.set(list, (rolesByList.get(list) ?? new Set()).add(role))

  return entries.map(({ resource, list, role }) => {
    const isOfSeveral = (rolesByList.get(list)?.size ?? 0) > 1
    return isOfSeveral || CHANGES_MEANING.test(role) ? withQualifiedName(resource, role, names) : resource
  })
}
