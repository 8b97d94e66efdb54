/*
 * Shows one item as a label input beside its value. The label is the node's `keyName` attribute,
 * written by a transaction at each change and read back as the input's value, while the value is
 * the node's own editable content. Enter and Tab lead from the first to the second.
 */
import { closeHistory } from '@tiptap/pm/history'
import { NodeViewContent, NodeViewWrapper, type ReactNodeViewProps } from '@tiptap/react'
import type { KeyboardEvent } from 'react'
import { cellText } from '@/features/note/blocks'
import { AttributeInput } from '../../node-views/attribute-field'
import { useEditorEditable } from '../../node-views/use-editor-value'
import { moveCaretToNodeEnd } from '../../editing/transactions'
import { isComposing } from '../shared/form-block'
import { findViewNode, mergeAttrs, typeIntoNode } from '../shared/view-node'

export function KvItemView({ node, editor, getPos }: ReactNodeViewProps) {
  const editable = useEditorEditable(editor)
  const place = { editor, getPos }

  const moveToValue = (event: KeyboardEvent) => {
    // The node is looked up at the time of the key press, since edits elsewhere can move it. If it
    // is gone, or with Shift or during a composition, the key keeps its usual effect.
    const item = findViewNode(place)
    if (!item || event.shiftKey || isComposing(event) || !['Enter', 'Tab'].includes(event.key)) return
    event.preventDefault()
    // So that what is typed next is undone separately
    const tr = closeHistory(editor.state.tr)
    moveCaretToNodeEnd(tr, item.pos)
    // The caret is set before the focus moves, so the editor takes over at the end of this value
    // and not at its earlier selection.
    editor.view.dispatch(tr)
    editor.view.focus()
  }

  // Print reads the label from the first child and the value from the second
  return (
    <NodeViewWrapper className="kv-item grid grid-cols-[clamp(8rem,28%,13rem)_1fr] items-baseline gap-x-4 py-0.5">
      <AttributeInput
        aria-label="Label"
        placeholder={editable ? 'Label' : undefined}
        disabled={!editable}
        className="-ml-1 min-w-0 truncate rounded-xs px-1 font-medium text-ink-soft outline-none placeholder:font-normal focus:bg-sunken"
        value={cellText(node.attrs.keyName)}
        onValueChange={(keyName) => void typeIntoNode(place, (tr, item) => mergeAttrs(tr, item, { keyName }))}
        onKeyDown={moveToValue}
      />
      <NodeViewContent className="col-start-2 row-start-1 min-w-0" />
      {editable && !node.content.size && (
        <span
          data-no-print
          contentEditable={false}
          className="pointer-events-none col-start-2 row-start-1 text-ink-faint select-none"
        >
          Add value
        </span>
      )}
    </NodeViewWrapper>
  )
}
