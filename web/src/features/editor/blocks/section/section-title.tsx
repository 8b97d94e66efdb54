/*
 * Shows a section's `displayName` as an editable heading and keeps the two in step. Typing goes
 * from the element to the document through `rename`; other changes, such as undo, come back as the
 * `title` prop and are written into the element by `showTitle`. The heading has no React children,
 * so code that changes the name must keep both sides equal. Keys at the edges of the title also
 * add or remove lines around it.
 */
import { isMacOS } from '@tiptap/core'
import { TextSelection } from '@tiptap/pm/state'
import type { Node } from '@tiptap/pm/model'
import { memo, useLayoutEffect, useRef, type ClipboardEvent, type KeyboardEvent } from 'react'
import { changeNode, findViewNode, mergeAttrs, typeIntoNode, type NodePlace } from '../shared/view-node'

interface SectionTitleProps {
  place: NodePlace
  title: string
  editable: boolean
}

/** The browser owns the element's text, so that typing keeps its caret. */
export const SectionTitle = memo(function SectionTitle({ place, title, editable }: SectionTitleProps) {
  const ref = useRef<HTMLHeadingElement>(null)

  const showTitle = () => {
    const element = ref.current!
    const isFocused = document.activeElement === element
    // While the doctor types, a render may still bring an earlier title
    const isEarlierTitle = isFocused && findViewNode(place)?.node.attrs.displayName !== title
    // Equal text is left alone because writing it would lose the caret. If the document already
    // says "Plan B" and a render brings "Plan", the element keeps what was typed; after an undo
    // both say "Plan", and it is written.
    if (element.textContent === title || isEarlierTitle) return
    element.textContent = title
    if (isFocused) document.getSelection()?.collapse(element, element.childNodes.length)
  }
  // Without a dependency list it runs after each render of the title, before the browser paints.
  useLayoutEffect(showTitle)

  const rename = () => {
    const element = ref.current!
    const displayName = element.textContent
    // A left-over line break would hide the placeholder
    if (!displayName) element.replaceChildren()
    typeIntoNode(place, (tr, section) => mergeAttrs(tr, section, { displayName }))
  }

  // Keys that match no branch return before `preventDefault`, so the browser handles them. `end
  // === 0` and `start === text.length` hold only for a bare caret at that edge: with text
  // selected, Backspace and Delete remove the selection as usual.
  const onKeyDown = (event: KeyboardEvent) => {
    const element = ref.current!
    const text = element.textContent
    const { start, end } = caretOffsetsIn(element)
    // During composition, Enter and Backspace belong to the input method.
    if (event.nativeEvent.isComposing) return
    // The browser's own select-all leaves the title for the note around it
    if (isSelectAll(event)) document.getSelection()?.selectAllChildren(element)
    else if (event.key === 'Enter') splitTitle(place, element, text.slice(0, start), text.slice(end))
    else if (event.key === 'Backspace' && end === 0) deleteBlankBefore(place)
    else if (event.key === 'Delete' && start === text.length) deleteBlankFirstChild(place)
    else return
    event.preventDefault()
  }

  // Turns each line break and the blanks around it into one space. `insertText` fires an input
  // event, so `rename` stores the result.
  const pasteOnOneLine = (event: ClipboardEvent) => {
    event.preventDefault()
    document.execCommand(
      'insertText',
      false,
      event.clipboardData.getData('text/plain').replace(/\s*[\r\n]\s*/g, ' '),
    )
  }

  return (
    // oxlint-disable-next-line jsx-a11y/heading-has-content, jsx-a11y/no-noninteractive-element-interactions
    <h3
      ref={ref}
      data-section-title
      data-placeholder="Section name"
      contentEditable={editable && 'plaintext-only'}
      spellCheck={false}
      className="m-0 min-w-0 flex-1 whitespace-pre-wrap outline-none before:text-ink-faint [&[contenteditable=plaintext-only]:empty]:before:content-[attr(data-placeholder)]"
      onInput={rename}
      onKeyDown={editable ? onKeyDown : undefined}
      onPaste={editable ? pasteOnOneLine : undefined}
    />
  )
})

/**
 * Alt is ruled out because AltGr can report itself as Ctrl with Alt.
 */
const isSelectAll = ({ key, ctrlKey, metaKey, altKey }: KeyboardEvent) =>
  (isMacOS() ? metaKey : ctrlKey) && !altKey && key.toLowerCase() === 'a'

/**
 * Counts characters from the start of the element, so it also works when the text is split over
 * several nodes. Without a selection that starts in the title, the caret counts as being at the
 * end.
 */
function caretOffsetsIn(element: HTMLElement): { start: number; end: number } {
  const selection = document.getSelection()
  const range = selection?.rangeCount ? selection.getRangeAt(0) : undefined
  const { length } = element.textContent
  if (!range || !element.contains(range.startContainer)) return { start: length, end: length }
  const offsetOf = (container: globalThis.Node, offset: number) => {
    const before = document.createRange()
    before.setStart(element, 0)
    before.setEnd(container, offset)
    // A selection may end below the title. For "Plan" the end is then 4, not the length of all the
    // text up to there.
    return Math.min(length, before.toString().length)
  }
  return {
    start: offsetOf(range.startContainer, range.startOffset),
    end: offsetOf(range.endContainer, range.endOffset),
  }
}

/** Enter at the start makes room above the section. Elsewhere it starts a first paragraph with the rest of the title. */
function splitTitle(place: NodePlace, element: HTMLElement, before: string, after: string): void {
  const { schema, view } = place.editor
  // An empty title does not stop here: it goes on to the first paragraph.
  if (!before && after) {
    changeNode(place, (tr, { pos }) => tr.insert(pos, schema.node('paragraph')))
    return
  }
  // "Plan" with the caret at 2 becomes "Pl", and "an" opens the new paragraph. With nothing after
  // the caret or selection, the title stays as it is.
  if (after) element.textContent = before
  changeNode(place, (tr, section) => {
    if (after) mergeAttrs(tr, section, { displayName: before })
    // `pos + 1` is the start of the section's content, and `pos + 2` is inside the paragraph just
    // inserted there.
    tr.insert(section.pos + 1, schema.node('paragraph', null, after ? schema.text(after) : undefined))
    tr.setSelection(TextSelection.create(tr.doc, section.pos + 2))
  })
  // Moves the focus from the heading to the caret set above.
  view.focus()
}

const isBlankLine = (node: Node | null): node is Node => Boolean(node?.isTextblock && !node.content.size)

function deleteBlankBefore(place: NodePlace): void {
  changeNode(place, (tr, { pos }) => {
    // `nodeBefore` is null when the section comes first in its parent; then nothing is deleted.
    const { nodeBefore } = tr.doc.resolve(pos)
    if (isBlankLine(nodeBefore)) tr.delete(pos - nodeBefore.nodeSize, pos)
  })
}

function deleteBlankFirstChild(place: NodePlace): void {
  changeNode(place, (tr, { pos, node: { firstChild, childCount } }) => {
    // The last block stays even if it is blank, so the section is not left without content.
    if (childCount > 1 && isBlankLine(firstChild)) tr.delete(pos + 1, pos + 1 + firstChild.nodeSize)
  })
}
