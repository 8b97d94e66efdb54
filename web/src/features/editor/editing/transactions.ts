// Positions are directly before a node. Callers dispatch the transaction.

import { TextSelection, type Transaction } from '@tiptap/pm/state'
import type { NodeAttrs } from '@/features/note/blocks'

export { userEdit } from '@/features/note/blocks'

/** A section cannot be empty, so deleting its only child deletes the section. */
export function deleteNodeOrSection(tr: Transaction, position: number): void {
  const node = tr.doc.nodeAt(position)
  if (!node) return
  const $position = tr.doc.resolve(position)
  if ($position.parent.type.name === 'sectionBlock' && $position.parent.childCount === 1) {
    tr.delete($position.before(), $position.after())
  } else tr.delete(position, position + node.nodeSize)
}

const contentEnd = (tr: Transaction, position: number) =>
  position + 1 + (tr.doc.nodeAt(position)?.content.size ?? 0)

export function moveCaretToNodeEnd(tr: Transaction, position: number): void {
  tr.setSelection(TextSelection.create(tr.doc, contentEnd(tr, position)))
}

/** For a default text, which is typed over: "No" must not become "YesNo". */
export function selectNodeText(tr: Transaction, position: number): void {
  tr.setSelection(TextSelection.create(tr.doc, position + 1, contentEnd(tr, position)))
}

export function replaceNodeText(tr: Transaction, position: number, text: string): void {
  const from = position + 1
  const to = contentEnd(tr, position)
  if (text) tr.replaceWith(from, to, tr.doc.type.schema.text(text))
  else if (to > from) tr.delete(from, to)
}

export function setNodeAttributes(tr: Transaction, position: number, patch: NodeAttrs): void {
  for (const [name, value] of Object.entries(patch)) tr.setNodeAttribute(position, name, value)
}
