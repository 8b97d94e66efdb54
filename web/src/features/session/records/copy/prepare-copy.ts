// Converts what the records view copies into what a note accepts.
import { concurrencyLimit } from '@common/concurrency-limit.ts'
import { fieldText, recordsOf } from '@common/outside-data.ts'
import { toIsoDate } from '@/features/note/blocks'
import { searchLabTests } from '@/features/note/catalogue'
import { symptomItemText, type LabResultInput, type NoteSection } from '@/features/note/sections'
import type { CopiedVitalRow } from '@/features/records/kit'
import { parseFhirDay, type ListPayload, type PrescriptionSection } from '@/features/records/view'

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

export const toLabResultInput = ({ status, ...row }: CopiedVitalRow): LabResultInput => ({
  ...row,
  status: status === 'unknown' ? undefined : status,
})

const SEARCHES_AT_ONCE = 6

/**
 * Adds the units that the catalogue offers for each reading. A value without a unit stays so: platelets of "2.5" may be in
 * lakh. A failed search changes nothing.
 */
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
    return availableUnits.length > 0 ? { ...row, availableUnits } : row
  })
}
