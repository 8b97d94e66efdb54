// The text fields of clinical blocks, such as a diagnosis or the value beside a label. Each is one line with a fixed
// place: the commands for paragraphs would take the field's block apart.

import { commands, Extension, isMacOS, type Editor, type RawCommands } from '@tiptap/core'
import { Fragment, Slice, type Node, type ResolvedPos } from '@tiptap/pm/model'
import { AllSelection, Plugin, Selection, TextSelection, type EditorState } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { noteMarkdownToJson } from '@/features/note/sections'
import { onOneLine } from '../node-views/attribute-field'

const PARAGRAPHS = ['paragraph', 'heading', 'codeBlock']

export const isClinicalField = ({ isTextblock, type }: Node) => isTextblock && !PARAGRAPHS.includes(type.name)

export function selectsClinicalField({ doc, selection }: Pick<EditorState, 'doc' | 'selection'>): boolean {
  let found = false
  doc.nodesBetween(selection.from, selection.to, (node) => {
    found ||= isClinicalField(node)
    return !found
  })
  return found
}

const paragraphCommands = [
  'clearNodes',
  'setNode',
  'toggleNode',
  'toggleList',
  'toggleWrap',
  'wrapIn',
] as const

function onlyInParagraphs<Name extends keyof RawCommands>(name: Name): Partial<RawCommands> {
  const command = (commands as RawCommands)[name] as (...args: unknown[]) => (props: unknown) => boolean
  const guarded =
    (...args: unknown[]) =>
    (props: { state: EditorState }) =>
      !selectsClinicalField(props.state) && command(...args)(props)
  return { [name]: guarded }
}

/** Undefined if the content fits into a field as it is. Otherwise its text, since it would split the field's block. */
function textOnOneLine({ content, openStart }: Slice, data: DataTransfer | null): string | undefined {
  const { firstChild } = content
  let hasBreaks = false
  let hasBlocks = false
  content.descendants((node) => {
    hasBreaks ||= node.type.name === 'hardBreak'
    hasBlocks ||= node.isAtom && !node.isInline
  })
  const isInline =
    firstChild?.isText || (content.childCount === 1 && firstChild?.isTextblock && openStart > 0)
  if (!firstChild || (isInline && !hasBreaks)) return undefined
  const text = content.textBetween(0, content.size, '\n', '\n').trim()
  // Tables and vitals keep their values in attributes
  return onOneLine(hasBlocks || !text ? (data?.getData('text/plain') ?? '') : text)
}

/**
 * The text of several copied fields, for a line that can't be replaced by them. It would take only the first, and the rest
 * would make an entry without a name, which is not published.
 */
function fieldsAsText({ content, openStart }: Slice, $target: ResolvedPos, data: DataTransfer | null) {
  const { firstChild: block } = content
  const lines: Node[] = []
  content.descendants((node) => !(node.isTextblock && lines.push(node)))
  if (!block || !openStart || block.type.name === 'sectionBlock') return undefined
  if (!$target.parent.isTextblock || lines.length < 2 || !isClinicalField(lines[0]!)) return undefined
  const index = $target.index(-1)
  if (!$target.parent.content.size && $target.node(-1).canReplaceWith(index, index, block.type))
    return undefined
  const blocks = noteMarkdownToJson(data?.getData('text/plain') ?? '')?.content
  return blocks?.length ? Slice.maxOpen(Fragment.fromJSON(block.type.schema, blocks), false) : undefined
}

const spansClinicalFields = ({ selection: { $from, $to } }: EditorState) =>
  !$from.sameParent($to) && isClinicalField($from.parent) && isClinicalField($to.parent)

/** From the text of one section to that of another, or of a line outside. */
function spansSections({ doc, selection: { $from, $to } }: EditorState): boolean {
  const [first, last] = [$from, $to].map(($pos) => doc.maybeChild($pos.index(0)))
  const isSection = first?.type.name === 'sectionBlock' || last?.type.name === 'sectionBlock'
  return !!$from.depth && !!$to.depth && first !== last && isSection
}

/**
 * Removes what is selected of each field or section. The editor's own commands would also join them, and so give the
 * rest of the last the label or title of the first.
 */
function deleteWithoutJoining({ state, dispatch }: EditorView): boolean {
  const { doc, tr, selection } = state
  const { from, to, $from, $to } = selection
  if (spansSections(state)) {
    // Backwards, as a deletion moves what follows it. A section that is selected to its end goes with its title.
    const hasRest = !!doc.textBetween(to, $to.end(1), '', ' ')
    if (hasRest) tr.delete($to.start(1), to)
    tr.delete($from.after(1), hasRest ? $to.before(1) : $to.after(1)).delete(from, $from.end(1))
  } else if (spansClinicalFields(state)) {
    doc.nodesBetween(from, to, (node, pos) => {
      if (!node.isTextblock) return
      const [start, end] = [Math.max(from, pos + 1), Math.min(to, pos + 1 + node.content.size)]
      tr.delete(tr.mapping.map(start), tr.mapping.map(end))
    })
  } else return false
  dispatch(tr.setSelection(TextSelection.create(tr.doc, from)))
  return true
}

/** The editor then inserts the text where the selection began. */
const deleteBeforeTyping = (view: EditorView) => deleteWithoutJoining(view) && false

/** One of several selected lines stays for what is typed next, which would otherwise go into the text below. */
function deleteAllButOneLine({ state: { tr }, dispatch }: EditorView): boolean {
  const end = tr.insertText(' ').selection.from
  dispatch(tr.delete(end - 1, end))
  return true
}

/** The same for an input method, a dictation or the emoji panel, which change the page without `handleTextInput`. */
function deleteBeforeInsertion(view: EditorView, event: Event): boolean {
  const { selection } = view.state
  const isTyped = event.type === 'compositionstart' || (event as InputEvent).inputType === 'insertText'
  const selectsLines =
    selection instanceof AllSelection ||
    (selection instanceof TextSelection && !selection.$from.sameParent(selection.$to))
  if (isTyped && selectsLines && view.editable && !deleteWithoutJoining(view)) deleteAllButOneLine(view)
  return false
}

/** Text that is dragged into another field is copied: its removal here would be an undo step of its own. */
function keepDraggedText(view: EditorView, event: Event): boolean {
  if ((event as InputEvent).inputType !== 'deleteByDrag' || !view.dragging) return false
  event.preventDefault()
  return true
}

/** A selection that is dragged onto a table ends in the text after it, or before it if a section without text is next. */
function createSelectionBetween({ state }: EditorView, $anchor: ResolvedPos, $head: ResolvedPos) {
  // A click there sets the gap cursor, for a new line between two blocks
  const isDragged = window.event?.type === 'mousemove'
  if (!isDragged || $head.parent.isTextblock || $anchor.pos !== $head.pos) return null
  const direction = $head.pos < state.selection.anchor ? -1 : 1
  const next = Selection.findFrom($head, direction, true)
  const skipsSection = next && Math.abs(next.$head.index(0) - $head.index(0)) > 1
  return skipsSection ? Selection.findFrom($head, -direction, true) : null
}

/** False from the start of one field to an edge of another: such whole lines go with their labels. */
function selectsPartOfLines(state: EditorState): boolean {
  const { $from, $to } = state.selection
  return (
    spansSections(state) ||
    $from.parentOffset > 0 ||
    ($to.parentOffset > 0 && $to.parentOffset < $to.parent.content.size)
  )
}

/** Such as all items of a list. A blank line at the end stays anyway. */
function selectsWholeLines(state: EditorState): boolean {
  const { $from, $to } = state.selection
  const isWhole = !$from.parentOffset && $to.parentOffset > 0 && $to.parentOffset === $to.parent.content.size
  const isText = state.selection instanceof TextSelection && !selectsClinicalField(state)
  return isWhole && isText && !$from.sameParent($to) && !spansSections(state)
}

const deleteLines = (view: EditorView) =>
  selectsWholeLines(view.state) ? deleteAllButOneLine(view) : deleteWithoutJoining(view)

/** Where this returns false, the editor's own command is right. */
const deleteSelectedLines = ({ editor: { state, view } }: { editor: Editor }) =>
  (selectsPartOfLines(state) || selectsWholeLines(state)) && deleteLines(view)

function handleCut(view: EditorView, event: ClipboardEvent): boolean {
  const { selection } = view.state
  // Unlike the editor's own handler, this one is also called when the note is read-only
  if (!view.editable || !event.clipboardData || !deleteLines(view)) return false
  const { dom, text } = view.serializeForClipboard(selection.content())
  event.clipboardData.setData('text/html', dom.innerHTML)
  event.clipboardData.setData('text/plain', text)
  event.preventDefault()
  return true
}

function handlePaste(view: EditorView, { clipboardData }: ClipboardEvent, slice: Slice): boolean {
  if (slice.size) deleteWithoutJoining(view)
  const { selection, tr } = view.state
  if (!isClinicalField(selection.$from.parent) || !isClinicalField(selection.$to.parent)) {
    const lines = fieldsAsText(slice, selection.$from, clipboardData)
    if (lines) view.dispatch(tr.replaceSelection(lines).scrollIntoView())
    return !!lines
  }
  const text = textOnOneLine(slice, clipboardData)
  if (text) view.dispatch(tr.insertText(text).scrollIntoView())
  return text !== undefined
}

function handleDrop(view: EditorView, event: DragEvent, slice: Slice, moved: boolean): boolean {
  const { doc, selection, tr } = view.state
  const target = view.posAtCoords({ left: event.clientX, top: event.clientY })
  if (!target) return false
  // Dropped onto itself, the selection would join its fields
  if (moved && selection.from <= target.pos && target.pos <= selection.to) return true
  const $target = doc.resolve(target.pos)
  const isField = isClinicalField($target.parent)
  // A whole block goes beside the field's block
  const isInline = slice.openStart || slice.content.firstChild?.isInline
  const lines = isField ? undefined : fieldsAsText(slice, $target, event.dataTransfer)
  const text = isField && isInline ? textOnOneLine(slice, event.dataTransfer) : undefined
  if (!lines && text === undefined) return false
  if (moved) tr.deleteSelection()
  const pos = tr.mapping.map(target.pos)
  if (text !== undefined) tr.insertText(text, pos)
  tr.setSelection(TextSelection.create(tr.doc, pos, pos + (text?.length ?? 0)))
  if (lines) tr.replaceSelection(lines)
  view.focus()
  view.dispatch(tr.setMeta('uiEvent', 'drop'))
  return true
}

/** A key that is held to clear a field must not go on to shorten the one before. */
function stopHeldBackspace({ state }: EditorView, event: KeyboardEvent): boolean {
  const { empty, $from } = state.selection
  const isAtStart = empty && $from.parentOffset === 0 && isClinicalField($from.parent)
  if (event.key !== 'Backspace' || !event.repeat || !isAtStart) return false
  event.preventDefault()
  return true
}

/** At the edge of a text, a modifier makes no difference: only the plain keys' handlers keep fields and sections apart. */
function deleteAsPlainKey(view: EditorView, event: KeyboardEvent): boolean {
  const { key, shiftKey, ctrlKey, metaKey, altKey } = event
  const { empty, $from } = view.state.selection
  const edge = { Backspace: 0, Delete: $from.parent.content.size }[key]
  const isChanged = ctrlKey || metaKey || (altKey && isMacOS()) || (shiftKey && key === 'Backspace')
  if (!isChanged || edge === undefined || (empty && $from.parentOffset !== edge)) return false
  const plain = new KeyboardEvent('keydown', { key })
  return !!view.someProp('handleKeyDown', (handle) => handle(view, plain))
}

/** Enter leaves a selection across fields or sections as it is. */
const keepSpanning = ({ editor }: { editor: Editor }) =>
  spansClinicalFields(editor.state) || spansSections(editor.state)

export const clinicalFields = Extension.create({
  name: 'clinicalFields',
  addCommands: () => Object.assign({}, ...paragraphCommands.map(onlyInParagraphs)) as Partial<RawCommands>,
  addKeyboardShortcuts: () => ({
    Enter: keepSpanning,
    'Shift-Enter': keepSpanning,
    'Mod-Enter': keepSpanning,
    Backspace: deleteSelectedLines,
    Delete: deleteSelectedLines,
    // Selects the field first, as in a table's cells: the next letter would replace the whole note
    'Mod-a'({ editor }) {
      const { $from, $to } = editor.state.selection
      const isWhole = $from.parentOffset === 0 && $to.parentOffset === $to.parent.content.size
      if (isWhole || !$from.sameParent($to) || !isClinicalField($from.parent)) return false
      return editor.commands.setTextSelection({ from: $from.start(), to: $from.end() })
    },
  }),
  addProseMirrorPlugins: () => [
    new Plugin({
      props: {
        createSelectionBetween,
        handlePaste,
        handleDrop,
        handleTextInput: deleteBeforeTyping,
        handleKeyDown: deleteAsPlainKey,
        handleDOMEvents: {
          keydown: stopHeldBackspace,
          cut: handleCut,
          compositionstart: deleteBeforeInsertion,
          beforeinput: (view, event) => keepDraggedText(view, event) || deleteBeforeInsertion(view, event),
        },
      },
    }),
  ],
})
