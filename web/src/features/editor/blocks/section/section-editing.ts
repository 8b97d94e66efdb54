import type { Editor } from '@tiptap/core'
import { GapCursor } from '@tiptap/pm/gapcursor'
import { Fragment, Slice, type Node } from '@tiptap/pm/model'
import { Plugin, Selection, TextSelection, type Transaction } from '@tiptap/pm/state'
import { isClinicalField } from '../../editing/clinical-fields'

const isSection = (node: Node | null) => node?.type.name === 'sectionBlock'

/**
 * Backspace in a section's empty first line removes that line, if it can, and moves the caret into the title.
 */
export function backspaceIntoTitle({ state, view }: Editor): boolean {
  const { empty, $from } = state.selection
  if (!empty || $from.depth < 2 || !$from.parent.isTextblock || $from.parent.content.size) return false
  const section = $from.node(-1)
  if (!isSection(section) || $from.index(-1) > 0) return false
  if (section.childCount > 1) view.dispatch(state.tr.delete($from.before(), $from.after()))

  const element = view.nodeDOM($from.before(-1))
  const title = element instanceof Element ? element.querySelector<HTMLElement>('[data-section-title]') : null
  title?.focus()
  if (title) document.getSelection()?.collapse(title, title.childNodes.length)
  return true
}

/**
 * Backspace or Delete towards a section or a clinical block would select it whole, and the next letter would replace
 * it. They only remove a blank line there, and move the caret on.
 */
export function stopAtBlockEdge({ state: { selection, tr }, view }: Editor, direction: -1 | 1): boolean {
  const { empty, $from } = selection
  const stopsAt = (block?: Node | null) => block?.type.spec.isolating && block.type.name !== 'table'
  // An arrow key can place the caret between two blocks, such as above a table
  if (selection instanceof GapCursor) return !!stopsAt(direction < 0 ? $from.nodeBefore : $from.nodeAfter)
  const edge = direction < 0 ? 0 : $from.parent.content.size
  if (
    !empty ||
    !$from.parent.isTextblock ||
    !$from.parent.type.isInGroup('block') ||
    $from.parentOffset !== edge
  )
    return false
  const neighbour = $from.node(-1).maybeChild($from.index(-1) + direction)
  if (!neighbour || !stopsAt(neighbour)) return false

  const $gap = tr.doc.resolve(direction < 0 ? $from.before() : $from.after())
  const next = Selection.findFrom($gap, direction, true)
  const isInside = next && Math.abs(next.from - $gap.pos) < neighbour.nodeSize
  if (isInside) tr.setSelection(next)
  const isLastLine = $from.after() === tr.doc.content.size
  if (!$from.parent.content.size && !isLastLine) tr.delete($from.before(), $from.after())
  view.dispatch(isInside ? tr.scrollIntoView() : tr)
  return true
}

/** Keeps sections at the top level, and gives a pasted one a key of its own. */
export const topLevelSections = () =>
  new Plugin({
    props: {
      transformPasted: (slice, { state, dragging }) => {
        const pasted = withoutEnclosingSection(slice)
        return dragging?.move ? pasted : withFreeKeys(pasted, state.doc)
      },
      // Several sections go below the line with the caret: the last would take in the rest of it
      handlePaste({ state: { selection, tr }, dispatch }, _event, { content }) {
        const line = selection.$to.parent
        const isText = line.isTextblock && !isClinicalField(line)
        if (isText && content.childCount > 1 && isSection(content.lastChild)) {
          tr.deleteSelection()
          dispatch(tr.setSelection(TextSelection.create(tr.doc, tr.selection.$to.end())))
        }
        return false
      },
    },
    appendTransaction: (transactions, _before, state) => {
      if (!transactions.some(({ docChanged }) => docChanged)) return null
      const { tr } = state
      while (liftLastNestedSection(tr));
      return tr.docChanged ? tr : null
    },
  })

/** Text that was copied from inside one section is pasted as text, not as another section with that title. */
function withoutEnclosingSection(slice: Slice): Slice {
  const { content, openStart, openEnd } = slice
  const isEnclosed = content.childCount === 1 && isSection(content.firstChild) && openStart > 0 && openEnd > 0
  return isEnclosed ? new Slice(content.child(0).content, openStart - 1, openEnd - 1) : slice
}

function withFreeKeys({ content, openStart, openEnd }: Slice, doc: Node): Slice {
  const taken = new Set<unknown>(doc.children.filter(isSection).map(({ attrs }): unknown => attrs.sectionKey))
  const blocks = content.content.map((block) =>
    isSection(block) && taken.has(block.attrs.sectionKey)
      ? copyWithSectionKey(block, crypto.randomUUID())
      : block,
  )
  return new Slice(Fragment.from(blocks), openStart, openEnd)
}

/** A section's tables carry its key too. */
export function copyWithSectionKey(node: Node, sectionKey: string): Node {
  if (!('sectionKey' in node.attrs)) return node
  const children = node.children.map((child) => copyWithSectionKey(child, sectionKey))
  return node.type.create({ ...node.attrs, sectionKey }, children, node.marks)
}

/** Puts it right after its top-level ancestor. Going backwards keeps several sections in their order. */
function liftLastNestedSection(tr: Transaction): boolean {
  let position = -1
  tr.doc.descendants((node, pos, parent) => {
    if (isSection(node) && parent !== tr.doc) position = pos
    return !node.isTextblock
  })
  if (position < 0) return false

  const $section = tr.doc.resolve(position)
  const section = $section.nodeAfter!
  const end = position + section.nodeSize
  const target = $section.after(1)
  const hadCaret = tr.selection.from > position && tr.selection.from <= end
  tr.insert(target, section)
  if (hadCaret) tr.setSelection(Selection.near(tr.doc.resolve(target + section.nodeSize - 1), -1))
  if ($section.parent.childCount > 1) tr.delete(position, end)
  else tr.replaceWith(position, end, tr.doc.type.schema.node('paragraph'))
  return true
}
