/*
 * Covers the slash menu by typing into an open note, and the section commands by calling them
 * directly on its editor. Results are read back as visible options, recorded commands, node
 * attributes, texts and the place of the caret or focus. The last test builds a plain editor of
 * its own, to show what remains without the note's node types.
 */
import { act, screen, waitFor } from '@testing-library/react'
import { Editor } from '@tiptap/core'
import { TextSelection } from '@tiptap/pm/state'
import { describe, expect, it } from 'vitest'
import { openNote, sectionOf } from '../blocks/blocks.testing'
import { buildDefaultEditorExtensions } from '../schema/standard-extensions'
import { slashMenuRows } from './catalogue'
import { sectionInsertCommands } from './section-commands'

type SectionCommand = keyof typeof sectionInsertCommands
/**
 * Bypasses the menu. The async `act` lets React finish the updates that the command causes before
 * anything is checked.
 */
const run = (editor: Editor, command: SectionCommand) =>
  act(async () => sectionInsertCommands[command](editor))

describe('the slash menu', () => {
  // "up" matches the second half of "Follow-up". In "b/l" and "5 ml/h" a character other than a
  // space comes right before the slash, so no menu opens, and a query with a space in it lists
  // nothing.
  it.each([
    ['/med', ['Medical History', 'Medication Table']],
    ['Review /up', ['Follow-up']],
    ['b/l', []],
    ['5 ml/h', []],
    ['/lab res', []],
  ])('lists the items for "%s"', async (text, titles) => {
    const note = await openNote()
    await note.placeCaret('paragraph')
    await note.keys(text)
    // The first span inside another span is the title; the description comes after it.
    expect(screen.queryAllByRole('option').map((row) => row.querySelector('span span')!.textContent)).toEqual(
      titles,
    )
  })

  it('runs the chosen command in place of the typed query, and nothing after Escape', async () => {
    const note = await openNote()
    await note.placeCaret('paragraph')
    // ArrowUp wraps from the first of two rows to the last, so Enter picks Medication Table and
    // "/med" disappears. After Escape the second Enter is an ordinary one: it leaves "/vit" in
    // place and starts an empty paragraph.
    await note.keys('/med', '{ArrowUp}', '{Enter}', '/vit', '{Escape}', '{Enter}')
    expect([note.commands, note.texts('paragraph')]).toEqual([['medicationTable'], ['/vit', '']])
  })

  it('closes when the window is resized', async () => {
    const note = await openNote()
    await note.placeCaret('paragraph')
    await note.keys('/med')
    expect(screen.queryAllByRole('option')).toHaveLength(2)
    await act(async () => void window.dispatchEvent(new Event('resize')))
    expect(screen.queryAllByRole('option')).toEqual([])
  })
})

describe('inserting a section', () => {
  // The cases come from the command table itself, so a command added there is tested as well.
  it.each(Object.keys(sectionInsertCommands) as SectionCommand[])(
    '%s replaces the empty paragraph with a valid section',
    async (command) => {
      const { editor } = await openNote()
      await run(editor, command)
      // Throws when the content breaks the schema.
      editor.state.doc.check()
      expect(editor.state.doc.children.map(({ type }) => type.name)).toEqual(['sectionBlock', 'paragraph'])
      expect(editor.state.selection).toBeInstanceOf(TextSelection)
    },
  )

  // A new admission starts with "Yes" selected. Tab leaves it as it is, while typing replaces it,
  // so the two sections read "Yes" and "No", each followed by a blank field.
  it('types over the "Yes" of a new admission, and keeps it on Tab', async () => {
    const note = await openNote()
    await run(note.editor, 'ipAdmissionSection')
    await note.keys('{Tab}')
    expect(note.caretIn()).toBe('ipProcedure')
    await run(note.editor, 'ipAdmissionSection')
    await note.keys('No')
    expect(note.texts('ipAdmissionField')).toEqual(['Yes', '', 'No', ''])
  })

  it('puts it after the section with the caret, and moves the caret to its first field', async () => {
    const note = await openNote(sectionOf('FOLLOW_UP', {}), sectionOf('VITAL_TABLE', {}))
    await note.placeCaret('followUpField')
    await run(note.editor, 'diagnosisSection')
    expect(note.attrs('sectionBlock')).toMatchObject([
      { kind: 'FOLLOW_UP' },
      { kind: 'DIAGNOSIS' },
      { kind: 'VITAL_TABLE' },
    ])
    expect(note.caretIn()).toBe('lineItemName')
  })

  // The blank detail goes away once the caret leaves it, which moves the new section up. Focus
  // must still find the section at its new position.
  it('focuses the first cell of a table after an entry with an empty detail', async () => {
    const note = await openNote(sectionOf('DIAGNOSIS', { rows: [{ diagnosis: 'Asthma' }] }))
    await note.placeCaret('lineItemName')
    await note.keys('{Enter}')
    await run(note.editor, 'medicationTable')
    await waitFor(() => expect(screen.getByLabelText('Medicine')).toBe(document.activeElement))
  })

  it("suggests each of the note's procedures once for an admission", async () => {
    // The second name differs only in case and a leading space, and the third row has no name, so
    // one suggestion is left, in the first spelling.
    const rows = [{ procedure_name: 'Suturing' }, { procedure_name: ' suturing' }, {}]
    const note = await openNote(sectionOf('PROCEDURES', { rows }))
    await run(note.editor, 'ipAdmissionSection')
    expect(note.attrs('ipAdmission')).toMatchObject([{ suggestedProcedures: [{ procedure: 'Suturing' }] }])
  })

  it('offers no sections in a plain editor, where a table is a standard one', async () => {
    const editor = new Editor({ extensions: buildDefaultEditorExtensions() })
    const rows = slashMenuRows(new Set(Object.keys(editor.schema.nodes)), 'section')
    expect(rows.map(({ title }) => title)).toEqual(['Table section'])
    await run(editor, 'table')
    // The three children are the rows of the standard table.
    expect(editor.state.doc.firstChild).toMatchObject({ type: { name: 'table' }, childCount: 3 })
    editor.destroy()
  })
})
