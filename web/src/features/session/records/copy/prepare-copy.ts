// Converts what the records view copies into what a note accepts.
import type { JSONContent } from '@tiptap/core'
import { concurrencyLimit } from '@common/concurrency-limit.ts'
import { comparableDay, localDayText, startOfDay } from '@common/local-day.ts'
import { fieldText, recordsOf } from '@common/outside-data.ts'
import { addDays, addMonths, followUpRemark, MEASURED_ON, toIsoDate } from '@/features/note/blocks'
import { searchLabTests } from '@/features/note/catalogue'
import { symptomItemText, type LabResultInput, type NoteSection } from '@/features/note/sections'
import type { CopiedVitalRow } from '@/features/records/kit'
import {
  formatFhirDate,
  parseFhirDay,
  type ListPayload,
  type PrescriptionSection,
} from '@/features/records/view'
import { childrenOf, textOf } from '../merge/nodes'

function listPayload(payload: ListPayload): ListPayload {
  const { items, entries, leads } = payload
  if (entries) return { items: entries.map(symptomItemText) }
  const withBoldLead = (item: string, index: number) => {
    const lead = leads?.[index]
    return lead && item.startsWith(lead) ? `**${lead}**${item.slice(lead.length)}` : item
  }
  return { ...payload, items: items.map(withBoldLead) }
}

/** A note's fields hold one line each. "For 5 days" above "2 tablets" must not become "For 5 days 2 tablets". */
const onOneLine = (cell: string) => cell.replace(/(?<![\s.,:;!?।])\s*\n\s*/g, '; ')

function payloadOf({ kind, payload }: PrescriptionSection): NoteSection['payload'] {
  if (kind === 'LIST') return listPayload(payload)
  if ('rows' in payload) {
    const rows = payload.rows.map((row) =>
      Object.fromEntries(Object.entries(row).map(([key, cell]) => [key, onOneLine(cell)])),
    )
    return { ...payload, rows }
  }
  const day = kind === 'FOLLOW_UP' && parseFhirDay(payload.date)
  return day ? { ...payload, date: toIsoDate(day) } : payload
}

export const toCopiedSection = (section: PrescriptionSection, order: number): NoteSection => ({
  ...section,
  payload: payloadOf(section),
  order,
  status: { state: 'ready' },
  edited_by_user: true,
})

const withText = (node: JSONContent, text: string): JSONContent => ({
  ...node,
  content: text ? [{ type: 'text', text }] : [],
})

const dayOf = (text: unknown) => parseFhirDay(comparableDay(fieldText(text)))

/** The day of a test, unless it has passed. */
function dueText(text: unknown): string {
  const day = dayOf(text)
  return day && day < startOfDay() ? '' : fieldText(text)
}

/**
 * Replaces "5 days", counted on the record's day, by the date on which they began. Years stay: they hardly change between two
 * visits, and may be an age.
 */
function sinceDate(value: JSONContent, recordDay: string): JSONContent {
  const [, count, unit] = /^(\d{1,3}) (day|week|month)s?$/.exec(textOf(value).trim().toLowerCase()) ?? []
  const day = dayOf(recordDay)
  if (!count || !day) return value
  if (unit === 'month')
    return withText(value, formatFhirDate(toIsoDate(addMonths(day, -Number(count))).slice(0, 7)))
  return withText(value, formatFhirDate(toIsoDate(addDays(day, -Number(count) * (unit === 'week' ? 7 : 1)))))
}

/**
 * Drops what holds only for the record's own session: the name by which a medicine was heard there, a follow-up date that
 * has passed, and beside the date its interval, such as "30 days", which counted from that day. A remark after the
 * interval is kept. Vitals get the record's day, so that no one takes them for today's, and "Since 5 days" becomes a date.
 */
export function forAnotherSession(node: JSONContent, day = ''): JSONContent {
  const { type, attrs, content } = node
  if (attrs?.raw_name) return { ...node, attrs: { ...attrs, raw_name: '' } }
  if (type === 'vitalRow' && attrs?.value) {
    const notes = fieldText(attrs.notes)
    // It may have been copied before
    const dated = MEASURED_ON.test(notes) ? notes : [notes, day].filter(Boolean).join('; ')
    return { ...node, attrs: { ...attrs, notes: dated } }
  }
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
    return content ? { ...node, content: content.map((child) => forAnotherSession(child, day)) } : node
  const [date, interval] = childrenOf(node)
  if (!attrs?.isoDate || !date || !interval) return node
  const text = followUpRemark(textOf(interval))
  const remark = withText(interval, text)
  return fieldText(attrs.isoDate) > localDayText(new Date())
    ? { ...node, content: [date, remark] }
    : { ...node, attrs: { ...attrs, isoDate: '' }, content: [{ ...date, content: [] }, remark] }
}

export const toLabResultInput = ({ status, ...row }: CopiedVitalRow): LabResultInput => ({
  ...row,
  status: status === 'unknown' ? undefined : status,
})

const SEARCHES_AT_ONCE = 6

/** Adds the catalogue's units to each reading. A failed search changes nothing. */
export async function enrichLabUnits(
  rows: LabResultInput[],
  userOid: string | undefined,
): Promise<LabResultInput[]> {
  const withLimit = concurrencyLimit(SEARCHES_AT_ONCE)
  const names = new Set(rows.filter(({ nalvoId }) => nalvoId?.trim()).map(({ name }) => name.trim()))
  const search = async (q: string) => {
    const result = await withLimit(() => searchLabTests({ q, limit: 8, docid: userOid }))
    return [q, result.ok ? result.data : []] as const
  }
  const found = new Map(await Promise.all([...names].map(search)))
  return rows.map((row) => {
    const test = found.get(row.name.trim())?.find((one) => fieldText(one.id) === row.nalvoId?.trim())
    const availableUnits = recordsOf(test?.all_units).flatMap((unit) => fieldText(unit.name) || [])
    const [firstUnit] = availableUnits
    return firstUnit ? { ...row, availableUnits, unit: row.unit.trim() ? row.unit : firstUnit } : row
  })
}
