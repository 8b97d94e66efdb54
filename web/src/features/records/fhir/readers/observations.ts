// Symptoms, findings, habits and free text. Each reader returns null for a resource without a name.
import type { Composition, CompositionSection, Condition, Observation } from 'fhir/r4'
import { addTableDelimiterRows } from '../text/markdown-repairs'
import type { LabelledValue, SectionRow, SurveyNote, SymptomItem } from '../types'
import {
  allCodings,
  annotationText,
  atSite,
  codingsOf,
  conceptCodes,
  conceptDisplay,
  conceptText,
  firstCodeOf,
  mdbCodeOf,
  qualified,
} from '../values/concepts'
import { observedText } from '../values/observed-value'
import { filledFields, idIn, joinFilled, objectsOf, trimmed } from '../values/plain'
import { effectiveDateOf, onsetText } from '../values/since'

/**
 * The doubled codes share the label of the single ones, so "HH" also reads "High". For a code that
 * isn't here, interpretationText falls back to the text of the first interpretation.
 */
const INTERPRETATION_LABELS = new Map([
  ['H', 'High'],
  ['HH', 'High'],
  ['L', 'Low'],
  ['LL', 'Low'],
  ['A', 'Abnormal'],
  ['AA', 'Abnormal'],
  ['N', 'Normal'],
  ['NEG', 'Negative'],
  ['POS', 'Positive'],
  ['ND', 'Not detected'],
  ['DET', 'Detected'],
  ['S', 'Susceptible'],
  ['I', 'Intermediate'],
  ['R', 'Resistant'],
])

/**
 * Only codes that can be the status of a finding. "H" or "R" is left out, so such a finding gets
 * its status from its value.
 */
const INTERPRETATION_PRESENCE = new Map([
  ['POS', 'present'],
  ['DET', 'present'],
  ['NEG', 'absent'],
  ['ND', 'absent'],
  ['A', 'abnormal'],
  ['N', 'normal'],
])

/**
 * Just the one field, so that a component can be passed as well as a whole observation.
 */
type Interpreted = Pick<Observation, 'interpretation'>

/** The label of the first code that has one. */
const interpretationIn = (labels: Map<string, string>, { interpretation }: Interpreted) =>
  allCodings(interpretation)
    .map(({ code = '' }) => labels.get(code))
    .find(Boolean)

/** Such as "High" or "Resistant". */
export const interpretationText = (source: Interpreted): string =>
  interpretationIn(INTERPRETATION_LABELS, source) ?? conceptText(source.interpretation?.[0])

/**
 * Matches only if it is the whole text. "No" and "not seen" say absent, but "No change" doesn't.
 */
const SAYS_ABSENT = /^(no|none|nil|absent|negative|not (present|detected|seen|found)|denied|denies)$/i

/**
 * Either the code or the words are enough: an interpretation "NEG", a value such as "Nil", or an
 * interpretation given as the text "Negative".
 */
const isAbsent = (observation: Observation): boolean =>
  interpretationIn(INTERPRETATION_PRESENCE, observation) === 'absent' ||
  [observedText(observation), conceptText(observation.interpretation?.[0])].some((text) =>
    SAYS_ABSENT.test(text),
  )

export const fieldText = ({ label, value }: LabelledValue): string => (label ? `${label}: ${value}` : value)

/**
 * A Condition has no components, so it gives an empty list. That lets the symptom reader pass
 * either type.
 */
export function componentFields(resource: Observation | Condition): LabelledValue[] {
  if (resource.resourceType !== 'Observation') return []
  return objectsOf(resource.component).flatMap((component) => {
    const label = conceptText(component.code)
    const observed = observedText(component) || conceptText(component.dataAbsentReason)
    const interpretation = interpretationText(component)
    // A component with the value "140" and the code "H" gives "140 (High)". With only one of the
    // two, that one is the value.
    const value = observed && interpretation ? `${observed} (${interpretation})` : observed || interpretation
    if (label && value) return { label, value }
    // A lone label or a lone value is returned without a label, so fieldText prints it without a
    // colon. A component with neither disappears.
    return label || value ? { label: '', value: label || value } : []
  })
}

function fieldsWithNote(resource: Observation | Condition): LabelledValue[] {
  // Line breaks become spaces because the fields are later joined into one line with " | ".
  const note = annotationText(resource.note).replace(/\s*\n\s*/g, ' ')
  return [...componentFields(resource), ...(note ? [{ label: 'Note', value: note }] : [])]
}

function findingStatus(observation: Observation): string {
  const { valueString, valueCodeableConcept, valueBoolean, interpretation } = observation
  // Tested by type and not by truth, so that `false` gives "absent" instead of falling through to
  // the texts below.
  if (typeof valueBoolean === 'boolean') return valueBoolean ? 'present' : 'absent'
  const text = trimmed(valueString) || conceptText(valueCodeableConcept)
  // "Absent" is a status; the capitals of "Grade III" or "R > L" have a meaning.
  return (
    (/.[A-Z]/.test(text) ? text : text.toLowerCase()) ||
    observedText(observation) ||
    conceptText(interpretation?.[0]).toLowerCase() ||
    conceptText(observation.dataAbsentReason).toLowerCase()
  )
}

/**
 * A finding has a status and a detail. If the interpretation gives the status, the value moves to
 * the detail: code "A" with "Swollen" gives "abnormal" and "Swollen". Otherwise the value itself
 * is the status and isn't repeated.
 */
export function toExaminationRow(observation: Observation): SectionRow | null {
  const concept = atSite(observation.code, observation.bodySite)
  const finding = conceptText(concept)
  if (!finding) return null
  const value = observedText(observation)
  // Words that say absent take precedence over the code. Otherwise a value "Absent" with the code
  // "N" would have the status "normal".
  const interpreted = SAYS_ABSENT.test(value)
    ? undefined
    : interpretationIn(INTERPRETATION_PRESENCE, observation)
  // Used only if there are components, and then it already includes the note. Without components
  // the note is added alone and keeps its line breaks.
  const details = fieldsWithNote(observation).map(fieldText).join(' | ')
  return {
    finding,
    status: interpreted ?? findingStatus(observation),
    detail: joinFilled(
      [
        interpreted && value,
        componentFields(observation).length > 0 ? details : annotationText(observation.note),
      ],
      ' | ',
    ),
    ...filledFields({ since: effectiveDateOf(observation) }),
    finding_id: mdbCodeOf(concept),
    ...conceptCodes(concept),
  }
}

/** SNOMED's question. Like LOINC's, it has the date of the answer, not of the beginning. */
const SMOKING_BEHAVIOUR = '365981007'

export function toLifestyleRow(observation: Observation): SectionRow | null {
  const condition = conceptText(observation.code)
  if (!condition) return null
  const date = effectiveDateOf(observation)
  // For an answer to a question, the date says when it was asked. It goes into the note as "As of"
  // and `since` stays empty, or the habit would seem to have begun that day.
  const isAnswer = codingsOf(observation.code).some(
    ({ system, code }) => trimmed(system).includes('loinc') || code === SMOKING_BEHAVIOUR,
  )
  return {
    condition,
    category: 'lifestyle_habit',
    // "Smoking" without one would say that the patient smokes
    status: observedText(observation) || conceptText(observation.dataAbsentReason),
    since: isAnswer ? '' : date,
    note: joinFilled([isAnswer && date ? `As of ${date}` : '', annotationText(observation.note)], '\n'),
    ...conceptCodes(observation.code),
  }
}

/**
 * Only a state that changes the meaning of the name is returned. An active symptom gives an empty
 * text, since being listed already says so.
 */
function symptomState(resource: Observation | Condition): string {
  if (resource.resourceType === 'Observation') return isAbsent(resource) ? 'absent' : ''
  if (firstCodeOf(resource.verificationStatus) === 'refuted') return 'absent'
  const clinical = firstCodeOf(resource.clinicalStatus)
  return ['inactive', 'remission', 'resolved'].includes(clinical) ? clinical : ''
}

function symptomQualifier(resource: Observation | Condition): string {
  if (resource.resourceType === 'Condition') return conceptText(resource.severity)
  // An absent symptom has that in its name through symptomState, and a plain `true` only confirms
  // the name. Neither is a severity.
  return isAbsent(resource) || resource.valueBoolean ? '' : observedText(resource)
}

export function toSymptomItem(resource: Observation | Condition): SymptomItem | null {
  // The state is joined to the concept before the name is read, so the name, the item text and the
  // entry all carry it.
  const concept = qualified(atSite(resource.code, resource.bodySite), symptomState(resource))
  const name = conceptText(concept)
  if (!name) return null
  const qualifier = symptomQualifier(resource)
  const since = resource.resourceType === 'Condition' ? onsetText(resource) : effectiveDateOf(resource)
  // The start comes first, then the components, then the note. The item text and the attributes of
  // the entry both use this order.
  const details = [...(since ? [{ label: 'Since', value: since }] : []), ...fieldsWithNote(resource)]
  const lead = qualifier ? `${name} (${qualifier})` : name
  // A severe fever with a note may read "Fever (severe) — Note: at night", where the lead is
  // "Fever (severe)". Without details the lead is null, because the item would be the same text.
  return {
    item: joinFilled([lead, details.map(fieldText).join(' | ')], ' — '),
    codes: conceptCodes(concept),
    lead: details.length > 0 ? lead : null,
    entry: {
      name,
      attributes: [...(qualifier ? [{ label: 'Severity', value: qualifier }] : []), ...details],
    },
  }
}

/** Null without text or a score; the name is optional here. */
export function toSurveyNote(observation: Observation): SurveyNote | null {
  // The value and each component have a line of their own, which keeps a Markdown text in the
  // value apart from the scores that follow.
  const text = joinFilled([observedText(observation), ...componentFields(observation).map(fieldText)], '\n')
  if (!text) return null
  return { title: conceptDisplay(observation.code) || 'Notes', markdown: addTableDelimiterRows(text) }
}

/** The sections of a letter whose text is all there is of them. A scan, for example, can't be shown here. */
export const toWrittenSections = (
  { section }: Composition | CompositionSection,
  unread: Set<string | undefined>,
): SurveyNote[] =>
  objectsOf(section).flatMap((one) => {
    const ids = objectsOf(one.entry).map(({ reference }) => idIn(reference))
    // The text is used only if every entry of the section is unread; a single one that was read is
    // enough to leave it out, as it would repeat that entry. A section without entries passes,
    // since `every` is true for an empty list.
    const written = ids.every((id) => unread.has(id)) ? trimmed(one.text?.div) : ''
    const own = { title: trimmed(one.title) || 'Notes', markdown: addTableDelimiterRows(written) }
    // Subsections are judged on their own, so they can appear even if the section around them is
    // left out. They follow it in the order of the letter.
    return [...(written ? [own] : []), ...toWrittenSections(one, unread)]
  })
