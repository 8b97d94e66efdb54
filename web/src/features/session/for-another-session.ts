import type { JSONContent } from '@tiptap/core'
import { comparableDay, dayMonthYear, localDayText, startOfDay } from '@common/local-day.ts'
import { fieldText } from '@common/outside-data.ts'
import {
  addDays,
  followUpRemark,
  formatShortDate,
  isoFromInterval,
  labInvestigationTableConfig,
  MEASURED_ON,
  parseIsoDate,
} from '@/features/note/blocks'
import { isOnlySuggested, withResultDates } from '@/features/note/sections'
import { childrenOf, textOf } from './records/merge/nodes'

const withAttrs = (node: JSONContent, attrs: object): JSONContent => ({
  ...node,
  attrs: { ...node.attrs, ...attrs },
})

const withText = (node: JSONContent, text: string): JSONContent => ({
  ...node,
  content: text ? [{ type: 'text', text }] : [],
})

const dayOf = (text: unknown) => parseIsoDate(comparableDay(fieldText(text)))

/** Only a date that has passed is dropped. Today's was for this visit. */
const hasPassed = (day: Date | undefined) => day !== undefined && startOfDay(day) <= startOfDay()

/** "In 3 days" of "In 3 days, fasting". */
const withoutRemark = (interval: string) => interval.replace(/,.*/s, '')

/** Of a pregnancy, such as for a scan at "28 weeks". */
const GESTATION = /^\d\d ?w/i

/** The day of a test. Until it has come, "In 3 months" counts from the earlier visit, or each copy would put it off. */
function dueText(value: unknown, countedOn: string): string {
  const text = fieldText(value)
  const day = dayOf(text)
  if (day) return hasPassed(day) ? '' : text
  const from = GESTATION.test(text) ? undefined : dayOf(countedOn)
  const due = from && parseIsoDate(isoFromInterval('', withoutRemark(text), from))
  return !due || hasPassed(due) ? text : [dayMonthYear(due), followUpRemark(text)].filter(Boolean).join(', ')
}

const withDueDays = (row: JSONContent, change: (text: unknown) => string) => {
  const due = labInvestigationTableConfig.columns.filter(({ isDue }) => isDue)
  return withAttrs(row, Object.fromEntries(due.map(({ key }) => [key, change(row.attrs?.[key])])))
}

const TIMED = /^(since|onset|duration)\b/i

/** Not years: they hardly change between two visits, and may be an age. */
const COUNTED = /(\d ?[dh]|h(ou)?rs?|days?|w(ee)?ks?|m(on)?ths?|morning|afternoon|evening|night|tomorrow)\b/i

/** Not "twice a day" or "at night". */
const RELATIVE = /\b(today|tomorrow|yesterday|ago|back|in \d+)\b/i

const AGE_OR_DATE = /\bage\b|\d{4}\s*$/i

/** "3 days" or "yesterday" with the earlier day on which it was true; other text as it is. */
function withItsDay(text: string, countedOn: string): string {
  const day = dayOf(countedOn)
  if (!day || !COUNTED.test(text) || AGE_OR_DATE.test(text)) return text
  return `${text.trim()} as of ${dayMonthYear(day)}`
}

type Rules = Record<string, (node: JSONContent) => JSONContent>

function apply(rules: Rules, node: JSONContent): JSONContent {
  const changed = rules[node.type ?? '']?.(node) ?? node
  // What the assistant suggested for the earlier consultation would look like a suggestion for this one
  const children = changed.content?.filter((child) => !isOnlySuggested(child))
  return children ? { ...changed, content: children.map((child) => apply(rules, child)) } : changed
}

const withoutSuggestions = (table: JSONContent) => withAttrs(table, { aiSuggestions: [] })

const withoutHeardName = (row: JSONContent) => withAttrs(row, { raw_name: '' })

/** What no longer holds in a later session, by node type. `day` is the earlier one's, or empty if that was today. */
const laterRules = (day: string): Rules => ({
  medicationTable: withoutSuggestions,
  labInvestigationTable: withoutSuggestions,
  medicationRow(row) {
    // The clinic's system may give the last day of a course: "until 05 Mar 2026"
    const lastDay = dayOf(fieldText(row.attrs?.duration).replace(/^until /i, ''))
    return withAttrs(row, { raw_name: '', ...(hasPassed(lastDay) && { duration: '' }) })
  },
  referralRow: withoutHeardName,
  // No one may take vitals and lab results for today's
  vitalRow(row) {
    const notes = fieldText(row.attrs?.notes)
    // It may have been copied before
    if (!day || !row.attrs?.value || MEASURED_ON.test(notes)) return row
    return withAttrs(row, { notes: [notes, day].filter(Boolean).join('; ') })
  },
  labResultTable: (table) => (day ? withResultDates(table, day) : table),
  labInvestigationRow: (row) => withDueDays(row, (text) => dueText(text, day)),
  procedureRow(row) {
    const timing = fieldText(row.attrs?.timing)
    return RELATIVE.test(timing) ? withAttrs(row, { timing: withItsDay(timing, day) }) : row
  },
  lineItemAttribute(attribute) {
    const [label, value] = childrenOf(attribute)
    if (!label || !value || !TIMED.test(textOf(label))) return attribute
    const dated = withItsDay(textOf(value), day)
    return dated === textOf(value) ? attribute : { ...attribute, content: [label, withText(value, dated)] }
  },
  // The interval, such as "30 days", counted from the earlier day. A remark after it is kept
  followUpDateRow(row) {
    const [date, interval] = childrenOf(row)
    if (!row.attrs?.isoDate || !date || !interval) return row
    const remark = withText(interval, followUpRemark(textOf(interval)))
    const due = parseIsoDate(fieldText(row.attrs.isoDate))
    // Who comes up to two days early is here for that appointment
    return hasPassed(due && day ? addDays(due, -2) : due)
      ? { ...withAttrs(row, { isoDate: '' }), content: [withText(date, ''), remark] }
      : { ...row, content: [date, remark] }
  },
})

/** Empty for today. `date` is a note's, as it is shown. */
export const unlessToday = (date: string) => (comparableDay(date) === localDayText(new Date()) ? '' : date)

/** Adapts a part of a note to a later session. `date` is the note's, as it is shown. */
export const forAnotherSession = (node: JSONContent, date = ''): JSONContent =>
  apply(laterRules(unlessToday(date)), node)

const asItIs = (row: JSONContent) => row

/** For text that is copied with the keyboard, perhaps into a letter: a day that has passed is still part of it. */
export const withDays = (node: JSONContent, date = ''): JSONContent =>
  apply(
    {
      ...laterRules(unlessToday(date)),
      medicationRow: withoutHeardName,
      followUpDateRow: asItIs,
      labInvestigationRow: asItIs,
    },
    node,
  )

const noReading = {
  value: '',
  date: '',
  out_of_range: '',
  customFields: {},
  trend: [],
  pendingConflict: null,
}

/** "After 5 Days" counts from today. A date without an interval was the other patient's appointment. */
function recountedFollowUp(row: JSONContent): JSONContent {
  const [date, interval] = childrenOf(row)
  const earlier = fieldText(row.attrs?.isoDate)
  if (!date || !interval || !earlier) return row
  const isoDate = isoFromInterval(earlier, withoutRemark(textOf(interval)))
  const day = parseIsoDate(isoDate)
  return {
    ...withAttrs(row, { isoDate }),
    content: [withText(date, day ? formatShortDate(day) : ''), interval],
  }
}

/** Adapts a note that may be another patient's. Of vitals and lab results it keeps what a blank form would say. */
export const forAnyPatient = (note: JSONContent): JSONContent =>
  apply(
    {
      ...laterRules(''),
      followUpDateRow: recountedFollowUp,
      vitalRow: (row) => withAttrs(row, { value: '', notes: '' }),
      labResultRow: (row) => withAttrs(row, noReading),
      // "Consent taken" was ticked for the other patient
      taskItem: (item) => withAttrs(item, { checked: false }),
      labInvestigationRow: (row) => withDueDays(row, (text) => (dayOf(text) ? '' : fieldText(text))),
    },
    note,
  )
