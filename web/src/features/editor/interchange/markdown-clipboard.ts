import { Extension } from '@tiptap/core'
import { DOMParser, DOMSerializer, Fragment, Slice, type Node, type Schema } from '@tiptap/pm/model'
import { Plugin, Selection, TextSelection, type EditorState } from '@tiptap/pm/state'
import { CellSelection, isInTable, selectedRect, TableMap } from '@tiptap/pm/tables'
import type { EditorView } from '@tiptap/pm/view'
import { withWindowsLines } from '@common/windows-lines.ts'
import { markdownToCopy } from '@/features/note'
import { isSetApart, markExponents, surroundWithBlanks } from '@/features/note/blocks'
import { inlineMarkdownToJson, noteMarkdownToJson } from '@/features/note/sections'
import { copiedHtml, isReadableAnywhere, pastedNoteHtml, SLICE } from './copied-html'
import { parseInertHtml } from './sanitize-html'

/** Pasted plain text is read as markdown, and copied text is written as markdown, for other programs also as HTML. */
export const markdownClipboard = Extension.create({
  name: 'noteClipboard',
  addProseMirrorPlugins() {
    const { editor } = this
    const markdownOf = (blocks: Fragment) => editor.storage.markdown?.serializer.serialize(blocks) ?? ''
    let copied = Fragment.empty
    let plainText = ''
    // ProseMirror passes the whole selection here first, and then only its innermost nodes to the serialiser
    const serializeFragment: DOMSerializer['serializeFragment'] = (nodes, options) =>
      // A note takes a table's cells as text, since they would replace those of another row
      isReadableAnywhere(copied) && nodes.firstChild?.type.name !== 'tableRow'
        ? DOMSerializer.fromSchema(editor.schema).serializeFragment(nodes, options)
        : copiedHtml(editor.schema, nodes, markdownOf(copied))
    const parseSlice: DOMParser['parseSlice'] = (dom, options) => {
      // ProseMirror preserves the whitespace of plain text, and of what it has copied itself
      if (!options?.preserveWhitespace) {
        separateColumns(dom as HTMLElement, plainText)
        keepBlanks(dom as HTMLElement)
        keepNumbers(dom as HTMLElement)
        removeForeignLayout(dom as HTMLElement)
      }
      return DOMParser.fromSchema(editor.schema).parseSlice(dom, options)
    }
    return [
      new Plugin({
        view({ dom }) {
          // The editor's own handlers don't get the events of a cell
          dom.addEventListener('paste', pasteWithoutMarkup, true)
          return {}
        },
        // Pasted cells are left selected, and dropped lines with the rest of the last: the next letter would replace them
        appendTransaction: (transactions, _before, { selection, tr }) =>
          transactions.some(
            (change) =>
              change.docChanged &&
              change.selectionSet &&
              (selection instanceof CellSelection ||
                (change.getMeta('uiEvent') === 'drop' && !selection.$from.sameParent(selection.$to))),
          )
            ? tr.setSelection(Selection.near(selection.$to, -1))
            : null,
        props: {
          handleDOMEvents: {
            paste: (_, { clipboardData }) => void (plainText = clipboardData?.getData('text/plain') ?? ''),
            drop: (_, { dataTransfer }) => void (plainText = dataTransfer?.getData('text/plain') ?? ''),
          },
          handlePaste(view, _event, slice) {
            makeRoomForList(view, slice)
            return pasteBelowFilledCells(view, slice)
          },
          transformPastedHTML: (html) => markExponents(pastedNoteHtml(html, editor.schema)),
          transformPasted: (slice, { state, dragging }) =>
            dragging ? draggedText(slice) : withLineBelow(withoutSingleCell(slice), state),
          transformCopied(slice) {
            copied = copiedBlocks(slice, editor.schema)
            return slice
          },
          clipboardParser: { parseSlice } as DOMParser,
          clipboardSerializer: { serializeFragment } as DOMSerializer,
          // ProseMirror falls back to its own parser on null, although its types don't say so
          clipboardTextParser: (text, _context, asPlainText) =>
            (asPlainText ? null : parseText(text, editor.schema))!,
          clipboardTextSerializer(slice) {
            const text = markdownToCopy(markdownOf(copiedBlocks(slice, editor.schema)))
            return /windows/i.test(navigator.userAgent) ? withWindowsLines(text) : text
          },
        },
      }),
    ]
  },
})

/**
 * A table's cell or a section's title would show the asterisks of bold text that was copied from a note. What the HTML has
 * too is no markup, such as another editor's "2*3". Text that is struck through stays marked, as it may be an old dose.
 */
function pasteWithoutMarkup(event: ClipboardEvent): void {
  const { clipboardData, target } = event
  const html = clipboardData?.getData('text/html')
  const isPlainField = (target as Element).closest('input, textarea, [data-section-title]')
  if (!isPlainField || !html?.includes(SLICE)) return
  const copied = clipboardData!.getData('text/plain')
  const shown = parseInertHtml(html).textContent
  const text = copied.replace(/\S(.*\S)?/g, (line) => {
    const parts = shown.includes(line) || line.includes('~~') ? undefined : inlineMarkdownToJson(line)
    return parts?.map((part) => part.text).join('') || line
  })
  if (text === copied) return
  event.preventDefault()
  event.stopPropagation()
  document.execCommand('insertText', false, text.replace(/\s*[\r\n]\s*/g, ' '))
}

/**
 * Text from a dark page would be white on white. ProseMirror has moved the rules of a `<style>` into the elements. Excel's
 * column widths are too narrow here, but a wide table scrolls with them.
 */
function removeForeignLayout(pasted: HTMLElement): void {
  for (const columns of pasted.querySelectorAll('colgroup'))
    if (columns.children.length < 12) columns.remove()
  for (const { style } of pasted.querySelectorAll<HTMLElement>('[style]')) {
    style.removeProperty('color')
    style.removeProperty('font-family')
  }
}

const withSingleBlanks = (text: string) => text.replace(/\s+/g, ' ')
/** All else is inline in a note: a `span`, but also a `dt`, or the `mat-cell` of a web application. */
const BLOCKS = `address, article, aside, blockquote, br, dd, div, dl, fieldset, figcaption, figure, footer, form, h1, h2, h3,
  h4, h5, h6, header, hgroup, hr, li, ol, output, p, pre, section, table, tbody, td, tfoot, th, thead, tr, ul`

/**
 * On a web page, the layout alone may keep "Warfarin 2" and "5 days" apart. A browser copies it as styles, but not that of a
 * row in which the selection begins and ends: there, only the plain text has them apart.
 */
function separateColumns(pasted: HTMLElement, plainText: string): void {
  const shown = withSingleBlanks(plainText)
  const nodes = document.createNodeIterator(pasted, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT)
  let line = ''
  for (let node = nodes.nextNode(); node; node = nodes.nextNode()) {
    if (node instanceof Text) {
      const [joined, apart] = [withSingleBlanks(line + node.data), withSingleBlanks(`${line} ${node.data}`)]
      const isJoined = shown.includes(joined)
      const isApart = line !== '' && !isJoined && shown.includes(apart)
      if (isApart) node.before(' ')
      // The plain text lacks the "^" of an exponent. The end of a line will do, and saves seconds where each of thousands
      // of words has a tag
      line = (isApart ? apart : isJoined ? joined : node.data).slice(-99)
    } else if ((node as Element).matches(BLOCKS)) line = ''
  }
  for (const element of pasted.querySelectorAll<HTMLElement>('[style]'))
    if (!element.matches(BLOCKS) && isSetApart(element.style)) surroundWithBlanks(element)
}

const blockOf = ({ parentElement }: Text) => parentElement?.closest(BLOCKS)

/** Adds each blank between two tags to the text before it: below a heading or a list, ProseMirror would drop it. */
function keepBlanks(pasted: HTMLElement): void {
  const texts = document.createNodeIterator(pasted, NodeFilter.SHOW_TEXT)
  let last: Text | undefined
  for (let node = texts.nextNode(); node instanceof Text; node = texts.nextNode()) {
    if (!last || /[^ \t\r\n]/.test(node.data)) last = node
    else {
      if (blockOf(last) === blockOf(node) && !last.data.endsWith(node.data)) last.data += node.data
      node.data = ''
    }
  }
}

/** A note numbers a list from its first item: below "36. Caries", "46. Missing" would name tooth 37. */
function keepNumbers(pasted: HTMLElement): void {
  for (const item of pasted.querySelectorAll<HTMLLIElement>('ol > li[value]')) {
    const list = item.parentElement as HTMLOListElement
    const items = [...list.children]
    const above = items.indexOf(item)
    if (!above) list.start = item.value
    if (item.value === list.start + above) continue
    const rest = list.cloneNode() as HTMLOListElement
    rest.start = item.value
    rest.append(...items.slice(above))
    list.after(rest)
  }
}

/**
 * Words of one line come without their list or field. It would take in the line at whose start they are dropped, and leave
 * that selected for the next letter to replace.
 */
function draggedText(slice: Slice): Slice {
  let { content } = slice
  for (let depth = Math.min(slice.openStart, slice.openEnd); depth > 0 && content.childCount === 1; depth--)
    content = content.child(0).content
  return content.firstChild?.isInline ? new Slice(content, 0, 0) : slice
}

/** Null if anything else is pasted with it. */
const onlyTable = ({ content: { childCount, firstChild } }: Slice) =>
  childCount === 1 && firstChild?.type.name === 'table' ? firstChild : null

/** What was copied within a section comes with it. */
const topBlocks = ({ content, openStart }: Slice) =>
  openStart && content.firstChild?.type.name === 'sectionBlock' ? content.firstChild.content : content

/**
 * One value, which a spreadsheet copies as a table, and a note with the table around it. It would replace the text of the
 * cell that it is pasted into.
 */
function withoutSingleCell(slice: Slice): Slice {
  const { content } = slice
  const top = topBlocks(slice)
  const [table, row] = [top.firstChild, top.firstChild?.firstChild]
  const isSingle = [content, top, table, row].every((parent) => parent?.childCount === 1)
  return isSingle && table?.type.name === 'table' ? Slice.maxOpen(row!.firstChild!.content, false) : slice
}

/** Below a table or a separator, what is typed next needs a line. Cells that are pasted into those of a table don't. */
function withLineBelow(slice: Slice, state: EditorState): Slice {
  const { content, openStart } = slice
  if (isInTable(state) && onlyTable(slice)) return slice
  let last = content.lastChild
  while (last?.lastChild && !last.type.spec.isolating) last = last.lastChild
  return ['table', 'horizontalRule'].includes(last?.type.name ?? '')
    ? new Slice(content.addToEnd(state.schema.node('paragraph')), openStart, 1)
    : slice
}

const isList = (node: Node | null) => !!node?.type.isInGroup('list')

/** A pasted list never joins a line that has text: its first item would lose its number, and the others move up. */
function makeRoomForList({ state: { tr }, dispatch }: EditorView, slice: Slice): void {
  const top = topBlocks(slice)
  const isSingleItem = top.childCount === 1 && top.firstChild!.childCount === 1
  const { $from } = tr.deleteSelection().selection
  const { parent, parentOffset, pos } = $from
  const isBelow = parentOffset > 0 && isList(top.firstChild)
  const isAbove = parentOffset < parent.content.size && isList(top.lastChild)
  if (isSingleItem || !parent.type.isInGroup('block') || !(isBelow || isAbove)) return
  const depth = $from.node(-1).type.name.endsWith('Item') ? 2 : 1
  if (isAbove) tr.split(pos, depth)
  if (isBelow) tr.split(pos, depth)
  dispatch(tr.setSelection(TextSelection.create(tr.doc, isBelow ? pos + 2 * depth : pos)))
}

/** Puts a table below the one with the caret if its cells would replace values there. They only fill empty ones. */
function pasteBelowFilledCells({ state, dispatch }: EditorView, slice: Slice): boolean {
  const { schema, selection, tr } = state
  const pasted = onlyTable(slice)
  if (!pasted || !isInTable(state) || selection instanceof CellSelection) return false
  const { map, table, tableStart, left, top } = selectedRect(state)
  const { width, height } = TableMap.get(pasted)
  const right = Math.min(left + width, map.width)
  const covered = map.cellsInRect({ left, top, right, bottom: Math.min(top + height, map.height) })
  if (!covered.some((cell) => table.nodeAt(cell)!.textContent)) return false
  const end = tableStart - 1 + table.nodeSize
  tr.insert(end, [pasted, schema.node('paragraph')])
  dispatch(tr.setSelection(Selection.near(tr.doc.resolve(end + pasted.nodeSize + 1))).scrollIntoView())
  return true
}

/** A single line is parsed inline, so that "> 90%" keeps its ">". */
function parseText(text: string, schema: Schema): Slice | null {
  if (/[\r\n]/.test(text.trim())) {
    const blocks = noteMarkdownToJson(text)?.content
    return blocks?.length ? Slice.maxOpen(Fragment.fromJSON(schema, blocks), false) : null
  }
  const inline = inlineMarkdownToJson(text.trim())
  if (!inline) return null
  const space = (edge: RegExp) => (edge.test(text) ? [{ type: 'text', text: ' ' }] : [])
  const content = [...space(/^ /), ...inline, ...space(/ $/)]
  return new Slice(Fragment.fromJSON(schema, [{ type: 'paragraph', content }]), 1, 1)
}

/** Leaves out the nodes that merely surround the selection: a copied word comes without its section's title. */
function copiedBlocks({ content, openStart, openEnd }: Slice, schema: Schema): Fragment {
  // Selected cells come without their table
  if (content.firstChild?.type.name === 'tableRow') return Fragment.from(schema.node('table', null, content))
  let blocks = content
  let inner = content
  for (let depth = Math.min(openStart, openEnd); depth > 0 && inner.childCount === 1; depth--) {
    const parent = inner.child(0)
    inner = parent.content
    if (parent.isTextblock) return Fragment.from(schema.node('paragraph', null, inner))
    if (inner.firstChild?.type.isInGroup('block') && !inner.firstChild.isAtom) blocks = inner
  }
  return blocks
}
