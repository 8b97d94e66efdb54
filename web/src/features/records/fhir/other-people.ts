// Names whom an entry is about if that isn't the patient, such as the baby in its mother's record.
import type { FhirResource, Patient, Reference } from 'fhir/r4'
import { withQualifiedName, type BundledNames } from './referred-names'
import { idIn, joinFilled, listOf, objectsOf, trimmed } from './values/plain'

/**
 * The fields that can point to a person, whatever the resource type. Resources use either
 * `subject` or `patient`, and many have neither.
 */
type Entry = { subject?: Reference; patient?: Reference; focus?: Reference[] }

function nameOf({ name }: Patient): string {
  const { text, given, family } = objectsOf(name)[0] ?? {}
  return trimmed(text) || joinFilled([...listOf(given), family], ' ') || 'Another person'
}

/** A hospital may list the patient twice. */
const isSamePerson = (a: Patient, b: Patient) =>
  nameOf(a) === nameOf(b) || Boolean(a.birthDate && a.birthDate === b.birthDate)

/**
 * Returns one entry for each resource, in the same order. Only a person who is in the bundle as a
 * Patient can be recognised as somebody else.
 */
export function nameOtherPeople(resources: FhirResource[], names: BundledNames): FhirResource[] {
  const people = resources.filter((one) => one.resourceType === 'Patient')
  const personOf = (reference: Reference | undefined) =>
    people.find(({ id }) => id && id === idIn(reference?.reference))
  const letter = resources.find((one) => one.resourceType === 'Composition')
  // The record belongs to the subject of the letter. Without a letter, or if its subject isn't in
  // the bundle, the first Patient is taken.
  const patient = personOf(letter?.subject) ?? people[0]

  return resources.map((one) => {
    const { subject, patient: owner, focus } = one as Entry
    const person = personOf(subject ?? owner)
    const other = person && patient && !isSamePerson(person, patient) ? nameOf(person) : ''
    // A focus that is the patient adds nothing. Any other is kept and named by its display text,
    // even if it leads to no Patient here.
    const parts = objectsOf(focus).filter((part) => !patient || personOf(part) !== patient)
    const whose = joinFilled([other, ...parts.map(({ display }) => trimmed(display))], ', ')
    return withQualifiedName(one, whose, names)
  })
}
