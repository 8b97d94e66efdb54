// Adds a copy to a note in which the doctor is writing.
import type { Editor, JSONContent } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import type { Transaction } from '@tiptap/pm/state'
import { setNodeAttributes, userEdit } from '@/features/editor'
import type { CopyMergeResult } from '../merge/merge-copy'
import { childrenOf, withoutBlankEnd } from '../merge/nodes'
import { isBlankRow } from '../merge/entry'

/** The caret stays where it is, also in an empty paragraph at the end. */
export function mergeIntoEditor(editor: Editor, merge: (existing: JSONContent[]) => CopyMergeResult): void {
  const { doc, selection, tr } = editor.state
  const existing = withoutBlankEnd(childrenOf(editor.getJSON()), selection.$to.index(0) + 1)
  // Otherwise all that a letter at the top moves down would be replaced
  tr.delete(doc.resolve(0).posAtIndex(existing.length), doc.content.size)
  changeContent(tr, merge(existing).mergedContent)
  editor.view.dispatch(tr.setMeta(userEdit, true))
}

/**
 * Replaces only what differs, each part by itself: a caret between two of them stays, and so does a focused field. A blank
 * row at the end stays there, too, as the doctor may be about to fill it.
 */
export function changeContent(tr: Transaction, content: JSONContent[]): void {
  changeChildren(tr, 0, tr.doc.type.schema.nodeFromJSON({ type: 'doc', content }).children)
}

const isBlank = (node?: Node) => node !== undefined && isBlankRow(node.toJSON() as JSONContent)

/** The position is the start of the parent's content. */
function changeChildren(tr: Transaction, position: number, next: readonly Node[]): void {
  const $start = tr.doc.resolve(position)
  const { children } = $start.parent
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
      changeChildren(tr, from + 1, changed.children)
      if (!node.sameMarkup(changed)) setNodeAttributes(tr, from, changed.attrs)
    } else tr.replaceWith(from, from + node.nodeSize, changed)
  }
}
