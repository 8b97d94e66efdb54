// Earlier versions stored the medical history as a table, and diagnoses in node types of their own.

import type { JSONContent } from '@tiptap/core'
import { isRecord } from '@common/is-record.ts'
import { lineItemCategoryKeys, pickHiddenCodeFields, recordOrEmpty } from '../blocks'
import { buildMedicalHistoryGroups, medicalHistoryScopeOf } from './kinds/medical-history'
import { nodeText } from './nodes'
import { listOrEmpty, textOf } from './payload'

/**
 * Covers just the nodes inside a diagnosis. The list and its items also need new attributes, so
 * `upgrade` and `upgradeDiagnosis` change their types.
 */
const renamedTypes = new Map([
  ['diagnosisName', 'lineItemName'],
  ['diagnosisAttribute', 'lineItemAttribute'],
  ['diagnosisAttrKey', 'lineItemAttrKey'],
  ['diagnosisAttrValue', 'lineItemAttrValue'],
])

/** Returns the same object when there is nothing to upgrade. */
export function normaliseTiptapJson(document: JSONContent): JSONContent {
  // A section is passed along with its children, since its key and display name help to find the
  // scope of a history table.
  return mapChildren(document, (node) =>
    node.type === 'sectionBlock' ? mapChildren(node, (child) => upgrade(child, node)) : upgrade(node),
  )
}

/**
 * Hands back `node` itself when `change` returned each child as it was, also when there are no
 * children. A `change` that copies an untouched child would make the whole document look upgraded.
 */
function mapChildren(node: JSONContent, change: (child: JSONContent) => JSONContent): JSONContent {
  const children = listOrEmpty(node.content) as JSONContent[]
  const content = children.map((child) => (isRecord(child) ? change(child) : child))
  return content.every((child, index) => child === children[index]) ? node : { ...node, content }
}

function upgrade(node: JSONContent, section?: JSONContent): JSONContent {
  if (node.type === 'patientMedicalHistoryTable') return upgradeHistory(node, section)
  if (node.type === 'lineItemGroups') return mapChildren(node, (list) => upgrade(list))
  if (node.type === 'lineItemList') return mapChildren(node, withCodedName)
  if (node.type !== 'diagnosisList') return node
  // `withCodedName` must run second: it reads the `codeId` and `code` that `upgradeDiagnosis`
  // writes.
  return {
    ...mapChildren(node, (item) => withCodedName(upgradeDiagnosis(item))),
    type: 'lineItemList',
    attrs: { categoryKey: lineItemCategoryKeys.diagnosis, headers: listOrEmpty(node.attrs?.headers) },
  }
}

function upgradeHistory(table: JSONContent, section?: JSONContent): JSONContent {
  const rows = listOrEmpty(table.content)
    .map(recordOrEmpty)
    .filter(({ type }) => type === 'patientMedicalHistoryRow')
    .map(({ attrs }) => {
      const { customFields, ...cells } = recordOrEmpty(attrs)
      // On a shared key, the custom field wins over the cell.
      return { ...cells, ...recordOrEmpty(customFields) }
    })
  const payload = { headers: listOrEmpty(table.attrs?.columns), rows }
  // The section's key comes first; `||` also passes over an empty one to the table's own.
  const scope = medicalHistoryScopeOf({
    key: textOf(section?.attrs?.sectionKey) || textOf(table.attrs?.sectionKey),
    display_name: textOf(section?.attrs?.displayName),
    payload,
  })
  return buildMedicalHistoryGroups(payload, scope)
}

function upgradeDiagnosis(item: JSONContent): JSONContent {
  const attrs = recordOrEmpty(item.attrs)
  const code = pickHiddenCodeFields({
    icd10_code: textOf(attrs.icd10Code),
    icd10_name: textOf(attrs.icd10Name),
  })
  // Without codes, `code` is null and not `{}`, which is truthy and would make `withCodedName`
  // treat a free-text diagnosis as coded.
  return {
    ...mapChildren(item, rename),
    type: 'lineItem',
    attrs: {
      codeId: textOf(attrs.diagnosisId),
      codedName: textOf(attrs.codedName),
      code: Object.keys(code).length ? code : null,
      subLabelOptions: listOrEmpty(attrs.attributeOptions),
    },
  }
}

/** Names that had only a coding-system code, and none of the catalogue, were stored without it. */
function withCodedName(item: JSONContent): JSONContent {
  const { codeId, codedName, code } = recordOrEmpty(item.attrs)
  // With `codeId` "" and a filled `code`, the name is taken from the item's first child. An item
  // with neither stays the same object, without a coded name.
  if (codedName || !(codeId || code)) return item
  return { ...item, attrs: { ...item.attrs, codedName: nodeText(item.content?.[0]) } }
}

/**
 * Renames at every depth, as keys and values lie inside an attribute. Unlisted types, such as
 * text, keep theirs.
 */
function rename(node: JSONContent): JSONContent {
  return { ...mapChildren(node, rename), type: renamedTypes.get(node.type ?? '') ?? node.type }
}
