/*
 * Opens notes with a vitals section, drives the menus and fields as a user would, and checks the
 * row attributes that result. The cases cover adding, changing and removing cards, where the focus
 * lands, and what becomes of a typed unit, a copied day and a normal range.
 */
import { screen } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { expect, it, vi } from 'vitest'
import { openNote, sectionOf } from '../blocks.testing'

/**
 * The button is a parameter because a vital can be picked from "Add vital" or from the name on a
 * card.
 */
async function pick(button: string, vital: string) {
  await userEvent.click(screen.getByRole('button', { name: button }))
  await userEvent.click(screen.getByRole('option', { name: vital }))
}

it('fills a blank card before adding one, and offers each vital once', async () => {
  // The first row matches the catalogue by id, not by name, so "Pulse rate" must be missing from
  // the menu later on. The second has notes only and therefore counts as blank.
  const rows = [{ vital_name: 'Pulse', vital_id: 'lb-1201285132', value: 88 }, { notes: 'Sitting' }]
  const note = await openNote(sectionOf('VITAL_TABLE', { rows }))
  // Print reads this text as the vital's name
  expect(document.querySelectorAll('.vital-name')[1]!.textContent).toBe('')
  await pick('Add vital', 'Body weight')
  await pick('Add vital', 'Body height')
  expect(note.attrs('vitalRow')).toMatchObject([
    { vital_name: 'Pulse' },
    { vital_name: 'Body weight', unit: 'Kgs', notes: 'Sitting' },
    { vital_name: 'Body height' },
  ])
  await userEvent.click(screen.getByRole('button', { name: 'Add vital' }))
  expect(screen.queryByRole('option', { name: /Pulse rate|Body weight/ })).toBeNull()
})

it('adds the vital that is typed, not the first one', async () => {
  const note = await openNote(sectionOf('VITAL_TABLE', { rows: [{ vital_name: 'Pulse' }] }))
  await userEvent.click(screen.getByRole('button', { name: 'Add vital' }))
  // Enter without an arrow key adds nothing here and leaves the menu open for more typing. Two
  // backspaces clear "PR", and the five further down clear "Sugar".
  await userEvent.keyboard('PR{Enter}{Backspace>2/}Sugar{Enter}')
  expect(note.attrs('vitalRow')).toHaveLength(1)
  await userEvent.keyboard('{Backspace>5/}Weight{ArrowDown}{Enter}')
  expect(note.attrs('vitalRow')).toMatchObject([{}, { vital_name: 'Body weight' }])
  await userEvent.click(screen.getByRole('button', { name: 'Add vital' }))
  await userEvent.keyboard('Sugar{ArrowDown>2/}{Enter}')
  expect(note.attrs('vitalRow')[2]).toMatchObject({ vital_name: 'Random blood sugar (Mol/Vol)' })
})

it('does not go back to the value when the notes are reached before the next frame', async () => {
  // Frames are collected and run by hand after Tab, so a focus request queued by the pick fires
  // late, when the caret is already in the notes.
  const frames: FrameRequestCallback[] = []
  vi.spyOn(window, 'requestAnimationFrame').mockImplementation((callback) => frames.push(callback))
  await openNote(sectionOf('VITAL_TABLE', { rows: [{ vital_name: 'Pulse' }] }))
  await pick('Pulse', 'Body temperature')
  await userEvent.keyboard('99{Tab}')
  for (const callback of frames) callback(0)
  expect(document.activeElement).toBe(screen.getByLabelText('Notes'))
})

it("keeps a card's value when it gets another vital, and leaves a blank card when it is removed", async () => {
  const note = await openNote(sectionOf('VITAL_TABLE', { rows: [{ vital_name: 'Pulse', value: '20' }] }))
  await pick('Pulse', 'Respiratory rate')
  expect(note.attrs('vitalRow')).toMatchObject([{ vital_id: 'lb-8415690160', unit: '/min', value: '20' }])
  await userEvent.click(screen.getByTitle('Remove vital'))
  // The table's content rule demands at least one row, so removing the last card leaves an empty
  // one.
  expect(note.attrs('vitalRow')).toMatchObject([{ vital_name: '', value: '' }])
})

it('drops the day of a copied reading when another is typed', async () => {
  const row = { vital_name: 'Pulse', value: '7', notes: 'Sitting; 17 Dec 2026' }
  const note = await openNote(sectionOf('VITAL_TABLE', { rows: [row] }))
  // The 5 lands after the existing 7, giving 75. Tab then blurs the field, and that is when the
  // day leaves the notes.
  await userEvent.type(screen.getByLabelText('Value'), '5{Tab}')
  expect(note.attrs('vitalRow')).toMatchObject([{ value: '75', notes: 'Sitting' }])
})

it.each([
  ['°C', 'Kgs'],
  ['deg. C', 'deg. C'],
])('keeps the unit of a reading, but not the range of another vital: %s', async (unit, unitOfWeight) => {
  const row = { vital_name: 'Fever', value: '38.2', unit, normal_range: '36-37' }
  const note = await openNote(sectionOf('VITAL_TABLE', { rows: [row] }))
  await pick('Fever', 'Body temperature')
  expect(note.attrs('vitalRow')).toMatchObject([{ value: '38.2', unit, normal_range: '' }])
  // Continues from the result of the first pick: "°C" gives way to "Kgs", while the spelling "deg.
  // C" is kept even for a weight.
  await pick('Body temperature', 'Body weight')
  expect(note.attrs('vitalRow')).toMatchObject([{ value: '38.2', unit: unitOfWeight }])
})

// Each case gives the typed text, the vital picked first and the expected reading. In the last one
// "g" is not split off for a pulse, so it stays in the value beside the catalogue unit.
it.each([
  ['38.5 C', 'Body temperature', { value: '38.5', unit: 'C' }],
  ['850g', 'Body weight', { value: '850', unit: 'g' }],
  ['2900 gms', 'Body weight', { value: '2900', unit: 'gms' }],
  ['210 mg%', 'Random blood sugar (Mol/Vol)', { value: '210', unit: 'mg%' }],
  ['38.5 deg C', 'Body temperature', { value: '38.5', unit: 'deg C' }],
  ['210 mg/dl (fasting)', 'Random blood sugar (Mol/Vol)', { value: '210 (fasting)', unit: 'mg/dl' }],
  ['88 g', 'Pulse rate', { value: '88 g', unit: '/min' }],
])('publishes "%s" with one unit', async (typed, vital, reading) => {
  const note = await openNote(sectionOf('VITAL_TABLE', { rows: [{ vital_name: 'Vital' }] }))
  await pick('Vital', vital)
  // Tab does two things checked below: the blur settles the reading, and the focus still moves on
  // to the notes.
  await userEvent.type(screen.getByLabelText('Value'), `${typed}{Tab}`)
  expect(note.attrs('vitalRow')).toMatchObject([reading])
  expect(document.activeElement).toBe(screen.getByLabelText('Notes'))
})
