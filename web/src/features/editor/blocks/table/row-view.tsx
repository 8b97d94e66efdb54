/*
 * Draws a table row as a line of text areas, one for each visible column of the surrounding table.
 * Every change is written straight to the row's node: a built-in column has its own attribute,
 * while any other is merged into a copy of `customFields` so that its neighbours survive.
 */
import { NodeViewWrapper } from '@tiptap/react'
import { cellTextOf, recordOrEmpty, visibleColumnsOf } from '@/features/note/blocks'
import { AttributeTextarea } from '../../node-views/attribute-field'
import { useEditorEditable } from '../../node-views/use-editor-value'
import type { TableViewProps } from './table-view'

export function ClinicalRowView({ node, editor, getPos, updateAttributes, config }: TableViewProps) {
  const editable = useEditorEditable(editor)
  // `resolve` throws for a position beyond the document, hence the upper limit. Without a position
  // it falls back to 0, where the parent is the document itself.
  const table = editor.state.doc.resolve(Math.min(getPos() ?? 0, editor.state.doc.content.size)).parent
  return (
    <NodeViewWrapper className={`${config.rowCssClass} flex border-t`}>
      {visibleColumnsOf(config, table.attrs).map(({ key, origin, column }) => (
        <div key={key} data-col-cell data-col-key={key} className="min-w-0 flex-1">
          <AttributeTextarea
            aria-label={column.label}
            className="block w-full px-2 py-1"
            disabled={!editable}
            value={cellTextOf(node.attrs, { key, origin })}
            onValueChange={(text) =>
              updateAttributes(
                origin === 'builtin'
                  ? { [key]: text }
                  : { customFields: { ...recordOrEmpty(node.attrs.customFields), [key]: text } },
              )
            }
          />
        </div>
      ))}
    </NodeViewWrapper>
  )
}
