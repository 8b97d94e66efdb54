import type { JSONContent } from '@tiptap/core'
import { comparableDay, localDayText, SHORT_MONTHS, startOfDay } from '@common/local-day.ts'
import { fieldText } from '@common/outside-data.ts'
import { addDays, addMonths, followUpRemark, MEASURED_ON, parseIsoDate } from '@/features/note/blocks'
import { withResultDates } from '@/features/note/sections'
import { childrenOf, textOf } from './records/merge/nodes'

const withText = (node: JSONContent, text: string): JSONContent => ({
  ...node,
  content: text ? [{ type: 'text', text }] : [],
})

const dayOf = (text: unknown) => parseIsoDate(comparableDay(fieldText(text)))

/** The day of a test, unless it has passed. */
function dueText(text: unknown): string {
  const day = dayOf(text)
  return day && day < startOfDay() ? '' : fieldText(text)
}

/**
 * Replaces "5 days", counted on an earlier day, by the date on which they began. Years stay: they hardly change between two
 * visits, and may be an age.
 */
function sinceDate(value: JSONContent, countedOn: string): JSONContent {
  const [, count, unit] = /^(\d{1,3}) (day|week|month)s?$/.exec(textOf(value).trim().toLowerCase()) ?? []
  const day = dayOf(countedOn)
  if (!count || !day) return value
  const start =
    unit === 'month'
      ? addMonths(day, -Number(count))
      : addDays(day, -Number(count) * (unit === 'week' ? 7 : 1))
  const month = `${SHORT_MONTHS[start.getMonth()]} ${start.getFullYear()}`
  return withText(value, unit === 'month' ? month : `${String(start.getDate()).padStart(2, '0')} ${month}`)
}

/** Adapts a part of a note to a later session. `date` is the note's, as it is shown. */
export const forAnotherSession = (node: JSONContent, date = ''): JSONContent =>
  adapt(node, comparableDay(date) === localDayText(new Date()) ? '' : date)

/**
 * Drops what holds only for the earlier session: the name by which a medicine was heard there, a test's or a follow-up's
 * date that has passed, and beside the follow-up's date its interval, such as "30 days", which counted from that day. A
 * remark after the interval is kept. Vitals and lab results get the earlier day, so that no one takes them for today's,
 * and "Since 5 days" becomes a date.
 */
function adapt(node: JSONContent, day: string): JSONContent {
  const { type, attrs, content } = node
  if (attrs?.raw_name) return { ...node, attrs: { ...attrs, raw_name: '' } }
  if (type === 'vitalRow' && attrs?.value) {
    const notes = fieldText(attrs.notes)
    // It may have been copied before
    const dated = MEASURED_ON.test(notes) ? notes : [notes, day].filter(Boolean).join('; ')
    return { ...node, attrs: { ...attrs, notes: dated } }
  }
  if (type === 'labResultTable' && day) return withResultDates(node, day)
  if (type === 'labInvestigationRow')
    return {
      ...node,
      attrs: { ...attrs, test_on: dueText(attrs?.test_on), repeat_on: dueText(attrs?.repeat_on) },
    }
  if (type === 'lineItemAttribute') {
    const [label, value] = childrenOf(node)
    const isStart = label && value && /^since\b/i.test(textOf(label))
    return isStart ? { ...node, content: [label, sinceDate(value, day)] } : node
  }
  if (type !== 'followUpDateRow')
    return content ? { ...node, content: content.map((child) => adapt(child, day)) } : node
  const [date, interval] = childrenOf(node)
  if (!attrs?.isoDate || !date || !interval) return node
  const text = followUpRemark(textOf(interval))
  const remark = withText(interval, text)
  return fieldText(attrs.isoDate) > localDayText(new Date())
    ? { ...node, content: [date, remark] }
    : { ...node, attrs: { ...attrs, isoDate: '' }, content: [{ ...date, content: [] }, remark] }
}

const MEASUREMENTS: Record<string, string> = { vitalTable: 'vitalRow', labResultTable: 'labResultRow' }

/** Adapts a note that may be another patient's: the vitals and lab results are left out too. */
export const forAnyPatient = (note: JSONContent) => withoutMeasurements(forAnotherSession(note))

function withoutMeasurements(node: JSONContent): JSONContent {
  const row = MEASUREMENTS[node.type ?? '']
  if (row) return { ...node, content: [{ type: row }] }
  return node.content ? { ...node, content: node.content.map(withoutMeasurements) } : node
}
