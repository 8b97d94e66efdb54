// A clinical block keeps most of what it says in attributes, which only a note can read. So copied HTML holds the
// blocks as standard ones, for other programs, and in an attribute as they are, for pasting into a note.

import { DOMSerializer, type Fragment, type Schema } from '@tiptap/pm/model'
import { noteMarkdownToJson } from '@/features/note/sections'
import { parseInertHtml } from './sanitize-html'

const NOTE_HTML = 'data-note-html'
/** Marks what an editor of this kind has copied. */
export const SLICE = 'data-pm-slice'

const STANDARD_BLOCKS = [
  'paragraph',
  'heading',
  'codeBlock',
  'blockquote',
  'horizontalRule',
  'bulletList',
  'orderedList',
  'taskList',
  'table',
]

export const isReadableAnywhere = (blocks: Fragment) =>
  blocks.content.every(({ type }) => STANDARD_BLOCKS.includes(type.name))

/** Writes these nodes, together with what `markdown` says about them. */
export function copiedHtml(schema: Schema, nodes: Fragment, markdown: string): HTMLElement {
  const serializer = DOMSerializer.fromSchema(schema)
  const write = (content: Fragment) => {
    const box = document.implementation.createHTMLDocument().createElement('div')
    box.append(serializer.serializeFragment(content, { document: box.ownerDocument }))
    return box
  }
  const readable = schema.nodeFromJSON(noteMarkdownToJson(markdown))
  const box = write(readable.content)
  box.setAttribute(NOTE_HTML, write(nodes).innerHTML)
  return box
}

/** The HTML as a note with these blocks wrote it, if it did. */
export function pastedNoteHtml(html: string, schema: Schema): string {
  if (!html.includes(NOTE_HTML)) return html
  const copied = parseInertHtml(html).querySelector(`[${NOTE_HTML}]`)
  if (!copied) return html
  if (!schema.nodes.sectionBlock) return copied.innerHTML
  const original = parseInertHtml(copied.getAttribute(NOTE_HTML)!)
  original.firstElementChild?.setAttribute(SLICE, copied.getAttribute(SLICE) ?? '')
  return original.innerHTML
}
