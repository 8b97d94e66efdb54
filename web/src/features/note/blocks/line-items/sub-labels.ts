import { titleCaseKey } from '../title-case-key'

/** A detail that a line item can carry, such as its severity. Without values and units it is free text. */
export interface SubLabel {
  key: string
  label: string
  values: readonly string[]
  units?: readonly { singular: string; plural: string }[]
  /** Several values may be given, separated by commas. */
  multi?: boolean
}

export function subLabelSlug(label: string): string {
  return label
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '_')
    .replace(/^[^a-z]+|_$/g, '')
}

export function subLabelLabel(key: string, subLabels: readonly SubLabel[] = []): string {
  return subLabels.find((subLabel) => subLabel.key === key)?.label ?? titleCaseKey(key)
}

export function mergeSubLabels(first: readonly SubLabel[], second: readonly SubLabel[]): SubLabel[] {
  return [...first, ...second.filter(({ key }) => !first.some((subLabel) => subLabel.key === key))]
}

export function findSubLabel(text: string, subLabels: readonly SubLabel[]): SubLabel | undefined {
  const slug = subLabelSlug(text)
  const wanted = text.trim().toLowerCase()
  return subLabels.find(({ key, label }) => key === slug || label.toLowerCase() === wanted)
}

const LENGTH = String.raw`\d[\d.\u2013-]* ?(?:h(?:ou)?rs?|d(?:ays?)?|w(?:ee)?ks?|months?|y(?:ea)?rs?)`

/** "For 3 days", "2-3 weeks", "since two days" or "2019", but not "since 3 days vomiting", which is another symptom. */
const TIME = new RegExp(
  String.raw`^(?:for |from |x ?)?(${LENGTH}(?: ago| back)?|(?:19|20)\d\d|since (?!(?:last |past )?${LENGTH} ).+)$`,
  'i',
)

/** An answer such as "No" or "-ve" is about the entry before it: never an entry of its own, or the start of a longer word. */
export const isAnswer = (text: string) =>
  /^\s*[NY]\s*$/.test(text) ||
  /^\s*(no|nil|none|yes|absent|negative|positive|[-+\u2212]+( ?ve)?|n\/?[ak])\s*$/i.test(text)

/** The label and value of a detail that was typed without its label, such as "mild" or "for 3 days". */
export function detailOf(text: string, subLabels: readonly SubLabel[]): [string, string] | undefined {
  const typed = text.trim()
  const isTyped = (value: string) => value.toLowerCase() === typed.toLowerCase()
  // "Burning pain" may be a symptom of its own
  const known = subLabels.find(({ key, values }) => key !== 'type_of_pain' && values.some(isTyped))
  if (known) return [known.label, typed]
  if (isAnswer(typed)) return [detailLabel(''), typed]
  const since = subLabels.find(({ key }) => key === 'since' || key === 'duration')
  const [, time] = TIME.exec(typed) ?? []
  return since && time
    ? [since.label, since.key === 'since' ? time.replace(/^since /i, '') : time]
    : undefined
}

/** A detail whose label was left blank is a note. Every form of the text names it so, and none drops it. */
export const detailLabel = (label: string) => label.trim() || 'Note'

/** One detail in a line of text. An Urdu value keeps its own direction: "101 °F" would be torn apart beside the label. */
export function shownDetail(label: string, value: string): string {
  const isRightToLeft = /[\u0590-\u08ff]/.test(value)
  return value && `${detailLabel(label)}: ${isRightToLeft ? `\u2068${value}\u2069` : value}`
}
