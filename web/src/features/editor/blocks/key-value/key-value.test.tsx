/*
 * Drives label and value items through a mounted editor: typing a label, moving with Tab and
 * Enter, clearing a value and leaving the list. Some tests read the resulting Markdown, the others
 * the texts and attributes of the nodes. Steps within a test build on each other, since each
 * starts from the caret that the one before left.
 */
import { act, fireEvent, screen } from '@testing-library/react'
import { expect, it } from 'vitest'
import { clickInto, openEditor } from '../../editor.testing'
import { openNote, sectionOf } from '../blocks.testing'

it('reports a typed label, and moves to the value on Enter unless that ends an IME composition', async () => {
  const { editor, instance, onChange } = await openEditor([
    sectionOf('KEY_VALUE', { items: [{ key: '', value: 'Low salt' }] }),
  ])
  const label = screen.getByRole('textbox', { name: 'Label' })
  await act(async () => {
    // A fired `pointerDown` moves no focus, unlike a real press, hence the explicit `focus()`.
    fireEvent.pointerDown(label)
    label.focus()
    fireEvent.change(label, { target: { value: 'आहार' } })
  })
  expect(onChange).toHaveBeenCalled()
  expect(instance.getMarkdown()).toContain('**आहार**: Low salt')

  // During a composition Enter confirms the IME's text, so the focus has to stay. The same key
  // without the flag moves on.
  await act(async () => void fireEvent.keyDown(label, { key: 'Enter', isComposing: true }))
  expect(document.activeElement).toBe(label)
  await act(async () => void fireEvent.keyDown(label, { key: 'Enter' }))
  expect(document.activeElement).toBe(editor.view.dom)
  // `nodeBefore` is the text left of the caret, so this holds at the end of the value but not at
  // its start.
  expect(editor.state.selection.$from.nodeBefore?.text).toBe('Low salt')

  // What is typed at once in the value is undone without the label
  await act(async () => editor.view.dispatch(editor.state.tr.insertText(' diet')))
  // A single undo may take back " diet" alone. If the move from the label had not closed the
  // history group, the label could go with it.
  await act(async () => void editor.commands.undo())
  expect(instance.getMarkdown()).toMatch(/\*\*आहार\*\*: Low salt$/)
})

it('keeps in one line what is typed with Tab after Enter, which leads to a value without a label', async () => {
  const { editor, instance } = await openEditor([
    sectionOf('KEY_VALUE', { items: [{ key: 'LMP', value: '12 May' }] }),
  ])
  await clickInto(editor)
  // The split starts an item with a blank label, so "EDD" becomes its value. Tab finds no value
  // below to go to, and the date joins the same line.
  await act(async () => void editor.chain().focus('end').splitBlock().insertContent('EDD').run())
  await act(async () => void fireEvent.keyDown(editor.view.dom, { key: 'Tab' }))
  await act(async () => void editor.commands.insertContent('16 February'))
  expect(instance.getMarkdown()).toContain('EDD 16 February')
})

it('keeps the value above when Backspace is pressed once too often', async () => {
  const items = ['LVEF', 'RVSP'].map((key) => ({ key, value: '' }))
  const note = await openNote(sectionOf('KEY_VALUE', { items }))
  await note.placeCaret('kvItem')
  await note.keys('55 %')
  await note.placeCaret('kvItem', 1)
  // RVSP is empty, has a label and follows a filled value, which is what removal requires. With
  // LVEF still empty it would not be removed this way.
  await note.keys('{Backspace}')
  expect(note.texts('kvItem')).toEqual(['55 %'])
  // The focus has left the note, and the first letter brings it back
  act(() => void fireEvent.keyDown(document.activeElement!, { key: '2' }))
  // The bare key event inserted no text, so the value is typed in full, including its first digit.
  await note.keys('28 mmHg')
  // The labels show that the removed item itself came back, not a new one without a label.
  expect(note.attrs('kvItem').map(({ keyName }) => keyName)).toEqual(['LVEF', 'RVSP'])
  expect(note.texts('kvItem')).toEqual(['55 %', '28 mmHg'])
})

it('fills the values of a form with Tab and Enter', async () => {
  const items = ['LMP', 'EDD', 'GA'].map((key) => ({ key, value: key === 'EDD' ? 'unknown' : '' }))
  const note = await openNote(sectionOf('KEY_VALUE', { items }))
  await note.placeCaret('kvItem')
  // Tab selects "unknown", which "14 Feb" replaces. Enter goes on to the blank GA, and Shift+Tab
  // comes back with "14 Feb" selected, so "15 Feb" replaces it in turn.
  await note.keys('10 May', '{Tab}', '14 Feb', '{Enter}', '32w', '{Shift-Tab}', '15 Feb')
  expect(note.attrs('kvItem').map(({ keyName }) => keyName)).toEqual(['LMP', 'EDD', 'GA'])
  expect(note.texts('kvItem')).toEqual(['10 May', '15 Feb', '32w'])
  // Tab selects a value, and Enter must not replace it
  await note.keys('{Tab}', '{Enter}')
  expect(note.texts('kvItem')).toEqual(['10 May', '15 Feb', '32w', ''])
  // A new line's own label comes before the value above
  await note.keys('{Enter}', '{Shift-Tab}')
  // The two presses of Enter have brought the items from three to five, so index 4 is the newest
  // line.
  expect(document.activeElement).toBe(screen.getAllByRole('textbox', { name: 'Label' })[4])
})

it('lets a letter go on below the values that were pasted into it', async () => {
  const section = sectionOf('KEY_VALUE', { items: [{ key: 'RVSP', value: '28 mmHg' }] })
  // Spreading the section's content leaves the list without a section around it. Only there does
  // the second Enter turn the blank last item into a paragraph.
  const note = await openNote(...section.content!)
  await note.placeCaret('kvItem')
  await note.keys('{Enter}', '{Enter}', 'Kindly see')
  expect(note.texts('kvItem')).toEqual(['28 mmHg'])
  expect(note.texts('paragraph')).toContain('Kindly see')
})

it('goes on with Tab from the values of one section to those of the next', async () => {
  const eye = (value: string) => sectionOf('KEY_VALUE', { items: [{ key: 'IOP', value }] })
  const note = await openNote(eye('14'), eye('15'))
  await note.placeCaret('kvItem')
  // "14" is the last value of its list, so Tab selects "15" in the next section, and "16" replaces
  // it.
  await note.keys('{Tab}', '16')
  expect(note.texts('kvItem')).toEqual(['14', '16'])
})
