import type { Node } from '@tiptap/pm/model'
import {
  cellText,
  cellTextOf,
  configByTableName,
  visibleColumnsOf,
  vitalTableConfig,
  type NodeAttrs,
  type OrderedColumn,
  type TableColumn,
  type TableConfig,
} from '@/features/note/blocks'
import { ancestorAt, childrenOf, lineOf, payloadBlockOf, type NoteSegment, type PlacedNode } from './segments'

/** A clinical table, whose rows hold their cells as attributes. */
export interface TypedTable extends PlacedNode {
  kind: 'typed'
  config: TableConfig
  /** The visible ones. */
  columns: OrderedColumn[]
}

/** An ordinary editor table. Its first row is the header. */
export interface GenericTable extends PlacedNode {
  kind: 'generic'
  columns: { key: string; label: string }[]
}

export type SectionTableRef = TypedTable | GenericTable

const MAX_FIXED_OPTIONS = 20

export const tableConfigForNode = (typeName: string) =>
  configByTableName(typeName) ?? (typeName === vitalTableConfig.tableName ? vitalTableConfig : undefined)

export function sectionTable(section: NoteSegment | undefined): SectionTableRef | undefined {
  const block = section && payloadBlockOf(section)
  if (!block) return undefined
  const { node } = block
  const config = tableConfigForNode(node.type.name)
  if (config) return { ...block, kind: 'typed', config, columns: visibleColumnsOf(config, node.attrs) }
  if (node.type.name !== 'table') return undefined

  const columns: GenericTable['columns'] = []
  for (const [index, cell] of (node.firstChild?.children ?? []).entries()) {
    const own = cellText(cell.attrs.colKey)
    // As in the section's payload: a copied column has the same key as its original
    const key = own && !columns.some((column) => column.key === own) ? own : `col_${index}`
    columns.push({ key, label: lineOf(cell) })
  }
  return { ...block, kind: 'generic', columns }
}

/** Its views render suggestions as strips. The vitals and ordinary tables get cards. */
export const isRegistryTable = (table: SectionTableRef): table is TypedTable =>
  !!configByTableName(table.node.type.name)

/** A table without a header row has its first row listed among the rows, so here it counts as one too. */
export function tableRowsOf(table: SectionTableRef): PlacedNode[] {
  const hasHeader = table.node.firstChild?.children.some((cell) => cell.type.name === 'tableHeader')
  return childrenOf(table).slice(hasHeader ? 1 : 0)
}

export function tableRowAtPos(doc: Node, pos: number): PlacedNode | undefined {
  const node = doc.nodeAt(pos)
  const isRow = node && (node.type.name === 'tableRow' || (node.isAtom && !node.isInline))
  return isRow ? { pos, node } : ancestorAt(doc, pos, 'tableRow')
}

/** The visible columns that hold text. */
export const textColumnsOf = ({ columns }: TypedTable) =>
  columns.filter(({ origin, column }) => origin === 'custom' || column.kind !== 'pills')

/** The only values that a column accepts. A column that normalises its text accepts any. */
export const fixedOptionsOf = ({ options = [], normalizeValue }: TableColumn) =>
  !normalizeValue && options.length > 0 && options.length <= MAX_FIXED_OPTIONS ? options : undefined

export const rowTypeOf = ({ node, config }: TypedTable) => node.type.schema.nodes[config.rowName]!

export const defaultRowAttrs = (table: TypedTable): NodeAttrs => rowTypeOf(table).create().attrs

/** The texts of a row's visible cells. */
export const rowTexts = (table: SectionTableRef, row: Node): string[] =>
  table.kind === 'typed'
    ? textColumnsOf(table).map((column) => cellTextOf(row.attrs, column))
    : row.children.map((cell) => lineOf(cell))
