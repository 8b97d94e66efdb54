// A view's controls act on its node as it is in the document now, not as it was at the last render.

import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import type { Transaction } from '@tiptap/pm/state'
import { closeHistory } from '@tiptap/pm/history'
import type { NodeAttrs } from '@/features/note/blocks'
import { userEdit } from '../../editing/transactions'

export interface NodePlace {
  editor: Editor
  getPos: () => number | undefined
}

export interface FoundNode {
  pos: number
  node: Node
}

/** Undefined when the node has left the document. */
export function findViewNode({ editor, getPos }: NodePlace): FoundNode | undefined {
  const pos = editor.isDestroyed ? undefined : getPos()
  if (pos === undefined || pos > editor.state.doc.content.size) return undefined
  const node = editor.state.doc.nodeAt(pos)
  return node ? { pos, node } : undefined
}

type Change = (tr: Transaction, found: FoundNode) => void

/** The field that had the focus at the last change. */
let lastField: Element | null = null

/**
 * Dispatches the doctor's change, which may share an undo step with the one before in the same field. False when the
 * node is gone.
 */
export function typeIntoNode(place: NodePlace, change: Change): boolean {
  const found = findViewNode(place)
  if (!found) return false
  const { tr } = place.editor.state
  // A row is one node: what is typed quickly in two of its fields would be undone together
  if (document.activeElement !== lastField) closeHistory(tr)
  lastField = document.activeElement
  change(tr, found)
  if (tr.docChanged || tr.selectionSet) place.editor.view.dispatch(tr.setMeta(userEdit, tr.docChanged))
  return true
}

/** Like `typeIntoNode`, as an undo step of its own. */
export const changeNode = (place: NodePlace, change: Change) =>
  typeIntoNode(place, (tr, found) => change(closeHistory(tr), found))

export const deleteViewNode = (place: NodePlace) =>
  changeNode(place, (tr, { pos, node }) => tr.delete(pos, pos + node.nodeSize))

/** Unlike attribute steps, these join into one undo step when they follow each other, as typed letters do. */
export function mergeAttrs(tr: Transaction, { pos, node }: FoundNode, patch: NodeAttrs): void {
  tr.setNodeMarkup(pos, undefined, { ...node.attrs, ...patch })
}

/** Visits the nodes below `doc`, entering only those of the given types. */
export function walkInto(
  doc: Node,
  containers: readonly string[],
  visit: (node: Node, pos: number) => void,
): void {
  doc.descendants((node, pos) => {
    visit(node, pos)
    return containers.includes(node.type.name)
  })
}
