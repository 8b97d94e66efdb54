import type { JSONContent } from '@tiptap/core'
import { isRecord } from '@common/is-record.ts'
import { REFERRAL_BUILTIN_KEYS, referralTableConfig } from '../../blocks'
import { isHiddenCodeKey } from '../../blocks/hidden-code-fields'
import { listOrEmpty, readTablePayload, textOf } from '../payload'
import type { SectionPayload, TableRow } from '../section'
import { customColumnsOf, hasValues, tableNode, textCells } from '../tables'

const hiddenWhenEmpty = ['specialty', 'phone', 'hospital']

export function buildReferralTable(sectionKey: string, payload: SectionPayload): JSONContent {
  const { headers, rows } = readTablePayload(payload, 'referred_to')
  const { columns, fieldKeys } = customColumnsOf(referralTableConfig, headers)
  const headerKeys = headers.map(({ key }) => key)
  const hiddenColumns = REFERRAL_BUILTIN_KEYS.filter(
    (key) =>
      (headers.length > 0 && !headerKeys.includes(key)) ||
      (hiddenWhenEmpty.includes(key) && rows.length > 0 && !hasValues(rows, key)),
  )
  const columnOrder = headerKeys.filter(
    (key) => key !== 'raw_name' && key !== 'suggestions' && !isHiddenCodeKey(key),
  )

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
