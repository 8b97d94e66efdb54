/*
 * Moves a heading through a real document and compares the markdown of both sections afterwards.
 * Each case goes through drag, which builds the sections, takes the range at the first block,
 * picks a gap by its index and applies moveBlocks to one transaction. The document must stay valid
 * under its schema, and the caret must stay in the text that it was in.
 */
import { EditorState, Selection } from '@tiptap/pm/state'
import { expect, it } from 'vitest'
import { blocksToMarkdown, sectionToBlock } from '@/features/note/sections'
import { noteSchema } from '..'
import { draggedRange, dropSlots, moveBlocks } from './block-move'

/** Drags the first block of the first of two narrative sections to a slot, and returns their markdown. */
function drag(markdown: string, slotIndex: number): string[] {
  const content = [markdown, 'Other'].map((text) =>
    sectionToBlock({ key: text, display_name: '', kind: 'NARRATIVE', order: 0, payload: { markdown: text } }),
  )
  const { tr } = EditorState.create({ doc: noteSchema().nodeFromJSON({ type: 'doc', content }) })
  const textWithCaret = () => tr.selection.$head.parent.textContent
  tr.setSelection(Selection.atStart(tr.doc))
  const typedIn = textWithCaret()
  // Position 1 is just inside the first section. Gaps are counted across both sections: with two
  // blocks in the first and one in the second there are five, and index -2 is the one before
  // Other.
  moveBlocks(tr, draggedRange(tr.doc, 1), dropSlots(tr.doc, 'section-child').at(slotIndex)!.position)
  tr.doc.check()
  expect(textWithCaret()).toBe(typedIn)
  return tr.doc.children.map((section) =>
    blocksToMarkdown([section.toJSON() as object]).replaceAll('\n\n', ' '),
  )
}

it.each([
  [
    'takes what is under it, up to a heading of its rank',
    '## A\na\n### B\nb\n## C',
    -1,
    ['## C', 'Other ## A a ### B b'],
  ],
  ['leaves a paragraph in a section that it filled', '## A\na', -2, ['', '## A a Other']],
  ['stays when dropped inside its own blocks', '## A\na\n## B', 1, ['## A a ## B', 'Other']],
  ['moves down within its section', '## A\na\n## B', 3, ['## B ## A a', 'Other']],
])('a heading %s', (_name, markdown, slot, expected) => expect(drag(markdown, slot)).toEqual(expected))
