// Each reader returns null for a resource without a name.
import type { Condition, Observation, ObservationReferenceRange } from 'fhir/r4'
import { addTableDelimiterRows } from '../text/markdown-repairs'
import type { LabelledValue, SectionRow, SurveyNote, SymptomItem } from '../types'
import {
  annotationText,
  codingsOf,
  conceptCodes,
  conceptDisplay,
  mdbCodeOf,
  quantityText,
  quantityUnit,
  quantityValue,
} from '../values/concepts'
import { formatFhirDate } from '../values/dates'
import { filledFields, joinFilled, objectsOf, trimmed } from '../values/plain'

const INTERPRETATION_PRESENCE = new Map([
  ['POS', 'present'],
  ['NEG', 'absent'],
  ['A', 'abnormal'],
  ['N', 'normal'],
])

const INTERPRETATION_LABELS = new Map([
  ['H', 'High'],
  ['HH', 'High'],
  ['L', 'Low'],
  ['LL', 'Low'],
  ['A', 'Abnormal'],
  ['AA', 'Abnormal'],
  ['N', 'Normal'],
])

export const effectiveDateOf = (resource: object): string =>
  'effectiveDateTime' in resource ? formatFhirDate(resource.effectiveDateTime) : ''

const valueText = ({ valueString, valueCodeableConcept }: Observation) =>
  trimmed(valueString) || conceptDisplay(valueCodeableConcept)

const interpretationCode = ({ interpretation }: Observation) => codingsOf(interpretation?.[0])[0]?.code ?? ''

export const fieldText = ({ label, value }: LabelledValue): string => (label ? `${label}: ${value}` : value)

function componentFields(resource: Observation | Condition): LabelledValue[] {
  if (resource.resourceType !== 'Observation') return []
  return objectsOf(resource.component).flatMap((component) => {
    const label = conceptDisplay(component.code)
    const value =
      trimmed(component.valueString) ||
      quantityText(component.valueQuantity) ||
      conceptDisplay(component.valueCodeableConcept)
    if (label && value) return { label, value }
    return label || value ? { label: '', value: label || value } : []
  })
}

function fieldsWithNote(resource: Observation | Condition): LabelledValue[] {
  const note = annotationText(resource.note).replace(/\s*\n\s*/g, ' ')
  return [...componentFields(resource), ...(note ? [{ label: 'Note', value: note }] : [])]
}

export function toVitalRow(observation: Observation): SectionRow | null {
  const vital_name = conceptDisplay(observation.code)
  if (!vital_name) return null
  const ofComponents = objectsOf(observation.component)
    .map(({ valueQuantity }) => valueQuantity)
    .filter(quantityValue)
  const quantities = ofComponents.length > 0 ? ofComponents : [observation.valueQuantity]
  return {
    vital_name,
    value: quantities.map(quantityValue).join('/') || valueText(observation),
    unit: quantityUnit(quantities[0]),
    normal_range: '',
    notes: annotationText(observation.note),
    ...conceptCodes(observation.code),
  }
}

export function toExaminationRow(observation: Observation): SectionRow | null {
  const finding = conceptDisplay(observation.code)
  if (!finding) return null
  return {
    finding,
    status:
      INTERPRETATION_PRESENCE.get(interpretationCode(observation)) ??
      trimmed(observation.valueString).toLowerCase(),
    detail:
      componentFields(observation).length > 0
        ? fieldsWithNote(observation).map(fieldText).join(' | ')
        : annotationText(observation.note),
    ...filledFields({ since: effectiveDateOf(observation) }),
    finding_id: mdbCodeOf(observation.code),
    ...conceptCodes(observation.code),
  }
}

export function toLifestyleRow(observation: Observation): SectionRow | null {
  const condition = conceptDisplay(observation.code)
  if (!condition) return null
  return {
    condition,
    category: 'lifestyle_habit',
    status: valueText(observation),
    since: effectiveDateOf(observation),
    note: annotationText(observation.note),
    ...conceptCodes(observation.code),
  }
}

function rangeText(range: ObservationReferenceRange | undefined): string {
  const [low, high] = [quantityValue(range?.low), quantityValue(range?.high)]
  if (low && high) return `${low} - ${high}`
  return trimmed(range?.text) || (low && `> ${low}`) || (high && `< ${high}`)
}

/** Also null without a value. */
export function toLabResultRow(observation: Observation): SectionRow | null {
  const test_name = conceptDisplay(observation.code)
  const value = quantityValue(observation.valueQuantity) || valueText(observation)
  if (!test_name || !value) return null
  return {
    test_name,
    value,
    unit: quantityUnit(observation.valueQuantity),
    reference_range: rangeText(observation.referenceRange?.[0]),
    out_of_range:
      INTERPRETATION_LABELS.get(interpretationCode(observation)) ??
      conceptDisplay(observation.interpretation?.[0]),
    remark: annotationText(observation.note),
    ...filledFields({ date: effectiveDateOf(observation) }),
    nalvoId: mdbCodeOf(observation.code),
    ...conceptCodes(observation.code),
  }
}

export function toSymptomItem(resource: Observation | Condition): SymptomItem | null {
  const name = conceptDisplay(resource.code)
  if (!name) return null
  const qualifier =
    resource.resourceType === 'Condition' ? conceptDisplay(resource.severity) : valueText(resource)
  const since = effectiveDateOf(resource)
  const details = [...(since ? [{ label: 'Since', value: since }] : []), ...fieldsWithNote(resource)]
  const lead = qualifier ? `${name} (${qualifier})` : name
  return {
    item: joinFilled([lead, details.map(fieldText).join(' | ')], ' — '),
    codes: conceptCodes(resource.code),
    lead: details.length > 0 ? lead : null,
    entry: {
      name,
      attributes: [...(qualifier ? [{ label: 'Severity', value: qualifier }] : []), ...details],
    },
  }
}

/** Null without text; the name is optional here. */
export function toSurveyNote(observation: Observation): SurveyNote | null {
  const text = trimmed(observation.valueString)
  if (!text) return null
  return { title: conceptDisplay(observation.code) || 'Notes', markdown: addTableDelimiterRows(text) }
}
