// Positions are directly before a node. Callers dispatch the transaction.

import type { JSONContent } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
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

type IsBlankRow = (row: JSONContent) => boolean

/**
 * Replaces only what differs, each part by itself: a caret between two of them stays, and so does a focused field. A blank
 * row at the end stays there, too, as the doctor may be about to fill it.
 */
export function changeContent(tr: Transaction, content: JSONContent[], isBlankRow: IsBlankRow): void {
  changeChildren(tr, 0, tr.doc.type.schema.nodeFromJSON({ type: 'doc', content }).children, isBlankRow)
}

/** The position is the start of the parent's content. */
function changeChildren(
  tr: Transaction,
  position: number,
  next: readonly Node[],
  isBlankRow: IsBlankRow,
): void {
  const $start = tr.doc.resolve(position)
  const { children } = $start.parent
  const isBlank = (node?: Node) => node !== undefined && isBlankRow(node.toJSON() as JSONContent)
  const keepsLast = isBlank(children.at(-1)) && !isBlank(next[children.length - 1])
  const nodes = keepsLast ? children.slice(0, -1) : children
  const shorter = Math.min(nodes.length, next.length)
  let equalAtEnd = 0
  while (equalAtEnd < shorter && nodes.at(-1 - equalAtEnd)!.eq(next.at(-1 - equalAtEnd)!)) equalAtEnd++

  // From the end, so that the positions before it still hold
  const pairs = shorter - equalAtEnd
  const added = next.slice(pairs, next.length - equalAtEnd)
  tr.replaceWith($start.posAtIndex(pairs), $start.posAtIndex(nodes.length - equalAtEnd), added)
  for (let index = pairs - 1; index >= 0; index--) {
    const node = nodes[index]!
    const changed = next[index]!
    const from = $start.posAtIndex(index)
    if (node.eq(changed)) continue
    if (node.type === changed.type && node.childCount > 0 && !node.isTextblock) {
      changeChildren(tr, from + 1, changed.children, isBlankRow)
      if (!node.sameMarkup(changed)) setNodeAttributes(tr, from, changed.attrs)
    } else tr.replaceWith(from, from + node.nodeSize, changed)
  }
}
