// Tables and vitals are forms inside the editor: their fields handle the events, and the editor's caret stays
// put.

import type { Editor } from '@tiptap/core'
import { Selection } from '@tiptap/pm/state'
import type { DragEvent, KeyboardEvent, MouseEvent } from 'react'
import { flushSync } from 'react-dom'
import { undoByKey } from '../../editing/undo-keys'
import { findViewNode, type NodePlace } from './view-node'

export const FIELDS = 'input, textarea'

/** For a control that must take neither the focus nor the caret. */
export function keepFocus(event: MouseEvent): void {
  event.preventDefault()
  event.stopPropagation()
}

export const isComposing = (event: KeyboardEvent) => event.nativeEvent.isComposing

/** Props for the wrapper of a table, a row or a card. */
export function formBlockProps(editor: Editor) {
  return {
    contentEditable: false,
    onMouseDown(event: MouseEvent) {
      event.stopPropagation()
      // Otherwise the browser moves the editor's caret next to the block
      if (editor.isEditable && !(event.target as Element).closest(FIELDS)) event.preventDefault()
    },
    // A field selects its text when it is entered, so the mouse would drag a dose into the next cell instead of
    // selecting it
    onDragStartCapture(event: DragEvent) {
      if (event.target instanceof HTMLElement && event.target.matches(FIELDS)) event.preventDefault()
    },
    onKeyDown(event: KeyboardEvent) {
      if (!event.ctrlKey && !event.metaKey) return event.stopPropagation()
      // A field's own history knows nothing of chosen options or deleted rows
      undoByKey(editor, event.nativeEvent)
    },
  }
}

const SKIPPED_BY_TAB =
  '.block-remove, [data-suggested-values-strip] button, [data-ask-ai-remove-row-strip] button'

/**
 * Tab in a field skips the buttons that delete a row or a column, or accept what is suggested for it: what is typed next
 * would press them with its first space. Shift+Tab stops there.
 */
function skipRowButtons({ currentTarget, target }: KeyboardEvent): void {
  if (!(target instanceof Element) || !target.matches(FIELDS)) return
  const buttons = currentTarget.querySelectorAll<HTMLElement>(SKIPPED_BY_TAB)
  const setTabIndex = (tabIndex: number) => {
    for (const button of buttons) button.tabIndex = tabIndex
  }
  setTabIndex(-1)
  target.addEventListener('blur', () => setTabIndex(0), { once: true })
}

/** Selects the text of the field that Tab goes to, which the browser does for an input, but not for a textarea. */
function selectNextField({ currentTarget }: KeyboardEvent): void {
  const select = ({ target }: Event) => {
    if (target instanceof HTMLTextAreaElement) target.select()
  }
  currentTarget.addEventListener('focusin', select)
  // The focus moves right after this event
  setTimeout(() => currentTarget.removeEventListener('focusin', select))
}

/**
 * Tab on a block's last control goes to the text after the block. The browser would skip that text, since it only
 * stops at controls.
 */
export function handleTab(place: NodePlace, event: KeyboardEvent): void {
  if (event.key !== 'Tab') return
  selectNextField(event)
  if (event.shiftKey) return
  skipRowButtons(event)
  const controls = event.currentTarget.querySelectorAll(`:is(button, ${FIELDS}):enabled`)
  const found = findViewNode(place)
  if (!found || event.target !== controls[controls.length - 1]) return
  const { state, view } = place.editor
  let $after = state.doc.resolve(found.pos + found.node.nodeSize)
  if (!$after.nodeAfter && $after.depth) $after = state.doc.resolve($after.after())
  if (!$after.nodeAfter?.isTextblock) return
  event.preventDefault()
  view.dispatch(state.tr.setSelection(Selection.near($after)).scrollIntoView())
  view.focus()
}

/** Focuses the first field of the node at `pos`, once React has rendered it. */
export function focusFieldOf(editor: Editor, pos: number, selector = FIELDS): void {
  const element = editor.view.nodeDOM(pos)
  if (!(element instanceof Element)) return
  const focus = () => element.querySelector<HTMLElement>(selector)?.focus()
  // Renders the field at once: before the next frame, a typed letter would be lost
  queueMicrotask(() => {
    flushSync(() => {})
    focus()
  })
  // The doctor may already be in its next field
  requestAnimationFrame(() => element.contains(document.activeElement?.closest(FIELDS) ?? null) || focus())
}
