import type { Editor } from '@tiptap/core'
import { redoNoScroll, undoNoScroll } from '@tiptap/pm/history'
import type { Node } from '@tiptap/pm/model'
import type { Transaction } from '@tiptap/pm/state'
import { findScrollContainer, visibleBoundsOf } from '../popups'

const HALF_LINE = 12

/** Undoes or redoes the note's last change if these are the keys for it, once: both a row and its table pass them on. */
export function undoByKey({ state, view }: Editor, event: KeyboardEvent): void {
  if (event.defaultPrevented) return
  const key = event.key.toLowerCase()
  if (!(event.ctrlKey || event.metaKey) || event.altKey || (key !== 'z' && key !== 'y')) return
  event.preventDefault()
  const step = key === 'y' || event.shiftKey ? redoNoScroll : undoNoScroll
  const field = view.dom.contains(document.activeElement) ? document.activeElement : null
  step(state, (tr) => {
    view.dispatch(tr)
    // The field with the focus may have gone with the change
    if (field && !field.isConnected && isCaretAtChange(tr)) view.focus()
  })
}

/** Whether the caret is at the change, or in the section right above one that was removed. */
function isCaretAtChange(undone: Transaction): boolean {
  const { from, to } = undone.changedRange() ?? { from: 0, to: -1 }
  const { $head, empty } = undone.selection
  const isIn = (pos: number) => from <= pos && pos <= to
  return empty && $head.parent.isTextblock && (isIn($head.pos) || isIn($head.after(1)))
}

/** The innermost place where two notes begin to differ: a table's attributes may change together with a row. */
function findChange(before: Node, now: Node): number | null {
  let position = before.content.findDiffStart(now.content)
  for (let inner = position; inner !== null;) {
    position = inner
    const [old, changed] = [before.nodeAt(position), now.nodeAt(position)]
    inner =
      old && old.type === changed?.type ? old.content.findDiffStart(changed.content, position + 1) : null
  }
  return position
}

/** The box of what is at a position, or of what precedes it if a table's last row was removed. */
function boxAt({ state, view }: Editor, position: number): { top: number; bottom: number } | undefined {
  const { parent, nodeAfter, nodeBefore } = state.doc.resolve(position)
  if (parent.inlineContent) return view.coordsAtPos(position)
  const element = view.nodeDOM(nodeAfter ? position : position - (nodeBefore?.nodeSize ?? 1))
  if (!(element instanceof Element)) return undefined
  // The element of a table's row has no box of its own
  const box = element.getBoundingClientRect()
  return box.height > 0 ? box : element.firstElementChild?.getBoundingClientRect()
}

/** Out of sight, an undo would go unnoticed. */
export function scrollToUndone(editor: Editor, { before }: Transaction): void {
  // By the next frame, a row that came back has been drawn
  requestAnimationFrame(() => {
    if (editor.isDestroyed) return
    const position = findChange(before, editor.state.doc)
    const box = position === null ? undefined : boxAt(editor, position)
    if (!box) return
    const { dom } = editor.view
    const visible = visibleBoundsOf(dom)
    if (box.bottom < visible.top + HALF_LINE || box.top > visible.bottom - HALF_LINE)
      findScrollContainer(dom).scrollBy({ top: box.top - (visible.top + visible.bottom) / 2 })
  })
}
