/*
 * Checks that undo and redo stay exact although plugins add their own changes to the doctor's
 * edits. One test opens a note with four kinds of section, makes repeatable random selections and
 * key presses, then undoes everything and redoes everything, comparing the document with
 * snapshots. The other undoes the insertion of a section from inside one of its inputs and checks
 * where the focus ends up.
 */
import { act, screen } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { redoDepth, undoDepth } from '@tiptap/pm/history'
import { TextSelection } from '@tiptap/pm/state'
import { expect, it } from 'vitest'
import { sectionInsertCommands } from '../insert/section-commands'
import { openNote, sectionOf } from './blocks.testing'

/** A small generator of repeatable random numbers. */
function randomFrom(seed: number) {
  let state = seed
  return (below: number) => {
    // The product stays below 2^53, so the arithmetic is exact. A state of 0 would stay 0, hence
    // seeds must not be 0. Seed 10 starts from 79190, and its first `random(3)` gives 1.
    state = (state * 48271) % 2147483647
    return state % below
  }
}

const sections = [
  sectionOf('DIAGNOSIS', { rows: [{ diagnosis: 'Asthma', severity: 'Mild' }, { diagnosis: 'Gout' }] }),
  sectionOf('PATIENT_MEDICAL_HISTORY', { rows: [{ condition: 'Latex', category: 'other_allergy' }] }),
  sectionOf('FOLLOW_UP', { interval: 'After 2 weeks', notes: 'Fasting' }),
  sectionOf('IP_ADMISSION', { recommended: true, procedures: [{ procedure: 'Suturing' }] }),
]

/**
 * Repeated entries weigh the draw: Backspace comes up in three of nine cases, Enter in two.
 */
const KEYS = ['Backspace', 'Backspace', 'Backspace', 'Enter', 'Enter', 'Tab', 'Shift-Tab', 'Delete', 'Escape']
const TEXTS = ['Fever', 's', ' ', '2 w', 'Tomorrow']

it.each([10, 11, 14, 18, 20])('undoes and redoes all of some random edits (%i)', async (seed) => {
  const random = randomFrom(seed * 7919)
  const oneOf = <Item,>(items: readonly Item[]) => items[random(items.length)]!
  const note = await openNote(...sections)
  const { editor } = note
  const select = (whole: boolean) =>
    act(async () => {
      const fields: [start: number, size: number][] = []
      editor.state.doc.descendants((node, pos) => {
        if (node.isTextblock) fields.push([pos + 1, node.content.size])
      })
      const [start, size] = oneOf(fields)
      // The `+ 1` lets the caret also land at the end of the field, and keeps the divisor above 0
      // for an empty one.
      const from = start + (whole ? 0 : random(size + 1))
      const { tr, doc } = editor.state
      editor.view.dispatch(tr.setSelection(TextSelection.create(doc, from, whole ? start + size : from)))
      editor.view.focus()
    })

  const before = editor.getJSON()
  for (let step = 0; step < 25; step++) {
    await select(random(3) > 0)
    // Counts down to 0 inclusive, so a draw of 2 makes three edits and a draw of 0 makes one.
    for (let edits = random(3); edits >= 0; edits--)
      await note.keys(random(2) ? `{${oneOf(KEYS)}}` : oneOf(TEXTS))
  }
  // Some fix-ups wait until the caret leaves a field, so it is moved once more before the
  // snapshot.
  await select(false)
  const after = editor.getJSON()
  // Without this, a run whose edits changed nothing would pass.
  expect(after).not.toEqual(before)
  while (undoDepth(editor.state)) await act(async () => void editor.commands.undo())
  expect(editor.getJSON()).toEqual(before)
  while (redoDepth(editor.state)) await act(async () => void editor.commands.redo())
  expect(editor.getJSON()).toEqual(after)
})

it.each([
  ['in place of a blank line', []],
  ['below a text', [sectionOf('NARRATIVE', { markdown: 'Rest' })]],
])('leaves the caret in the note when it undoes a section that was added %s', async (_where, content) => {
  const { editor, placeCaret } = await openNote(...content)
  await placeCaret('paragraph')
  await act(async () => sectionInsertCommands.vitalTable(editor))
  // The shortcut is pressed in the section's own input, which the undo then removes together with
  // the focus.
  await userEvent.type(screen.getByLabelText('Value'), '{Control>}z{/Control}')
  expect(screen.queryByLabelText('Value')).toBeNull()
  expect(document.activeElement).toBe(editor.view.dom)
})
