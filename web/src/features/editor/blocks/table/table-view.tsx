/*
 * Renders a table as an editor node view: the header, the rows that the editor places in its
 * content element, the "Add row" button, and the suggestions for the whole table. Columns are
 * derived from the table's attributes and handed to a `TableLayout`, which sizes the grid outside
 * React. Changes go through `place`, from which the actions find the table in the document.
 */
import { NodeViewContent, NodeViewWrapper, type ReactNodeViewProps } from '@tiptap/react'
import { Plus } from 'lucide-react'
import { useLayoutEffect, useMemo, useState, type CSSProperties, type KeyboardEvent } from 'react'
import { pressHandlers } from '@/core/input'
import {
  BulkSuggestionBar,
  RowAdditionSuggestionStrip,
  useRowAdditionSuggestions,
  useRowRemovalSuggestions,
} from '@/features/askai/suggestions'
import { cellText, listOrEmpty, rowNounOf, visibleColumnsOf, type TableConfig } from '@/features/note/blocks'
import { useEditorEditable } from '../../node-views/use-editor-value'
import { AiSuggestionCards } from '../shared/ai-suggestion-cards'
import { formBlockProps, handleTab } from '../shared/form-block'
import { ColumnHeaderRow } from './column-header'
import { sanitizeColumnWidths } from './column-widths'
import { addRow, isSuggestionsOnly, suggestionCardHandlers } from './table-actions'
import { TableLayout } from './table-layout'
import '../shared/blocks.css'
import './table.css'

export type TableViewProps = ReactNodeViewProps & { config: TableConfig }

export function ClinicalTableView({ node, editor, getPos, config }: TableViewProps) {
  const editable = useEditorEditable(editor)
  const place = useMemo(() => ({ editor, getPos, config }), [editor, getPos, config])
  // Typing in a row makes a new table node, but keeps its attributes
  const { attrs } = node
  const tableId = cellText(attrs.sectionKey)
  // Depends on the identity of `attrs`, which typing in a row keeps. The columns and keys
  // therefore stay the same objects, and the layout effect below does not run on each keystroke.
  const columns = useMemo(() => visibleColumnsOf(config, attrs), [config, attrs])
  const keys = useMemo(() => columns.map(({ key }) => key), [columns])

  // State, not a memo, since React may discard a memoised value, and the layout holds the measured
  // sizes and the attached scroller.
  const [layout] = useState(() => new TableLayout())
  // Refs are attached before this effect runs, so the layout has its scroller, and the grid is set
  // before the browser paints. On the first run the scroller is not measured yet, so no column is
  // taken for an added one and scrolled to.
  useLayoutEffect(
    () => layout.update({ tableId, keys, stored: sanitizeColumnWidths(attrs.columnWidths) }),
    [layout, tableId, keys, attrs],
  )

  const additions = useRowAdditionSuggestions(place)
  const removals = useRowRemovalSuggestions(place)
  // A read-only note shows no proposed rows, and without them the bar for adding them all goes
  // too.
  const suggestedRows = editable ? additions.views : []
  // Such a table shows its cards alone: the frame is hidden until there are proposed rows to
  // display, and "Add row" is left out.
  const suggestionsOnly = isSuggestionsOnly(config, node)
  const rowNoun = rowNounOf(config)

  // The frame is hidden rather than left out, so that the editor's content element and the
  // layout's scroller stay mounted. The bulk bars appear from two suggestions on.
  return (
    <NodeViewWrapper
      className={`scribe-table ${config.cssClass}`}
      {...formBlockProps(editor)}
      onKeyDownCapture={(event: KeyboardEvent) => handleTab(place, event)}
    >
      <div
        className="scribe-table-frame"
        style={{ '--row-count': node.childCount } as CSSProperties}
        hidden={suggestionsOnly && !suggestedRows.length}
      >
        <div ref={layout.attach} className="scribe-table-scroller">
          <div data-scroller-gauge className="absolute inset-x-0 top-0" />
          <ColumnHeaderRow
            place={place}
            tableId={tableId}
            columns={columns}
            editable={editable}
            layout={layout}
          />
          <NodeViewContent className={`scribe-table-body ${config.bodyClassName}`} />
          <RowAdditionSuggestionStrip
            views={suggestedRows}
            columns={columns}
            rowNoun={rowNoun}
            onAdd={additions.handlers.onAdd}
            onDismiss={additions.handlers.onDismiss}
          />
        </div>
      </div>
      {!suggestionsOnly && <AddRowButton editable={editable} onAddRow={() => addRow(place)} />}
      {suggestedRows.length > 1 && (
        <BulkSuggestionBar
          label={`${suggestedRows.length} ${rowNoun} to add`}
          onAcceptAll={additions.handlers.onAcceptAll}
          onDismissAll={additions.handlers.onDismissAll}
        />
      )}
      {editable && removals.count > 1 && (
        <BulkSuggestionBar label={`${removals.count} rows to remove`} {...removals.handlers} />
      )}
      {editable && config.aiSuggestions && (
        <AiSuggestionCards
          rowNoun={config.aiSuggestions.rowNoun}
          suggestions={listOrEmpty(attrs.aiSuggestions)}
          fields={config.aiSuggestions.cardFields}
          handlers={suggestionCardHandlers(place)}
        />
      )}
    </NodeViewWrapper>
  )
}

/**
 * A key name of one character means that the key types something: "C" adds a row, "Enter" and
 * "Tab" do not count here. A space is left out because it already presses a focused button, and
 * Ctrl or Meta makes a shortcut.
 */
function AddRowButton({ editable, onAddRow }: { editable: boolean; onAddRow: () => void }) {
  return (
    <button
      type="button"
      title="Add row"
      data-repeats
      className="mt-0.5 flex h-4.5 w-full items-center justify-center rounded-sm text-ink-faint outline-offset-0 hover:bg-hover hover:text-ink disabled:invisible"
      disabled={!editable}
      {...pressHandlers(onAddRow)}
      onKeyDown={(event) => {
        // Tab in the last cell leads here, and a letter starts the next row
        if (event.key.length === 1 && event.key !== ' ' && !event.ctrlKey && !event.metaKey) onAddRow()
      }}
    >
      <Plus className="size-3.5" />
    </button>
  )
}
