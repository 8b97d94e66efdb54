/*
 * Turns a diagnosis table payload into an editor list or Markdown, and reads the edited list back
 * into a table. On the way out, each row first becomes a DiagnosisItem, and the block and the
 * Markdown label its attributes with the same function, so the two agree. On the way back, headers
 * are completed while the rows are read, since a detail in the list may have no column yet.
 */
import type { JSONContent } from '@tiptap/core'
import {
  diagnosisSubLabels,
  lineItemCategoryKeys,
  mergeSubLabels,
  subLabelLabel,
  type SubLabel,
} from '../../blocks'
import { pickHiddenCodeFields } from '../../blocks/hidden-code-fields'
import {
  buildLineItem,
  buildLineItemList,
  cleanCellText,
  detailCells,
  detailText,
  lineItemsOf,
  readLineItem,
  storedHeaders,
  lineItemMarkdownLine,
  rowDetails,
  type Detail,
} from '../line-items'
import { readTablePayload, textOf } from '../payload'
import type { SectionPayload, TableHeader, TablePayload, TableRow } from '../section'
import { textHeader } from '../tables'

export interface DiagnosisItem {
  name: string
  diagnosis_id: string
  icd10_code: string
  icd10_name: string
  attributes: Record<string, string>
  hidden_fields: Record<string, unknown>
}

export function diagnosisRowToItem(row: TableRow, headers: TableHeader[]): DiagnosisItem {
  return {
    name: cleanCellText(row.diagnosis),
    diagnosis_id: cleanCellText(row.diagnosis_id),
    icd10_code: cleanCellText(row.icd10_code),
    icd10_name: cleanCellText(row.icd10_name),
    attributes: Object.fromEntries(rowDetails(row, headers, ['diagnosis'])),
    hidden_fields: pickHiddenCodeFields(row, ['diagnosis_id', 'icd10_code', 'icd10_name']),
  }
}

/**
 * The table's own header label wins. An empty label falls through to the sub-label options,
 * because the test is for a truthy label and not just for a present one.
 */
function diagnosisAttributeLabel(key: string, headers: TableHeader[], options: readonly SubLabel[]): string {
  return (
    headers.find((header) => header.key === key)?.label ||
    subLabelLabel(key, mergeSubLabels(options, diagnosisSubLabels))
  )
}

function detailsOf(item: DiagnosisItem, headers: TableHeader[], options: readonly SubLabel[] = []): Detail[] {
  return Object.entries(item.attributes).map(([key, value]) => [
    diagnosisAttributeLabel(key, headers, options),
    value,
  ])
}

export function diagnosisItemToLineItem(
  item: DiagnosisItem,
  subLabelOptions: readonly SubLabel[] = [],
  headers: TableHeader[] = [],
): JSONContent {
  const { name, diagnosis_id, icd10_code, icd10_name, hidden_fields } = item
  // The cleaned ICD-10 values are laid over the hidden fields and then filtered again, so a blank
  // one is not stored in the item's code.
  return buildLineItem({
    name,
    codeId: diagnosis_id,
    code: pickHiddenCodeFields({ ...hidden_fields, icd10_code, icd10_name }),
    subLabelOptions,
    details: detailsOf(item, headers, subLabelOptions),
  })
}

export function buildDiagnosisList(payload: SectionPayload): JSONContent {
  const { headers, rows } = readTablePayload(payload, 'diagnosis')
  // The list is built without entries to get its type and attributes. Its content is then replaced
  // by items that also carry their codes.
  return {
    ...buildLineItemList(lineItemCategoryKeys.diagnosis, [], headers),
    content: rows.map((row) => diagnosisItemToLineItem(diagnosisRowToItem(row, headers), [], headers)),
  }
}

export function diagnosisMarkdown(payload: SectionPayload): string {
  const { headers, rows } = readTablePayload(payload, 'diagnosis')
  // A row without a name gives no line here, though the block still shows its details.
  return rows
    .map((row) => diagnosisRowToItem(row, headers))
    .map((item) => lineItemMarkdownLine(item.name, detailsOf(item, headers).map(detailText)))
    .filter(Boolean)
    .join('\n')
}

export function readDiagnosisList(list: JSONContent | undefined): TablePayload {
  const headers = storedHeaders(list)
  // Looks at the headers as they are at the time of the call, so a key that an earlier row added
  // is not added again.
  const lacks = (key: string) => !headers.some((header) => header.key === key)
  if (lacks('diagnosis')) headers.unshift(textHeader({ key: 'diagnosis', label: 'Diagnosis' }))

  const rows = lineItemsOf(list)
    .map(readLineItem)
    .flatMap(({ name, codeId, code, details }) => {
      const attributes = detailCells(details, headers, diagnosisSubLabels, ['diagnosis'])
      const keys = Object.keys(attributes)
      // An item without a name is kept as long as it has a detail.
      if (!name && !keys.length) return []
      headers.push(
        ...keys
          .filter(lacks)
          .map((key) => textHeader({ key, label: subLabelLabel(key, diagnosisSubLabels) })),
      )
      const icd10 = { icd10_code: textOf(code.icd10_code), icd10_name: textOf(code.icd10_name) }
      // Later spreads win: the named fields replace equal keys in the code, and attributes come
      // last.
      return { ...code, diagnosis: name, diagnosis_id: codeId, ...icd10, ...attributes }
    })
  return { headers, rows }
}
