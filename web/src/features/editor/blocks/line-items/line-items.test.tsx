/*
 * Drives the line-item lists in an editor with key presses, pointer and focus events, and compares
 * the entries that result. openList opens a note with one category and adds lines(), which writes
 * each entry as its name and its key=value pairs, joined by "; ". The first group covers moving,
 * completing and keeping typed text, the second the codes of names and what hangs on them, and the
 * last test adds and removes a whole category.
 */
import { act, cleanup, createEvent, fireEvent, screen } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { describe, expect, it } from 'vitest'
import { buildLineItemList, readLineItem, type LineItemEntry } from '@/features/note/sections'
import type { JSONContent } from '@tiptap/core'
import { openEditor } from '../../editor.testing'
import { openNote, sectionOf } from '../blocks.testing'

async function openList(category: string, ...entries: LineItemEntry[]) {
  const note = await openNote({
    ...sectionOf('NARRATIVE', {}),
    content: [buildLineItemList(category, entries)],
  })
  // Reads the document anew on each call. An empty sub-label shows as "=", so "Latex; =" is an
  // entry with one just opened, and a blank entry shows as an empty string.
  const lines = () =>
    note
      .find('lineItem')
      .map(({ node }) => readLineItem(node.toJSON() as JSONContent))
      .map(({ name, details }) => [name, ...details.map((detail) => detail.join('='))].join('; '))
  return { ...note, lines }
}

/**
 * Waits up to ten seconds, as options that come from a search are not there at once.
 */
const option = (name: string) => screen.findByRole('option', { name }, { timeout: 10_000 })
const latex: LineItemEntry = { name: 'Latex', codeId: 'latex', details: [] }

describe('keys', () => {
  // The caret starts in the name "Latex". A closing "=" in an expected line is the empty sub-label
  // that the last Enter opened. Cases that end in Shift-Tab move the caret out of a key without a
  // value, and so show what becomes of it: "note" is dropped, while "Wool" turns into an entry.
  it.each([
    [
      'completes keys and values',
      ['{Enter}', 'sev', '{Enter}', 'mo', '{Enter}'],
      ['Latex; Severity=Moderate; ='],
    ],
    [
      'completes a number with units',
      ['{Tab}', 'since', '{Enter}', '2 w', '{Tab}'],
      ['Latex; Since=2 Weeks'],
    ],
    [
      'completes the last of several values',
      ['{Tab}', 'rea', '{Enter}', 'Rash,hiv', '{Tab}'],
      ['Latex; Reaction=Rash, Hives'],
    ],
    [
      'moves on with Tab when nothing would be completed',
      ['{Tab}', 'ction', '{Tab}', 'x'],
      ['Latex; ction=x'],
    ],
    ['goes from an empty sub-label to a new entry', ['{Enter}', '{Enter}'], ['Latex', '']],
    ['leaves the list from a blank entry', ['{Enter}', '{Enter}', '{Enter}'], ['Latex']],
    ['drops a key that got no value', ['{Tab}', 'note', '{Shift-Tab}'], ['Latex']],
    ['keeps what was typed on Escape', ['{Enter}', '{Enter}', 'Egg', '{Escape}'], ['Latex', 'Egg']],
    [
      'cancels a new entry on a second Escape',
      ['{Tab}', '{Enter}', 'Egg', '{Escape}', '{Escape}'],
      ['Latex'],
    ],
    [
      'takes entries that are typed one per line',
      ['{Enter}', 'Egg', '{Enter}', 'Wool', '{Shift-Tab}'],
      ['Latex', 'Egg', 'Wool'],
    ],
    [
      'takes a detail that is typed without its label',
      ['{Enter}', 'rash', '{Enter}', 'for 3 days', '{Tab}', 'Egg', '{Enter}', 'mild', '{Shift-Tab}'],
      ['Latex; Reaction=rash; Since=3 days', 'Egg; Severity=mild'],
    ],
    [
      'keeps a label of its own with its value',
      ['{Tab}', 'Clinic', '{Tab}', 'Goa', '{Enter}'],
      ['Latex; Clinic=Goa; ='],
    ],
    [
      'does not take an option that only contains the text',
      ['{Tab}', 'verity', '{Tab}', 'x'],
      ['Latex; verity=x'],
    ],
    ['does not complete an abbreviation', ['{Tab}', 'SE', '{Tab}', 'x'], ['Latex; SE=x']],
    [
      'completes an answer to another',
      ['{Tab}', 'status', '{Enter}', 'N', '{Enter}'],
      ['Latex; Status=No; ='],
    ],
    ['adds no unit to a number', ['{Tab}', 'since', '{Enter}', '2010', '{Enter}'], ['Latex; Since=2010; =']],
    ['takes Shift-Enter as Enter', ['{Shift-Enter}', 'a'], ['Latex; a=']],
    ['takes Shift-Backspace as Backspace', ['{Tab}', 'a', '{Tab}', '{Shift-Backspace}', '!'], ['Latex!']],
    ['never joins fields', ['{Tab}', 'a', '{Tab}', 'b', '{Shift-Tab}', '{Delete}'], ['Latex; a=b']],
  ])('%s', async (_, keys, lines) => {
    const note = await openList('other_allergy', latex)
    await note.placeCaret('lineItemName')
    // Three Enters, for example, open a sub-label, trade it for a blank entry, and then remove
    // that entry. Shift-Backspace in an empty value removes the key "a" too and puts the caret
    // back after the name, which is why "!" gives "Latex!".
    await note.keys(...keys)
    expect(note.lines()).toEqual(lines)
  })

  it('keeps what is typed after a key has removed a blank entry', async () => {
    const note = await openList('other_allergy', latex)
    // The focus has left the note, and the first letter brings it back
    async function typeOn(text: string, key = text[0]) {
      expect(document.activeElement).toBe(document.body)
      // Only the key press goes to the body. The text itself is typed afterwards, once the focus
      // is back in the note.
      act(() => void fireEvent.keyDown(document.body, { key }))
      expect(document.activeElement).toBe(note.editor.view.dom)
      await note.keys(text)
    }
    await note.placeCaret('lineItemName')
    // The second Enter leaves a blank entry, which Backspace removes.
    await note.keys('{Enter}', '{Enter}', '{Backspace}')
    const shortcut = createEvent.keyDown(document.body, { key: '/' })
    // Cancelled before it is sent, like a key that a shortcut has already used. The check at the
    // start of typeOn then shows that it did not bring the focus back.
    shortcut.preventDefault()
    fireEvent(document.body, shortcut)
    await typeOn('Egg')
    expect(note.lines()).toEqual(['Latex', 'Egg'])
    // Under "Egg" this opens a sub-label, trades it for a blank entry, and leaves the list from
    // there, so the next text belongs in a paragraph below.
    await note.keys('{Enter}', '{Enter}', '{Enter}')
    // An input method reports this key
    await typeOn('दमा नहीं', 'Process')
    expect(note.lines()).toEqual(['Latex', 'Egg'])
    expect(note.texts('paragraph')).toContain('दमा नहीं')
  })

  // The same word can read differently by category: "No" is a Status under condition but a Note
  // under symptoms. Text that does not read as a detail as a whole, such as "Since 3 days
  // vomiting", becomes an entry.
  it.each([
    ['condition', '2019', ['Latex; Since=2019', '']],
    ['condition', 'since childhood', ['Latex; Since=childhood', '']],
    ['family_history', 'Father', ['Latex; Relation=Father', '']],
    ['diagnosis', 'x 2-3 weeks', ['Latex; Duration=2-3 weeks', '']],
    ['symptoms', 'since last 3 days', ['Latex; Since=last 3 days', '']],
    ['symptoms', 'since two days', ['Latex; Since=two days', '']],
    ['symptoms', 'from 2 days', ['Latex; Since=2 days', '']],
    ['symptoms', '3 days back', ['Latex; Since=3 days back', '']],
    ['symptoms', 'Since 3 days vomiting', ['Latex', 'Since 3 days vomiting', '']],
    ['symptoms', 'Burning pain', ['Latex', 'Burning pain', '']],
    ['condition', 'No', ['Latex; Status=No', '']],
    ['condition', 'N', ['Latex; Note=N', '']],
    ['symptoms', 'No', ['Latex; Note=No', '']],
    ['drug_allergy', '-ve', ['Latex; Note=-ve', '']],
  ])('reads an entry or a detail of %s from "%s"', async (category, text, lines) => {
    const note = await openList(category, latex)
    await note.placeCaret('lineItemName')
    // The first Enter opens a sub-label, whose key takes the text. The second files that text as a
    // detail or an entry and opens another sub-label, and the third trades this for the blank
    // entry at the end of each expected list.
    await note.keys('{Enter}', text, '{Enter}', '{Enter}')
    expect(note.lines()).toEqual(lines)
  })

  it('keeps the order of a family history that names each relative first', async () => {
    const note = await openList('family_history', { name: 'Father', details: [] })
    await note.placeCaret('lineItemName')
    // "Father" could itself be a detail, so "Mother" starts an entry instead of becoming the
    // relation of "Gout". The answer "No" still goes to the entry above it. Shift-Tab takes the
    // caret out of the last key, which makes "Asthma" an entry.
    await note.keys(
      '{Enter}',
      'Diabetes',
      '{Enter}',
      'Gout',
      '{Enter}',
      'No',
      '{Enter}',
      'Mother',
      '{Enter}',
      'Asthma',
      '{Shift-Tab}',
    )
    expect(note.lines()).toEqual(['Father', 'Diabetes', 'Gout; Status=No', 'Mother', 'Asthma'])
  })

  it('takes details also in a list that began with "None"', async () => {
    const note = await openList('drug_allergy', { name: 'None', details: [] }, latex)
    // Index 1 is "Latex", the entry below "None".
    await note.placeCaret('lineItemName', 1)
    await note.keys('{Enter}', 'No', '{Enter}', 'Rash', '{Shift-Tab}')
    // If "None" counted as a name that could be a detail, "Rash" would become an entry of its own
    // instead of the reaction to Latex.
    expect(note.lines()).toEqual(['None', 'Latex; Status=No; Reaction=Rash'])
  })

  it('keeps an entry that is typed in the place of a detail when the focus leaves', async () => {
    const note = await openList('other_allergy', latex)
    await note.placeCaret('lineItemName')
    await note.keys('{Enter}', 'Egg')
    // "Egg" is still the key of a sub-label at this point, and the blur alone has to turn it into
    // an entry.
    await act(async () => void fireEvent.blur(note.editor.view.dom))
    expect(note.lines()).toEqual(['Latex', 'Egg'])
  })

  it('keeps it also when the pointer goes from a click in another text straight on to a button', async () => {
    const note = await openList('other_allergy', latex)
    await note.placeCaret('lineItemName')
    await note.keys('{Enter}', 'Egg')
    // No mouseup follows this press. The later pointer move, with no button held, has to be enough
    // to settle the text.
    fireEvent.mouseDown(note.editor.view.dom)
    await note.placeCaret('paragraph')
    await act(async () => void fireEvent.mouseMove(document.body))
    expect(note.lines()).toEqual(['Latex', 'Egg'])
  })

  it('keeps it once a press on another field of the note is over, which the new line would move', async () => {
    const note = await openList('other_allergy', latex)
    await note.placeCaret('lineItemName')
    await note.keys('{Enter}', 'Egg')
    await act(async () => screen.getAllByRole('button', { name: 'Delete entry' })[0]!.focus())
    // While the press may still be going on, "Egg" stays a key without a value, so the lines do
    // not shift under the pointer.
    expect(note.lines()).toEqual(['Latex; Egg='])
    // A move without a held button tells that the press is over, and only then does the text
    // become an entry.
    await act(async () => void fireEvent.mouseMove(document.body))
    expect(note.lines()).toEqual(['Latex', 'Egg'])
  })

  it('keeps it for a computer that opens the note before the caret has left it', async () => {
    const note = await openList('other_allergy', latex)
    await note.placeCaret('lineItemName')
    await note.keys('{Enter}', 'Egg')
    // Saved while "Egg" is still a key without a value, the state in which another computer could
    // load the note.
    const saved = note.editor.getJSON()
    // Unmounts the first editor, so that what follows rests on the saved content alone.
    cleanup()
    const { instance } = await openEditor(saved.content)
    expect(instance.getMarkdown()).toContain('Egg')
  })

  it('opens the next entry directly in a category of plain lines', async () => {
    const note = await openList('travel_history', { name: 'Goa', details: [] })
    await note.placeCaret('lineItemName')
    // A free category has no sub-labels to fill in, so Enter goes straight to a new entry.
    // Otherwise this would read "Goa; Pune=".
    await note.keys('{Enter}', 'Pune')
    expect(note.lines()).toEqual(['Goa', 'Pune'])
  })

  it.each([
    ['lineItemName', { name: '', details: [['Note', 'Keep']] }, '; Note=Keep'],
    ['lineItemAttrKey', { name: 'Egg', details: [['', 'Keep']] }, 'Egg; =Keep'],
  ] satisfies [string, LineItemEntry, string][])(
    'Escape in an empty %s keeps the other fields',
    async (field, entry, line) => {
      const note = await openList('other_allergy', entry)
      await note.placeCaret(field)
      // The first Escape keeps the typed text and the second takes it back. That leaves the field
      // empty again, but the entry must survive because of its filled value.
      await note.keys('typed', '{Escape}', '{Escape}')
      expect(note.lines()).toEqual([line])
    },
  )

  it('does not offer a key that the entry has', async () => {
    // The key is in lower case on purpose: "Status" must be left out of the options all the same.
    const note = await openList('other_allergy', { ...latex, details: [['status', 'Yes']] })
    await note.placeCaret('lineItemName')
    await note.keys('{Enter}', 's')
    expect(screen.getAllByRole('option').map((row) => row.textContent)).toEqual([
      'Since',
      'Severity',
      'Add “s” as typed',
    ])
  })
})

describe('codes', () => {
  it.each([
    ['Weight', 'Weight loss'],
    ['ra', 'Rash'],
    // The arrow key was pressed before the search returned
    ['feve', 'Fever', '{ArrowDown}'],
  ])('does not complete "%s" to "%s"', async (text, name, ...keys) => {
    const note = await openList('symptoms', { name: '', details: [] })
    await note.placeCaret('lineItemName')
    await note.keys(text, ...keys)
    // Waiting for the option makes sure that it is on screen when Enter is pressed, so the
    // unchanged text cannot be due to a search that came too late.
    await option(name)
    await note.keys('{Enter}')
    expect(note.texts('lineItemName')).toEqual([text])
  })

  // An id without a code and a code without an id both count as coding, so each is tried alone.
  it.each([
    { codeId: 'latex', code: null },
    { codeId: '', code: { icd10_code: 'Z91.0' } },
  ])('drops %j with the name that it was for, until that is back', async (coding) => {
    const note = await openList('other_allergy', { ...latex, ...coding })
    await note.placeCaret('lineItemName')
    // The name now differs from the one that was coded, so the coding is emptied.
    await note.keys('x')
    expect(note.attrs('lineItem')).toMatchObject([{ codeId: '', code: null }])
    // Two Escapes bring the old name back, and with it the coding that was on the entry.
    await note.keys('{Escape}', '{Escape}')
    expect([note.lines(), note.attrs('lineItem')]).toMatchObject([['Latex'], [coding]])
    await note.keys('x')
    const { from } = note.editor.state.selection
    // The second way back: the typed letter is deleted by a command, and matching the old name
    // again is enough to restore the coding.
    await act(async () => note.editor.commands.deleteRange({ from: from - 1, to: from }))
    expect([note.lines(), note.attrs('lineItem')]).toMatchObject([['Latex'], [coding]])
  })

  it('highlights an uncoded name, except while the caret is in it', async () => {
    const note = await openList('other_allergy', latex, { name: 'Egg', details: [] })
    // Latex has a codeId, so only "Egg" is marked.
    expect([...document.querySelectorAll('.not-codified')].map((mark) => mark.textContent)).toEqual(['Egg'])
    await note.placeCaret('lineItemName', 1)
    expect(document.querySelector('.not-codified')).toBeNull()
  })

  it('takes the focus when an uncoded name is tapped', async () => {
    const note = await openList('other_allergy', { name: 'Egg', details: [] })
    const { view } = note.editor
    // Focus must be outside the note first, or the check at the end would prove nothing.
    view.dom.blur()
    // The found position is just before the name, so 1 more is inside its text.
    const pos = note.find('lineItemName')[0]!.pos + 1
    // What ProseMirror does with a tap. It then keeps the browser from focusing the note.
    view.someProp('handleClick', (handle) => handle(view, pos, new MouseEvent('mousedown')))
    expect(document.activeElement).toBe(view.dom)
  })

  it('keeps the ICD code of a generated diagnosis that is clicked to add another below it', async () => {
    const code = { icd10_code: 'G63.2' }
    const note = await openList('diagnosis', { name: 'Diabetic neuropathy', codeId: '', code, details: [] })
    await note.placeCaret('lineItemName')
    const { view } = note.editor
    const { pos } = note.find('lineItemName')[0]!
    view.someProp('handleClick', (handle) => handle(view, pos + 1, new MouseEvent('mousedown')))
    // Even with this option on offer, Enter on the unchanged name must not replace its ICD code.
    await option('Add “Diabetic neuropathy” as typed')
    await note.keys('{Enter}', 'Gout', '{Enter}')
    expect(note.texts('lineItemName')).toEqual(['Diabetic neuropathy', 'Gout'])
    // The new entry must not take over the code of the one above it.
    expect(note.attrs('lineItem')).toMatchObject([{ code }, { code: null }])
  })

  it("codes a diagnosis, loads its sub-labels, and suggests the doctor's medicines for it", async () => {
    const note = await openList('diagnosis')
    await userEvent.click(screen.getByRole('button', { name: 'Add an entry to Diagnosis' }))
    await note.keys('asth')
    // The doctor is on the way to "Add “asth” as typed", whose place the names will take
    fireEvent.mouseMove(document.body, { clientY: 100 })
    // The clock starts at the pointer's move, because the names have to wait for at least half a
    // second after it.
    let movedAt = performance.now()
    await option('Asthma')
    expect(performance.now() - movedAt).toBeGreaterThan(500)
    // And now to a line below, which the suggestions will move
    fireEvent.mouseMove(document.body, { clientY: 200 })
    // Restarted for the second move: the medicine suggestions have to wait in the same way.
    movedAt = performance.now()
    await note.keys('{Enter}')
    await screen.findByText('Salbutamol 100 mcg Inhaler')
    expect(performance.now() - movedAt).toBeGreaterThan(500)
    // Enter has moved the caret on to a sub-label, so this is typed as its key. "Control" is one
    // of those loaded for the diagnosis.
    await note.keys('cont')
    await option('Control')
    expect(note.attrs('lineItem')).toMatchObject([{ codeId: 'dx-asthma', code: { icd10_code: 'J45.9' } }])
    // The suggested medicines stand in a section of their own after the one with the diagnosis.
    expect(note.attrs('sectionBlock')[1]).toMatchObject({ displayName: 'Prescribed Medications' })

    // They are withdrawn with the diagnosis, and come back with it
    await note.placeCaret('lineItemName')
    // Turns the name into "Asthmatic bronchitis", which is no longer the coded diagnosis, so the
    // section of suggestions goes.
    await note.keys('tic bronchitis')
    expect(note.find('sectionBlock')).toHaveLength(1)
    await act(async () => void note.editor.commands.undo())
    // A single undo has to bring back the table with both of its suggestions.
    expect(note.attrs('medicationTable')).toMatchObject([{ aiSuggestions: [{}, {}] }])
  })
})

it("adds a category in the scope's order, and removes one after confirmation", async () => {
  // Both rows have the same text, so the texts compared below show only where the new category
  // lands.
  const rows = ['condition', 'drug_allergy'].map((category) => ({ condition: 'A', category }))
  const note = await openNote(sectionOf('PATIENT_MEDICAL_HISTORY', { rows }))
  await userEvent.click(screen.getByRole('button', { name: 'Add category' }))
  await userEvent.click(await option('Travel history'))
  await note.keys('Goa')
  // Travel history was added last but stands between the two others, as the order comes from the
  // scope.
  expect(note.texts('lineItemList')).toEqual(['A', 'Goa', 'A'])
  await userEvent.click(screen.getByRole('button', { name: 'Remove Travel history' }))
  // The first click only asks. The category goes once "Delete" confirms it.
  await userEvent.click(screen.getByRole('button', { name: 'Delete' }))
  expect(note.texts('lineItemList')).toEqual(['A', 'A'])
})
