import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { cellText, lineItemCategoryKeys, type TableConfig } from '@/features/note/blocks'

const idsOf = (nodes: readonly Node[], attribute: string) =>
  nodes.map((node) => cellText(node.attrs[attribute]).trim()).filter(Boolean)

export function codedDiagnosisIds(doc: Node): string[] {
  const ids: string[] = []
  doc.descendants((node) => {
    if (node.type.name !== 'lineItemList') return !node.isTextblock
    if (node.attrs.categoryKey === lineItemCategoryKeys.diagnosis) ids.push(...idsOf(node.children, 'codeId'))
    return false
  })
  return ids
}

/** The note's first table of that configuration. */
export function medicationTableOf(doc: Node, config: TableConfig) {
  let found: { position: number; medicationIds: string[] } | undefined
  doc.descendants((node, position) => {
    if (!found && node.type.name === config.tableName) {
      found = { position, medicationIds: idsOf(node.children, 'medication_id') }
    }
    return !found && !node.isTextblock
  })
  return found
}

export function hasNotCodifiedMarker(editor: Editor): boolean {
  return editor.extensionManager.extensions.some(({ name }) => name === 'notCodifiedMarker')
}
