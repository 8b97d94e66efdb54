/*
 * Checks that `changeContent` replaces a document's blocks while the caret stays in its text. Both
 * cases start with the caret at the end of "Written", the last line, and add content that shifts
 * this line to another position.
 */
import type { JSONContent } from '@tiptap/core'
import { EditorState, TextSelection } from '@tiptap/pm/state'
import { expect, it } from 'vitest'
import { sectionToBlock } from '@/features/note/sections'
import { noteSchema } from '..'
import { changeContent } from './transactions'

const list = (key: string, ...items: string[]) =>
  sectionToBlock({ key, display_name: key, kind: 'LIST', order: 0, payload: { items } })

it.each<[string, JSONContent[]]>([
  ['around it', [list('a', 'One', 'Two'), list('b', 'Written', 'Three'), list('c', 'Four')]],
  ['above it', [list('c', 'Four'), list('a', 'One'), list('b', 'Written')]],
])('keeps the caret in its line when content is added %s', (_place, content) => {
  const schema = noteSchema()
  const doc = schema.nodeFromJSON({ type: 'doc', content: [list('a', 'One'), list('b', 'Written')] })
  const { tr } = EditorState.create({ doc })
  tr.setSelection(TextSelection.atEnd(doc))
  changeContent(tr, content)
  // Both sides go through the schema, so default attributes missing from the input JSON cause no
  // difference.
  expect(tr.doc.toJSON()).toEqual(schema.nodeFromJSON({ type: 'doc', content }).toJSON())
  expect(tr.selection.$head.parent.textContent).toBe('Written')
  expect(tr.selection.$head.parentOffset).toBe('Written'.length)
})
