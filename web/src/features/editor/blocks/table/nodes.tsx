/*
 * Builds the editor's node types for a configurable table and its rows from one `TableConfig`. A
 * table contains row nodes, while a row is an atom that keeps its cells in attributes instead of
 * child nodes. The flags and columns of the configuration decide which attributes exist, and each
 * one is tied to an HTML data attribute. React views draw both nodes and get the configuration as
 * an extra prop.
 */
import type { Attributes } from '@tiptap/core'
import type { TableConfig } from '@/features/note/blocks'
import { configuredTableMarkdown } from '@/features/note/sections'
import { reactNodeView } from '../../node-views/react-node-view'
import {
  dataAttributeName,
  flagDataAttr,
  jsonArrayDataAttr,
  jsonDataAttr,
  stringDataAttr,
} from '../../schema/attributes'
import { divNode } from '../../schema/div-node'
import { writesText } from '../../schema/markdown-rules'
import { ClinicalRowView } from './row/row-view'
import { ClinicalTableView } from './table-view'

/**
 * The `+` in the content expression demands at least one row, so a table without rows isn't valid.
 * `isolating` keeps editing commands such as Backspace from joining content across the table's
 * border.
 */
export function createTableNodeType(config: TableConfig) {
  return divNode({
    name: config.tableName,
    className: config.cssClass,
    group: 'block',
    content: `${config.rowName}+`,
    isolating: true,
    selectable: false,
    attributes: tableAttributes(config),
    markdown: writesText((table) => configuredTableMarkdown(config, table)),
    addNodeView: reactNodeView((props) => <ClinicalTableView {...props} config={config} />, {
      ownsEventsIn: '.scribe-table',
    }),
  })
}

export function createRowNodeType(config: TableConfig) {
  return divNode({
    name: config.rowName,
    className: config.rowCssClass,
    group: 'block',
    atom: true,
    selectable: false,
    draggable: false,
    attributes: rowAttributes(config),
    addNodeView: reactNodeView((props) => <ClinicalRowView {...props} config={config} />, {
      ownsEventsIn: '.scribe-table-row',
    }),
  })
}

function tableAttributes(config: TableConfig): Attributes {
  const defaultWidths = Object.fromEntries(
    config.columns.flatMap(({ key, defaultWidthPx }) => (defaultWidthPx ? [[key, defaultWidthPx]] : [])),
  )
  // Spreading `false` adds nothing, so without the flag these attributes don't exist on the node
  // at all, and readers must cope with undefined.
  return {
    ...stringDataAttr('data-section-key', 'sectionKey'),
    ...(config.supportsAddColumn && {
      ...jsonDataAttr('data-columns', 'columns', []),
      ...jsonDataAttr('data-hidden-columns', 'hiddenColumns', []),
      ...jsonDataAttr('data-column-widths', 'columnWidths', defaultWidths, { unreadable: {} }),
      ...jsonDataAttr('data-column-order', 'columnOrder', []),
    }),
    ...(config.aiSuggestions && {
      ...jsonArrayDataAttr('aiSuggestions', 'data-ai-suggestions'),
      ...flagDataAttr('data-suggestions-only', 'suggestionsOnly', { omitEmpty: true }),
    }),
  }
}

function rowAttributes(config: TableConfig): Attributes {
  const attributes: Attributes = {}
  // The first definition of a name wins: an id that pills and search share has the pills' HTML name
  const define = (definition: Attributes) => Object.assign(attributes, { ...definition, ...attributes })
  // Does nothing without a name, so optional attribute names can be passed in unchecked.
  const text = (name?: string, fallback = '') =>
    name && define(stringDataAttr(dataAttributeName(name), name, fallback))
  const { columns } = config

  // A pills column gets no text attribute under its own key. Its options, selection and original
  // value are defined from its `pills` in the next loop.
  for (const { key, kind } of columns) if (kind !== 'pills') text(key)
  for (const pills of columns.flatMap((column) => column.pills ?? [])) {
    define(jsonDataAttr(dataAttributeName(pills.sourceAttr), pills.sourceAttr, []))
    text(pills.selectedIdAttr)
    text(pills.originalValueAttr)
    text(pills.matchTypeAttr, 'none')
  }
  // `textPatch` in row-patches clears the id by the same rule, `idAttr` before the picker's. Both
  // must agree, or typing would clear an attribute that the row doesn't have.
  for (const { idAttr, picker } of columns) text(idAttr ?? picker?.idAttr)
  for (const { idAttr, nalvoIdAttr, unitsAttr } of columns.flatMap((column) => column.onSelect ?? [])) {
    // Here the name follows `data-` unchanged instead of going through `dataAttributeName`. This
    // loop must stay after the pills, whose HTML name is kept for a shared id.
    for (const name of [idAttr, nalvoIdAttr]) if (name) define(stringDataAttr(`data-${name}`, name))
    if (unitsAttr) define(jsonDataAttr(`data-${unitsAttr}`, unitsAttr, []))
  }
  if (config.supportsConflict) {
    text('date')
    define(jsonDataAttr('data-trend', 'trend', []))
    define(jsonDataAttr('data-pending-conflict', 'pendingConflict', null))
  }
  // The cells of all added columns share this one object, so a new column needs no change to the
  // schema.
  if (config.supportsAddColumn) define(jsonDataAttr('data-custom-fields', 'customFields', {}))
  if (config.supportsSuggestedValues) {
    define(jsonDataAttr('data-suggested-values', 'suggested_values', {}))
    define(jsonDataAttr('data-handled-suggestions', 'handled_suggestions', []))
  }
  return attributes
}
