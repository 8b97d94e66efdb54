import type { CarePlan, CarePlanActivity } from 'fhir/r4'
import { isRecord } from '@common/is-record.ts'
import { parseJson } from '@common/parse-json.ts'
import type { KeyValueItem } from '../types'
import { conceptText } from '../values/concepts'
import { objectsOf, trimmed } from '../values/plain'

const PENDING_STATUS: (string | undefined)[] = [
  'not-started',
  'scheduled',
  'in-progress',
  'unknown',
  undefined,
]

function activityText({ detail }: CarePlanActivity): string {
  const text = trimmed(detail?.description) || conceptText(detail?.code)
  if (!text || !PENDING_STATUS.includes(detail?.status)) return ''
  return detail?.doNotPerform ? `Do not: ${text}` : text
}

/** A hospital's plan may have its advice in the activities and notes, or only in the text for display. */
export function planTexts({ description, title, activity, note, text }: CarePlan): string[] {
  const notes = objectsOf(note).map((one) => trimmed(one.text))
  const texts = [trimmed(description) || trimmed(title), ...objectsOf(activity).map(activityText), ...notes]
  if (!activity && !texts.some(Boolean)) texts.push(trimmed(text?.div))
  return [...new Set(texts)].filter(Boolean)
}

export const customSectionTitle = (plan: CarePlan): string =>
  trimmed(plan.title) || trimmed(plan.description) || 'Custom section'

/**
 * A field of a stringified Python dict, such as {'name': 'Crohn's disease', 'value': None}. Quotes inside a
 * value are not always escaped, so a value ends only at a quote before the next key or the closing brace.
 */
const dictFieldPattern = (key: string) =>
  new RegExp(String.raw`['"]${key}['"]\s*:\s*(['"])((?:\\.|[^\\])*?)\1(?=\s*(?:,\s*['"]\w+['"]\s*:|\}))`, 's')

const DICT_NAME_PATTERN = dictFieldPattern('name')
const DICT_VALUE_PATTERN = dictFieldPattern('value')

/** The first group is the opening quote. */
const dictMatchText = (match: RegExpExecArray | null) => match?.[2] ?? ''

const unescapeDictText = (text: string) =>
  text.replace(/\\(['"n])/g, (_, char: string) => (char === 'n' ? '\n' : char)).trim()

function itemFromJson(text: string): KeyValueItem | null {
  const json = parseJson(text)
  if (!isRecord(json) || typeof json.name !== 'string') return null
  const { name, value } = json
  return { key: name.trim(), value: typeof value === 'number' ? String(value) : trimmed(value) }
}

function itemFromDict(text: string): KeyValueItem | null {
  const name = DICT_NAME_PATTERN.exec(text)
  const value = DICT_VALUE_PATTERN.exec(text)
  return name && { key: unescapeDictText(dictMatchText(name)), value: unescapeDictText(dictMatchText(value)) }
}

/** Each note is one item: JSON, a stringified Python dict or plain text. */
export const customSectionItems = (plan: CarePlan): KeyValueItem[] =>
  objectsOf(plan.note)
    .map((note) => trimmed(note.text))
    .map((text) => itemFromJson(text) ?? itemFromDict(text) ?? { key: text, value: '' })
    .filter(({ key, value }) => key || value)
