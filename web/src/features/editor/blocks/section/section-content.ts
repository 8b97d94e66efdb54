// What a section's header needs to know about its content.

import type { Node } from '@tiptap/pm/model'
import {
  configByRowName,
  configByTableName,
  interpretStoredColumns,
  isRowEmpty,
  type TableColumn,
  type TableConfig,
} from '@/features/note/blocks'

/** `offset` counts from the start of the section's content. */
interface Found {
  node: Node
  /**
   * A node at offset 0 in a section at position 10 is at 11 in the document, as the section's
   * opening token takes one position.
   */
  offset: number
}

/**
 * Returns matches in document order. A text block is itself tested, but its inline content is not
 * visited.
 */
function findAll(section: Node, matches: (node: Node) => boolean): Found[] {
  const found: Found[] = []
  section.descendants((node, offset) => {
    if (matches(node)) found.push({ node, offset })
    return !node.isTextblock
  })
  return found
}

export function findAddColumnTable(section: Node): (Found & { config: TableConfig }) | undefined {
  // Only the first table that supports added columns counts.
  const [table] = findAll(section, ({ type }) => Boolean(configByTableName(type.name)?.supportsAddColumn))
  return table && { ...table, config: configByTableName(table.node.type.name)! }
}

export const findConflictRows = (section: Node) =>
  findAll(section, ({ attrs }) => Boolean(attrs.pendingConflict))

/** The hidden columns that the doctor can show again. */
export function hiddenColumnsOnOffer(config: TableConfig, table: Node): TableColumn[] {
  if (!config.supportsHideColumn) return []
  const { hiddenColumns } = interpretStoredColumns(config, table.attrs)
  // Filtering the configured columns keeps their order and drops stored keys that match no column.
  return config.columns.filter(({ key, alwaysHidden }) => !alwaysHidden && hiddenColumns.includes(key))
}

export function isSectionEmpty(node: Node): boolean {
  if (node.isTextblock) return !node.textContent.trim()
  // Rows are judged by their attributes, before the leaf test below, which counts any other leaf
  // as content. A non-leaf node without children is empty, since `every` holds for an empty list.
  const config = configByRowName(node.type.name)
  if (config) return isRowEmpty(config, node.attrs)
  return !node.isLeaf && node.children.every(isSectionEmpty)
}
