/*
 * Fetches property groups for symptom or diagnosis codes and turns each named group into a
 * sub-label, whose shape follows the group's type.
 */
import { fieldText, recordsOf, type OutsideRecord } from '@common/outside-data.ts'
import { fetchProperties, signedInDoctorId } from '../../catalogue'
import { subLabelSlug, type SubLabel } from './sub-labels'

/** The catalogue's property groups for coded entries, as sub-labels. Empty when the call fails. */
export async function loadPropertyGroups(codes: { symptoms?: string[]; diagnoses?: string[] }) {
  const result = await fetchProperties({ ...codes, docid: signedInDoctorId() })
  if (!result.ok) return []
  // A missing or non-numeric order counts as 0, so such a group comes before those numbered from
  // 1. Equal orders keep the sequence received.
  const orderOf = (group: OutsideRecord) => Number(group.order) || 0
  return result.data
    .flatMap(({ propertyGroup }) => recordsOf(propertyGroup))
    .filter(({ name }) => fieldText(name))
    .sort((a, b) => orderOf(a) - orderOf(b))
    .map(propertyGroupToSubLabel)
}

function propertyGroupToSubLabel(group: OutsideRecord): SubLabel {
  const label = fieldText(group.name)
  const freeText = { key: subLabelSlug(label), label, values: [] }
  const properties = recordsOf(group.properties)
  // A radio group offers fixed values and a prefix-suggest group offers units. Other types stay
  // free text.
  if (group.type === 'radio') return { ...freeText, values: properties.map(({ name }) => fieldText(name)) }
  if (group.type !== 'prefix-suggest') return freeText
  // Without a plural name, the singular serves for both.
  const units = properties.map(({ name, name_p }) => ({
    singular: fieldText(name),
    plural: fieldText(name_p) || fieldText(name),
  }))
  return { ...freeText, units }
}
