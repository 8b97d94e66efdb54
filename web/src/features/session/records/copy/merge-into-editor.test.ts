/*
 * Checks that `changeContent` puts new content into a document without moving the caret out of its
 * line. Both tests build a document from list sections, set the caret at its very end, change the
 * transaction and look at the resulting document and at the caret. No editor view is needed, since
 * all of it happens on the transaction.
 */
import type { JSONContent } from '@tiptap/core'
import { EditorState, TextSelection } from '@tiptap/pm/state'
import { expect, it } from 'vitest'
import { noteSchema } from '@/features/editor'
import { sectionToBlock } from '@/features/note/sections'
import { changeContent } from './merge-into-editor'

const list = (key: string, ...items: string[]) =>
  sectionToBlock({ key, display_name: key, kind: 'LIST', order: 0, payload: { items } })

// In the second case the last two sections are equal on both sides, so the new one is simply
// inserted before them. In the first, both lists are changed from within.
it.each<[string, JSONContent[]]>([
  ['around it', [list('a', 'One', 'Two'), list('b', 'Written', 'Three'), list('c', 'Four')]],
  ['above it', [list('c', 'Four'), list('a', 'One'), list('b', 'Written')]],
])('keeps the caret in its line when content is added %s', (_place, content) => {
  const schema = noteSchema()
  const doc = schema.nodeFromJSON({ type: 'doc', content: [list('a', 'One'), list('b', 'Written')] })
  const { tr } = EditorState.create({ doc })
  tr.setSelection(TextSelection.atEnd(doc))
  changeContent(tr, content)
  expect(tr.doc.toJSON()).toEqual(schema.nodeFromJSON({ type: 'doc', content }).toJSON())
  // Replacing the whole document would pass the comparison above too, so it takes the caret's
  // parent and offset to show that the row was left alone.
  expect(tr.selection.$head.parent.textContent).toBe('Written')
  expect(tr.selection.$head.parentOffset).toBe('Written'.length)
})

it('keeps the caret in a blank row, below what is added', () => {
  const schema = noteSchema()
  const blank = { type: 'listItem', content: [{ type: 'paragraph' }] }
  const withBlank = (section: JSONContent) => {
    section.content![0]!.content!.push(blank)
    return schema.nodeFromJSON({ type: 'doc', content: [section] })
  }
  // The list has the rows "One" and blank, the new content "One" and "Two". "Two" goes in before
  // the blank row, which stays last.
  const doc = withBlank(list('a', 'One'))
  const { tr } = EditorState.create({ doc })
  tr.setSelection(TextSelection.atEnd(doc))
  changeContent(tr, [list('a', 'One', 'Two')])
  expect(tr.doc.toJSON()).toEqual(withBlank(list('a', 'One', 'Two')).toJSON())
  expect(tr.selection.$head.parent.textContent).toBe('')
})
