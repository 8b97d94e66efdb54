/*
 * Converts a referral table to an editor table and back. The builder hides columns by header and
 * by content, and keeps the candidate doctors, ids and original name on each row beside the
 * visible cells. The reader drops rows without visible text, then rebuilds the headers, adding raw
 * name and suggestions when some row has them.
 */
import type { JSONContent } from '@tiptap/core'
import { isRecord } from '@common/is-record.ts'
import { REFERRAL_BUILTIN_KEYS, referralTableConfig, visibleColumnsOf } from '../../blocks'
import { isHiddenCodeKey } from '../../blocks/hidden-code-fields'
import { isBlank, listOrEmpty, readTablePayload, textOf } from '../payload'
import type { SectionPayload, TablePayload, TableRow } from '../section'
import {
  customColumnsOf,
  customFieldsOf,
  filledList,
  filledValues,
  hasValues,
  matchTypeOf,
  rowsOf,
  textHeader,
  tableNode,
  textCells,
} from '../tables'

/**
 * Even when a header names them, these columns are hidden if there are rows and none fills them.
 */
const hiddenWhenEmpty = ['specialty', 'phone', 'hospital']

export function buildReferralTable(sectionKey: string, payload: SectionPayload): JSONContent {
  const { headers, rows } = readTablePayload(payload, 'referred_to')
  const { columns, fieldKeys } = customColumnsOf(referralTableConfig, headers)
  const headerKeys = headers.map(({ key }) => key)
  // With no rows, emptiness hides nothing: headers that name phone but not hospital leave phone
  // visible and hide hospital.
  const hiddenColumns = REFERRAL_BUILTIN_KEYS.filter(
    (key) =>
      (headers.length > 0 && !headerKeys.includes(key)) ||
      (hiddenWhenEmpty.includes(key) && rows.length > 0 && !hasValues(rows, key)),
  )
  const columnOrder = headerKeys.filter(
    (key) => key !== 'raw_name' && key !== 'suggestions' && !isHiddenCodeKey(key),
  )

  // An empty match_type becomes 'none' too, not just a missing one.
  const rowAttrs = (row: TableRow) => ({
    ...textCells(row, [...REFERRAL_BUILTIN_KEYS, 'raw_name', 'doctor_id', 'place_id']),
    suggestions: listOrEmpty(row.suggestions).filter(isRecord),
    match_type: textOf(row.match_type) || 'none',
    original_referred_to: textOf(row.referred_to),
    customFields: textCells(row, fieldKeys),
  })
  return tableNode(
    referralTableConfig,
    { sectionKey, columns, hiddenColumns, columnOrder },
    rows.map(rowAttrs),
  )
}

export function readReferralTable(table: JSONContent): TablePayload {
  const config = referralTableConfig
  const rows = rowsOf(config, table).flatMap((row): TableRow[] => {
    const cells = { ...textCells(row, REFERRAL_BUILTIN_KEYS), ...customFieldsOf(config, table, row) }
    // The check runs before the ids are added, so a row left with nothing but a doctor_id is
    // dropped.
    if (Object.values(cells).every(isBlank)) return []
    const ids = filledValues(row, ['raw_name', 'doctor_id', 'place_id'])
    return [{ ...cells, ...ids, ...filledList('suggestions', row.suggestions), ...matchTypeOf(row) }]
  })

  const visible = visibleColumnsOf(config, table.attrs).map(({ column }) => column)
  const fields = config.columns.filter(({ key }) => REFERRAL_BUILTIN_KEYS.includes(key))
  // Hidden built-in columns follow the visible ones, since the rows still carry their cells.
  const headers = [...new Set([...visible, ...fields])].map(textHeader)
  if (rows.some((row) => row.raw_name)) {
    // If referred_to is not found, -1 + 1 gives 0 and the raw name goes first.
    const afterName = headers.findIndex(({ key }) => key === 'referred_to') + 1
    headers.splice(afterName, 0, textHeader({ key: 'raw_name', label: 'Raw Name' }))
  }
  if (rows.some((row) => row.suggestions))
    headers.push({ key: 'suggestions', label: 'Suggestions', type: 'pills' })
  return { headers, rows }
}
