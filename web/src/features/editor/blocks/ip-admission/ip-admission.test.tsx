/*
 * Exercises the procedure line of an admission block through a real editor: typing, choosing
 * options, deleting and accepting suggestions. The checks read the slots' texts and attributes, so
 * they cover the keymap, the suggestion list and the line sync acting together. An empty string in
 * the expected texts is the spare slot at the end of the line.
 */
import { act, screen } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { expect, it } from 'vitest'
import { openNote, sectionOf } from '../blocks.testing'

const admission = (...procedures: object[]) => sectionOf('IP_ADMISSION', { recommended: true, procedures })

it('adds the next slot only once the caret has left the typed one', async () => {
  const note = await openNote(admission())
  await note.placeCaret('ipProcedure')
  await note.keys('su', 'tu')
  // Two separate inputs show that the second one does not bring the spare slot either.
  expect(note.texts('ipProcedure')).toEqual(['sutu'])
  await screen.findByRole('option', { name: 'Suturing' }, { timeout: 10_000 })
  await note.keys('{Enter}', 'Other', '{Tab}')
  expect(note.texts('ipProcedure')).toEqual(['Suturing', 'Other', ''])
  expect(note.attrs('ipProcedure')).toMatchObject([{ procedureId: 'proc-suturing' }, { procedureId: '' }, {}])
  // Tab leaves the whole line for the field below, and that departure adds the empty slot.
  expect(note.caretIn()).toBe('ipAdmissionField')
})

it("keeps a procedure's code when the doctor adds another after it, until its name is changed", async () => {
  const note = await openNote(admission({ procedure: 'Nebulisation', procedure_id: 'neb' }))
  await note.placeCaret('ipProcedure')
  await note.keys('{Enter}', 'Oxygen')
  expect(note.texts('ipProcedure')).toEqual(['Nebulisation', 'Oxygen'])
  expect(note.attrs('ipProcedure')).toMatchObject([{ procedureId: 'neb' }, { procedureId: '' }])
  await note.placeCaret('ipProcedure')
  // The name now differs from the stored one, so Enter clears the code.
  await note.keys(' twice', '{Enter}')
  expect(note.attrs('ipProcedure')[0]).toMatchObject({ procedureId: '' })
})

it('stays stable while an emptied slot holds the caret', async () => {
  const note = await openNote(admission({ procedure: 'A' }, { procedure: 'B' }))
  await note.placeCaret('ipProcedure')
  const { from } = note.editor.state.selection
  // Emptying "A" under the caret makes it the line's one empty slot, so the spare one after "B"
  // goes.
  await act(async () => note.editor.commands.deleteRange({ from: from - 1, to: from }))
  for (let again = 0; again < 2; again++) {
    expect(note.texts('ipProcedure')).toEqual(['', 'B'])
    await note.placeCaret('ipProcedure')
  }
  // Once the caret has left, the emptied slot is removed and a new one is added at the end.
  await note.keys('{Tab}')
  expect(note.texts('ipProcedure')).toEqual(['B', ''])
})

it('offers the common procedures, skipping those on the line', async () => {
  // "a" matches the "A" on the line, and " b " is the same name as "B" without spaces and case.
  const suggestions = [{ name: 'a' }, { name: 'B', service_id: 7 }, { name: ' b ' }]
  const note = await openNote(admission({ procedure: 'A', suggestions }))
  await note.placeCaret('ipProcedure', -1)
  expect(screen.getAllByRole('option').map(({ textContent }) => textContent)).toEqual(['aAlready added', 'B'])
  // Tab moves on without taking an option.
  await note.keys('{Tab}')
  expect(note.texts('ipProcedure')).toEqual(['A', ''])
  await note.placeCaret('ipProcedure', -1)
  await note.keys('{ArrowDown}', '{Enter}')
  // The numeric `service_id` 7 is stored as text.
  expect(note.attrs('ipProcedure')[1]).toMatchObject({ meta: { procedure: 'B', service_id: '7' } })
})

it('adds the suggested procedures that are not on the line yet', async () => {
  const section = admission({ procedure: 'A' })
  section.content![0]!.attrs = {
    suggestedProcedures: [{ procedure: 'a' }, { procedure: 'B', procedure_id: 'b' }],
  }
  const note = await openNote(section)
  await userEvent.click(screen.getByRole('button', { name: 'Accept all' }))
  // "a" is already there as "A", so "B" alone is added, followed by the spare slot.
  expect(note.texts('ipProcedure')).toEqual(['A', 'B', ''])
  expect(screen.queryByText('From Procedures')).toBeNull()
})
