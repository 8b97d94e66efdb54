/*
 * Reads facts from a note without changing it. The document queries walk the tree with
 * `descendants`, whose callback returns false to keep out of a node's children, and collect
 * attributes from the direct children of a matching list or table. Values are trimmed and blank
 * ones dropped, so a result can be shorter than the number of rows.
 */
import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { cellText, lineItemCategoryKeys, type TableConfig } from '@/features/note/blocks'

const filledAttributes = (nodes: readonly Node[], attribute: string) =>
  nodes.map((node) => cellText(node.attrs[attribute]).trim()).filter(Boolean)

function diagnosisAttributes(doc: Node, attribute: string): string[] {
  const values: string[] = []
  doc.descendants((node) => {
    // Text blocks are not entered, as they hold only inline content.
    if (node.type.name !== 'lineItemList') return !node.isTextblock
    if (node.attrs.categoryKey === lineItemCategoryKeys.diagnosis)
      values.push(...filledAttributes(node.children, attribute))
    return false
  })
  return values
}

export const codedDiagnosisIds = (doc: Node) => diagnosisAttributes(doc, 'codeId')

/** Includes those that only have a code of another system. */
export const codedDiagnosisNames = (doc: Node) => diagnosisAttributes(doc, 'codedName')

/** The note's first table of that configuration. */
export function medicationTableOf(doc: Node, config: TableConfig) {
  let found: { position: number; node: Node; medicationIds: string[] } | undefined
  doc.descendants((node, position) => {
    if (!found && node.type.name === config.tableName) {
      found = { position, node, medicationIds: filledAttributes(node.children, 'medication_id') }
    }
    // `descendants` has no early exit: after a match, the remaining siblings are still visited but
    // no longer entered.
    return !found && !node.isTextblock
  })
  return found
}

export function hasNotCodifiedMarker(editor: Editor): boolean {
  return editor.extensionManager.extensions.some(({ name }) => name === 'notCodifiedMarker')
}
