/*
 * Checks that editing commands, typing, pasting, dropping and deleting leave each clinical field
 * as one line in its place, with its own label. Most cases open a note with openNote, set a
 * selection by node positions, send a DOM event or a key, and compare the texts of the fields by
 * node type. A node's pos is just before it, so pos + 1 is the start of its text, and pos + 3 is
 * after two characters. Events go to the editor's own element, so that they pass through its
 * plugins as they would from a browser.
 */
import { act, fireEvent, screen } from '@testing-library/react'
import type { Editor, JSONContent } from '@tiptap/core'
import { GapCursor } from '@tiptap/pm/gapcursor'
import { describe, expect, it, vi } from 'vitest'
import { documentToSections } from '@/features/note/sections'
import { openNote, sectionOf } from '../blocks/blocks.testing'

const openFields = () =>
  openNote(
    sectionOf('DIAGNOSIS', { rows: [{ diagnosis: 'Asthma' }] }),
    sectionOf('FOLLOW_UP', { notes: 'Fasting' }),
    sectionOf('IP_ADMISSION', { procedures: [{ procedure: 'Suturing' }] }),
    sectionOf('KEY_VALUE', {
      items: [{ key: 'Amlodipine 5 mg', value: 'in the morning' }, { key: 'Metformin' }],
    }),
  )

/**
 * Node types that the note from openFields contains, so that the loops below can place the caret
 * in each.
 */
const fields = ['lineItemName', 'followUpDateText', 'followUpField', 'ipProcedure', 'kvItem']

it.each<[string, (editor: Editor) => void]>([
  ['a bullet list', (editor) => editor.commands.toggleBulletList()],
  ['a checklist', (editor) => editor.commands.toggleTaskList()],
  ['a heading', (editor) => editor.commands.toggleHeading({ level: 1 })],
  ['normal text', (editor) => editor.commands.setParagraph()],
  ['a quote', (editor) => editor.commands.toggleBlockquote()],
  ['a separator', (editor) => editor.commands.setHorizontalRule()],
  ['a list of everything', (editor) => editor.chain().selectAll().toggleBulletList().run()],
])('%s changes no clinical field', async (_, command) => {
  const note = await openFields()
  // One snapshot serves for all the fields, because no command may change the note on the way. A
  // failure in one field would also show in those after it.
  const before = note.editor.getJSON()
  for (const field of fields) {
    await note.placeCaret(field)
    await act(async () => command(note.editor))
    expect(note.editor.getJSON()).toEqual(before)
  }
})

it('types dashes in a field without splitting its block', async () => {
  const note = await openFields()
  const { view } = note.editor
  for (const field of fields) {
    await note.placeCaret(field)
    // Puts a long dash at the start of the field with the caret behind it. In a paragraph, Tiptap
    // turns this and one more hyphen into a separator, which would split the field's block.
    await act(async () =>
      view.dispatch(
        view.state.tr.insertText('—', view.state.selection.$from.start(), view.state.selection.from),
      ),
    )
    const { from } = view.state.selection
    const insert = () => view.state.tr.insertText('-')
    // A falsy result means that no plugin has claimed the character, so it is typed as plain text.
    expect(view.someProp('handleTextInput', (handle) => handle(view, from, from, '-', insert))).toBeFalsy()
  }
})

it('keeps the minus at the start of a field', async () => {
  const note = await openFields()
  const { view } = note.editor
  for (const field of fields) {
    await note.placeCaret(field)
    const { $from, from } = view.state.selection
    // A hyphen and then a space is the shortcut for a bullet list. Here the hyphen must stay as
    // text, as in a negative number, so the space may not be claimed either.
    await act(async () => view.dispatch(view.state.tr.insertText('-', $from.start(), from)))
    const at = view.state.selection.from
    const insert = () => view.state.tr.insertText(' ')
    expect(view.someProp('handleTextInput', (handle) => handle(view, at, at, ' ', insert))).toBeFalsy()
  }
})

describe('several lines', () => {
  it.each(fields)('are pasted into %s as one', async (field) => {
    const note = await openFields()
    await note.placeCaret(field)
    const [before = ''] = note.texts(field)
    for (const html of ['1<br>2', '<p>3</p><p>4</p>', '<ul><li>5</li></ul>'])
      await act(async () => note.editor.view.pasteHTML(html))
    // Line breaks and block ends become single spaces, and nothing is put between two pastes: 1 2,
    // then 3 4, then 5 gives 1 23 45.
    expect(note.texts(field)[0]).toBe(`${before}1 23 45`)
    // A paste that split a block out of its section would raise this count.
    expect(note.editor.state.doc.childCount).toBe(5)
  })

  it('replace a selection of several fields in the first, and Enter leaves it', async () => {
    const note = await openFields()
    const [first, second] = note.find('kvItem')
    // Covers the whole first value and ends at the start of the second, so the two fields are both
    // part of the selection.
    const selection = { from: first!.pos + 1, to: second!.pos + 1 }
    await act(async () => void note.editor.commands.setTextSelection(selection))
    await note.keys('{Enter}')
    // Enter is handled without a change, and so the selection is still there for the paste to
    // replace.
    expect(note.texts('kvItem')).toEqual(['in the morning', ''])
    await act(async () => note.editor.view.pasteHTML('<p>at</p><p>night</p>'))
    expect(note.texts('kvItem')).toEqual(['at night', ''])
  })

  it('are dropped as one', async () => {
    const note = await openFields()
    const { view } = note.editor
    const { pos } = note.find('followUpField')[0]!
    // Fixes the drop at the start of the field's text, whatever the coordinates of the event. The
    // dropped words therefore come directly before Fasting, with no space added.
    vi.spyOn(view, 'posAtCoords').mockReturnValue({ pos: pos + 1, inside: pos, affinity: 1 })
    const dataTransfer = new DataTransfer()
    dataTransfer.setData('text/html', '<p>After</p><p>the scan</p>')
    await act(
      async () =>
        void view.dom.dispatchEvent(Object.assign(new Event('drop', { bubbles: true }), { dataTransfer })),
    )
    expect(note.texts('followUp')).toEqual(['After the scanFasting'])
  })
})

it('selects the field first, and then the note', async () => {
  const { editor, placeCaret } = await openFields()
  await placeCaret('followUpField')
  const selectAll = () => {
    fireEvent.keyDown(editor.view.dom, { key: 'a', ctrlKey: true })
    const { from, to } = editor.state.selection
    return editor.state.doc.textBetween(from, to, ' ')
  }
  // The first press stays within the field. As the field is then selected as a whole, the second
  // is left to the editor's own command, which takes the note.
  expect(selectAll()).toBe('Fasting')
  expect(selectAll()).toMatch(/^Asthma .* Fasting .* in the morning/)
})

it('never joins two values, since that would drop a label', async () => {
  const note = await openFields()
  await note.placeCaret('kvItem')
  await note.keys('{Delete}')
  // Delete was tried from the caret in the first value, towards the second. Backspace is now tried
  // from the start of the first, towards what is above it.
  await act(async () => void note.editor.commands.setTextSelection(note.find('kvItem')[0]!.pos + 1))
  await note.keys('{Backspace}')
  // The lengths must match too, so an entry that was merged away would fail here.
  expect(note.attrs('kvItem')).toMatchObject([{ keyName: 'Amlodipine 5 mg' }, { keyName: 'Metformin' }])
})

// Each event reaches the deletion by another way: text input, the Delete shortcut, a modified key
// that is handled as the plain one, the cut handler, and the start of a composition. The digit is
// the one that also inserts something.
it.each([
  ['A digit', new Event('keypress', { bubbles: true }), '1 5'],
  ['Delete', new KeyboardEvent('keydown', { bubbles: true, key: 'Delete' }), '1 '],
  ['Ctrl+Delete', new KeyboardEvent('keydown', { bubbles: true, key: 'Delete', ctrlKey: true }), '1 '],
  ['Cut', Object.assign(new Event('cut', { bubbles: true }), { clipboardData: { setData() {} } }), '1 '],
  ['An input method', new Event('compositionstart', { bubbles: true }), '1 '],
])('%s over parts of two values leaves each its label', async (_, press, text) => {
  const items = [
    { key: 'LMP', value: '1 May' },
    { key: 'EDD', value: '5 February' },
  ]
  const note = await openNote(sectionOf('KEY_VALUE', { items }))
  const [first, second] = note.find('kvItem')
  // Selects May from the first value and the 5 with its space from the second, which leaves "1 "
  // and "February".
  const selection = { from: first!.pos + 3, to: second!.pos + 3 }
  await act(async () => void note.editor.commands.setTextSelection(selection))
  // Character code 53 is the digit 5, which the keypress case types after "1 ".
  await act(async () => void fireEvent(note.editor.view.dom, Object.assign(press, { charCode: 53 })))
  expect(note.texts('kvItem')).toEqual([text, 'February'])
})

/** Types over both lines of a section, above a follow-up date, into which the text must not go. */
async function replaceBothLines(section: JSONContent, event: Event, text: string) {
  const note = await openNote(section, sectionOf('FOLLOW_UP', { date: 'In 3 days' }))
  const [first, second] = note.find('paragraph')
  // From the start of the first line to the end of the second, so that both are selected whole.
  const selection = { from: first!.pos + 1, to: second!.pos + 1 + 'Gargle'.length }
  await act(async () => void note.editor.commands.setTextSelection(selection))
  await act(async () => void fireEvent(note.editor.view.dom, event))
  // Stands for the text that arrives after the event. It goes wherever the handler left the
  // selection, so a caret that had slipped into the follow-up date would show.
  await act(async () => note.editor.view.dispatch(note.editor.state.tr.insertText(text)))
  return note
}

// Two plain lines of one section are neither separate fields nor separate sections, so
// deleteWithoutJoining declines them and deleteAllButOneLine has to keep a line.
it.each([
  new Event('compositionstart', { bubbles: true }),
  new InputEvent('beforeinput', { bubbles: true, inputType: 'insertText' }),
])('keeps a line for what an input method puts over several (%#)', async (event) => {
  const note = await replaceBothLines(sectionOf('NARRATIVE', { markdown: 'Rest\n\nGargle' }), event, 'आराम')
  expect([note.texts('paragraph')[0], ...note.texts('followUpDateText')]).toEqual(['आराम', 'In 3 days'])
})

// Both events find whole lines selected and end in deleteAllButOneLine, one through the key
// handler and the other through the cut handler.
it.each([
  new KeyboardEvent('keydown', { bubbles: true, key: 'Delete' }),
  Object.assign(new Event('cut', { bubbles: true }), { clipboardData: { setData() {} } }),
])('keeps the caret in a list whose items are all deleted (%#)', async (event) => {
  const note = await replaceBothLines(sectionOf('LIST', { items: ['Rest', 'Gargle'] }), event, 'Inhale')
  expect([note.texts('listItem'), note.texts('followUpDateText')]).toEqual([['Inhale'], ['In 3 days']])
})

it('goes on in the blank line that is selected with the last item above it', async () => {
  // The list is taken out of its section and stands directly in the document, with a blank line
  // after it.
  const note = await openNote(...sectionOf('NARRATIVE', { markdown: '- Rest\n- Gargle' }).content!)
  const [, item, blank] = note.find('paragraph')
  // The end is at the start of the blank line, so this doesn't count as whole lines, and the
  // editor's own deletion applies. The blank line is what remains for the typing.
  const selection = { from: item!.pos + 1, to: blank!.pos + 1 }
  await act(async () => void note.editor.commands.setTextSelection(selection))
  await note.keys('{Delete}', 'Inhale')
  expect(note.texts('listItem')).toEqual(['Rest'])
})

// Up to Fev, the last section keeps "er" and its second row. Up to Asthma nothing of it is left,
// so it goes together with its title. The section between is removed in both cases, and the empty
// text at the end is the blank line that follows the sections.
it.each([
  ['Fev', ['Rest', 'erAsthma', '']],
  ['Asthma', ['Rest', '']],
])('Delete over two sections up to "%s" leaves only what was not selected', async (last, left) => {
  const note = await openNote(
    sectionOf('NARRATIVE', { markdown: 'Rest at home.\n\nDrink plenty.' }),
    sectionOf('DIAGNOSIS', { rows: [{ diagnosis: 'Cold' }] }),
    sectionOf('DIAGNOSIS', { rows: [{ diagnosis: 'Fever' }, { diagnosis: 'Asthma' }] }),
  )
  const name = note.find('lineItemName').find(({ node }) => node.textContent.startsWith(last))!
  // Begins after the four letters of Rest, and ends right after the given letters in the last
  // section.
  const selection = { from: note.find('paragraph')[0]!.pos + 5, to: name.pos + 1 + last.length }
  await act(async () => void note.editor.commands.setTextSelection(selection))
  await note.keys('{Delete}')
  expect(note.editor.state.doc.children.map((section) => section.textContent)).toEqual(left)
})

it('leaves several values that are dropped on themselves', async () => {
  const note = await openFields()
  const before = note.editor.getJSON()
  const { view } = note.editor
  await act(async () => void note.editor.commands.selectAll())
  // Set by hand, as a real drag would do at its start, so that the drop counts as a move.
  view.dragging = { slice: view.state.selection.content(), move: true }
  const { pos } = note.find('followUpField')[0]!
  // This position is inside the selection, where the drop must be taken without effect. Deleting
  // and reinserting the content would join the fields.
  vi.spyOn(view, 'posAtCoords').mockReturnValue({ pos: pos + 1, inside: pos, affinity: 1 })
  const drop = Object.assign(new Event('drop', { bubbles: true }), { dataTransfer: new DataTransfer() })
  await act(async () => void view.dom.dispatchEvent(drop))
  expect(note.editor.getJSON()).toEqual(before)
})

it('copies a value that is dragged into a cell, and leaves no deletion to the browser', async () => {
  const note = await openFields()
  await note.placeCaret('kvItem')
  const { view } = note.editor
  await act(async () => void fireEvent.keyDown(view.dom, { key: 'a', ctrlKey: true }))
  // The removal is stopped only while the view has a drag of its own, so this must be set before
  // the event below.
  view.dragging = { slice: view.state.selection.content(), move: true }
  fireEvent(screen.getAllByLabelText('Label')[0]!, new Event('drop', { bubbles: true }))
  // It has to be cancelable, or defaultPrevented would stay false even after the handler's call.
  const event = new InputEvent('beforeinput', { bubbles: true, cancelable: true, inputType: 'deleteByDrag' })
  await act(async () => void fireEvent(view.dom, event))
  expect([event.defaultPrevented, note.texts('kvItem')[0]]).toEqual([true, 'in the morning'])
})

it('selects no table below the one that the mouse is dragged to', async () => {
  const note = await openNote(
    sectionOf('NARRATIVE', { markdown: 'Rest' }),
    sectionOf('MEDICATION_TABLE', { rows: [{ drug_name: 'Dolo 650' }] }),
    sectionOf('LAB_INVESTIGATIONS', { rows: [{ investigation: 'HbA1c' }] }),
    sectionOf('NARRATIVE', { markdown: 'Home' }),
  )
  const { view } = note.editor
  const drag = vi.spyOn(view, 'posAtCoords')
  drag.mockReturnValue({ pos: note.find('paragraph')[0]!.pos + 1, inside: -1, affinity: 1 })
  fireEvent.mouseDown(view.dom, { button: 0, buttons: 1 })
  // The pointer is now on the first table. The next text below it is Home, two sections on, and a
  // selection up to there would take in the second table. The search therefore turns back and ends
  // in Rest.
  drag.mockReturnValue({ pos: note.find('medicationTable')[0]!.pos + 1, inside: -1, affinity: 1 })
  await act(async () => void fireEvent.mouseMove(view.dom, { buttons: 1, clientX: 50, clientY: 50 }))
  const { from, to } = view.state.selection
  expect(view.state.doc.textBetween(from, to)).toBe('Rest')

  // A click above the table is for a new line there
  fireEvent.mouseUp(view.dom)
  // The gap between the first section and the table. This is a press and not a mouse move, so the
  // correction for drags stays out of it.
  drag.mockReturnValue({ pos: view.state.doc.child(0).nodeSize, inside: -1, affinity: 1 })
  fireEvent.mouseDown(view.dom, { button: 0, buttons: 1 })
  expect(view.state.selection).toBeInstanceOf(GapCursor)
})

it('deletes nothing on an empty paste, or on Cut in a read-only note', async () => {
  const note = await openFields()
  const [first, second] = note.find('kvItem')
  // Starts after the "in" of the first value, so a deletion would leave a visibly shorter text.
  const selection = { from: first!.pos + 3, to: second!.pos + 1 }
  await act(async () => void note.editor.commands.setTextSelection(selection))
  await act(async () => void note.editor.view.pasteHTML(''))
  expect(note.texts('kvItem')).toEqual(['in the morning', ''])
  const cut = Object.assign(new Event('cut', { bubbles: true }), { clipboardData: { setData() {} } })
  // The selection stays as it was, so the note being read-only is the one thing that holds back
  // the cut.
  await act(async () => note.editor.setEditable(false))
  await act(async () => void fireEvent(note.editor.view.dom, cut))
  expect(note.texts('kvItem')).toEqual(['in the morning', ''])
})

it.each(['{Backspace}', '{Delete}', '{Enter}'])('keeps an emptied value in its list on %s', async (key) => {
  const note = await openNote(sectionOf('KEY_VALUE', { items: [{ key: 'Amlodipine 5 mg' }] }))
  await note.placeCaret('kvItem')
  await note.keys(key, 'at night')
  const published = documentToSections(note.editor.getJSON()).map(({ payload }) => payload)
  // The typed text must close the last item, after its label. Text that had gone into the line
  // below the list would not match.
  expect(JSON.stringify(published)).toMatch(/^\[{"items":.*"Amlodipine 5 mg".*"at night"}\]}\]$/)
})

it('a held Backspace stops at the start of its field', async () => {
  const note = await openFields()
  await act(async () => void note.editor.commands.setTextSelection(note.find('followUpField')[0]!.pos + 1))
  const { from } = note.editor.state.selection
  // The repeat flag marks the key as held. Without it the handler would not step in, and the caret
  // could move on into the field before.
  fireEvent.keyDown(note.editor.view.dom, { key: 'Backspace', repeat: true })
  expect(note.editor.state.selection.from).toBe(from)
})
