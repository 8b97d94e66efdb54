/*
 * Builds the procedure table with the shared configured-table builder, after filling a blank
 * timing from a date key of the same row.
 */
import type { JSONContent } from '@tiptap/core'
import { isRecord } from '@common/is-record.ts'
import { procedureTableConfig } from '../../blocks'
import { isBlank, listOrEmpty, trimmedText } from '../payload'
import type { SectionPayload, TableRow } from '../section'
import { buildConfiguredTable } from './configured-table'

export function buildProcedureTable(sectionKey: string, payload: SectionPayload): JSONContent {
  const rows = listOrEmpty(payload.rows).map((row) => (isRecord(row) ? withTiming(row) : row))
  return buildConfiguredTable(procedureTableConfig, sectionKey, { ...payload, rows })
}

/** The agent often puts the timing under a key of its own, such as "surgery_date". */
function withTiming(row: TableRow): TableRow {
  if (!isBlank(row.timing)) return row
  // The first filled key in the row's own order wins. "Surgery_DATE" matches, but "update" does
  // not, as "date" must be the whole key or follow an underscore.
  const dateKey = Object.keys(row).find((key) => /(^|_)date$/i.test(key) && !isBlank(row[key]))
  return dateKey ? { ...row, timing: trimmedText(row[dateKey]) } : row
}
