// An accepted suggestion changes what its card showed, and nothing else.

import type { JSONContent } from '@tiptap/core'
import { addColumnBefore } from '@tiptap/pm/tables'
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { useAppStore } from '@/core/store'
import { markdownToEditorJson } from '@/features/editor'
import { registerOpenEditor } from '@/features/note'
import { editNote, readNote } from '.'
import { acceptSuggestionCells } from '../suggestions'
import { rememberVersion } from './model/version-as-read'
import {
  inPayload,
  narrative,
  NOTE,
  openNote,
  replaceWords,
  section,
  SESSION,
  storedDocument,
  toolCall,
} from './tools.testing'

type Note = ReturnType<typeof openNote>

/**
 * Without arguments this is a table section with an empty list of rows.
 */
const prescription = (...rows: object[]) => section('Rx', 'MEDICATION_TABLE', { rows })
const blocksOf = (markdown: string) => markdownToEditorJson(markdown).content!
/**
 * The added blocks follow the table inside the same section, so they belong to the section but to
 * no row.
 */
const withText = (block: JSONContent, markdown: string) => ({
  ...block,
  content: [...block.content!, ...blocksOf(markdown)],
})

/**
 * Changes the first medicine as a doctor's own edit would, past the suggestions. setNodeMarkup
 * replaces all attributes, so the old ones are spread in first, and the row is looked up on each
 * call because earlier edits may have moved it.
 */
function changeMedicine(note: Note, patch: object) {
  const { pos, attrs } = note.find('medicationRow')[0]!
  note.editor.view.dispatch(note.editor.state.tr.setNodeMarkup(pos, undefined, { ...attrs, ...patch }))
}

describe('section indexes', () => {
  it('are stale once the doctor has moved a section, even though no version has changed', async () => {
    // Both sections hold the same word, so the replacement would fit either one. Only the order
    // can tell that index 0 has come to mean another section.
    const note = openNote(narrative('a', 'None'), narrative('b', 'None'))
    const { sections } = await readNote(SESSION, {}, toolCall())
    // Versions are kept by key, and moving a section leaves its text alone, so these still match
    // after the move.
    const base_versions = Object.fromEntries(sections.map(({ key, version }) => [key, version]))
    const edit = () =>
      editNote(SESSION, { document_id: NOTE, base_versions, ops: [replaceWords('None', 'x')] }, toolCall())
    const { tr, doc } = note.editor.state
    // Moves "a" behind "b". Once "a" is deleted, "b" starts at 0, so its size is the position
    // right after it. `doc` is still the document before the deletion, which is why child(1) is
    // "b".
    note.editor.view.dispatch(tr.delete(0, doc.child(0).nodeSize).insert(doc.child(1).nodeSize, doc.child(0)))

    await expect(edit()).rejects.toMatchObject({
      code: 'stale',
      data: { stale_sections: [{ key: 'b' }, { key: 'a' }] },
    })
    // The refusal has told the agent the new order
    expect((await edit()).suggestions).toMatchObject([{ section_key: 'b' }])
  })

  it('are reported to an agent that reads only some sections', async () => {
    // In a list of only the sections read, "b" would come first, but operations count all sections
    // of the note, where its index is 1.
    openNote(narrative('a', 'one'), narrative('b', 'two'))
    const { notice } = await readNote(SESSION, { section_keys: ['b'] }, toolCall())
    expect(notice).toContain('"b" is /sections/1')
  })
})

describe('what the doctor did meanwhile', () => {
  it('in another note takes no step of a tapered dose off the offer', async () => {
    const { editor: otherEditor } = openNote(narrative('a', 'Corrected'))
    // The second call resets the store and registers its own editor as NOTE. The other editor is
    // therefore registered again under its own id, and both documents are stored anew below.
    const note = openNote(prescription())
    const other = { documentId: 'other', getEditor: () => otherEditor, isEditable: () => true, save: vi.fn() }
    onTestFinished(registerOpenEditor(SESSION, other))
    const documents = [storedDocument(NOTE), storedDocument('other')]
    useAppStore.getState().setSessionV2Content(SESSION, { documents })
    // Both calls use the same reply id and the same medicine and differ only in the dose. They are
    // two steps of one taper, so the second must not take the place of the first.
    const suggest = (dosage: string) =>
      note.editInReply('reply', inPayload('add', 'rows/-', { value: { drug_name: 'Prednisolone', dosage } }))
    await suggest('10 mg')
    // Remembers a version under the same reply id but for the other editor. It falls between the
    // two suggestions, so it would show if versions were looked up by reply alone.
    rememberVersion(otherEditor, 'reply', 'before the correction')
    await suggest('5 mg')
    expect(note.pending()).toHaveLength(2)
  })

  it('finds its words again in a paragraph that was pasted over with the same text', async () => {
    const note = openNote(narrative('a', 'Take one tablet'))
    await note.edit(replaceWords('one', 'two'))
    // The section opens at 0 and its paragraph at 1, so the 15 characters lie from 2 to 17.
    // Replacing them deletes the range that the suggestion pointed to, although the text reads the
    // same, and "one" has to be found again by its words.
    note.editor.view.dispatch(note.editor.state.tr.insertText('Take one tablet', 2, 17))
    note.accept()
    expect(note.payload()).toEqual({ markdown: 'Take two tablet' })
  })

  it('does not leave the id of the old medicine, picked since, under the new name', async () => {
    const note = openNote(prescription({ drug_name: 'A' }))
    await note.edit(inPayload('replace', 'rows/0/drug_name', { value: 'B' }))
    // The name stays "A", so the suggestion remains on offer while the row gains an id and
    // suggested values that belong to "A". Accepting "B" has to clear both, although the operation
    // named only drug_name.
    changeMedicine(note, { medication_id: 'id-A', suggested_values: { duration: '5 days' } })
    note.accept()
    const [row] = note.attrs('medicationRow')
    expect([row!.drug_name, row!.medication_id, row!.suggested_values]).toEqual(['B', '', {}])
  })

  it("does not write one medicine's id on another that the doctor has put in its row", async () => {
    const note = openNote(prescription({ drug_name: 'A', medication_id: 'id-A' }))
    // The operation repeats the name and adds a note, but carries no id. The doctor's change to
    // "B" comes before the accept, so the row no longer holds the medicine that the suggestion was
    // made for.
    await note.edit(inPayload('replace', 'rows/0', { value: { drug_name: 'A', notes: 'x' } }))
    changeMedicine(note, { drug_name: 'B', medication_id: 'id-B' })
    note.accept()
    expect(note.attrs('medicationRow')).toMatchObject([{ drug_name: 'B', medication_id: 'id-B' }])
  })

  it('withdraws a suggested dose when the doctor changes the medicine', async () => {
    const note = openNote(prescription({ drug_name: 'A' }))
    await note.edit(inPayload('replace', 'rows/0/dosage', { value: '500 mg' }))
    // A new duration leaves the medicine as it was, so the dose still applies. Only the change of
    // drug_name below makes it a dose for something else.
    changeMedicine(note, { duration: '5 days' })
    expect(note.pending()).toHaveLength(1)
    changeMedicine(note, { drug_name: 'B' })
    expect(note.pending()).toEqual([])
  })

  it('also withdraws the dose that remains after the suggested medicine was accepted', async () => {
    const note = openNote(prescription({ drug_name: 'A' }))
    await note.edit(inPayload('replace', 'rows/0', { value: { drug_name: 'B', dosage: '500 mg' } }))
    // Accepts one cell of the suggestion. The row now holds "B" and the dose is still pending, so
    // it is tied to "B" from here on, and the change to "C" must withdraw it just as a change from
    // "A" would have done before.
    acceptSuggestionCells(note.editor, note.pending()[0]!.id, ['drug_name'])
    expect(note.pending()).toHaveLength(1)
    changeMedicine(note, { drug_name: 'C' })
    expect(note.pending()).toEqual([])
  })

  it('does not add a row to a table whose columns have changed', async () => {
    const note = openNote({
      ...section('Readings', 'TABLE', {}),
      content: blocksOf('| Day | Temp |\n|-|-|\n| Mon | 101 |'),
    })
    // The values are addressed by column position: col_0 is Day and col_1 is Temp at this moment.
    await note.edit(inPayload('add', 'rows/-', { value: { col_0: 'Tue', col_1: '99' } }))
    // One step enters the cell and the next its paragraph, so the cursor stands in the first cell.
    // The new column goes in front of it and shifts the old ones, after which "Tue" would no
    // longer belong in column 0. The accept therefore reports "gone" instead of writing the row.
    note.editor.commands.setTextSelection(note.find('tableCell')[0]!.pos + 2)
    addColumnBefore(note.editor.state, note.editor.view.dispatch)
    expect(note.accept()).toBe('gone')
  })
})

describe('what the agent cannot read', () => {
  it('keeps the text beside a table whose only row is removed', async () => {
    const note = openNote(withText(prescription({ drug_name: 'A' }), 'Stop if rash'))
    // The table's last row is not deleted outright: after the accept one row with a blank name is
    // left, and the paragraph beside it is untouched.
    await note.edit(inPayload('remove', 'rows/0'))
    note.accept()
    expect(note.attrs('medicationRow')).toMatchObject([{ drug_name: '' }])
    expect(note.editor.getText()).toContain('Stop if rash')
  })

  it('keeps the text of a list section that has no list any more', async () => {
    // Overrides the list with a plain paragraph, so the first new item finds no list to join. The
    // second has to end up in the same list as the first, and the paragraph must neither vanish
    // nor turn into an item.
    const note = openNote({ ...section('Advice', 'LIST', {}), content: blocksOf('Typed by the doctor') })
    await note.edit(
      inPayload('add', 'items/-', { value: 'Rest' }),
      inPayload('add', 'items/-', { value: 'Steam' }),
    )
    note.accept()
    expect(note.payload()).toEqual({ items: ['Rest', 'Steam'] })
    expect(note.editor.getText()).toContain('Typed by the doctor')
  })

  it('keeps the numbers of a list', async () => {
    // The Markdown "3. Rest" gives an ordered list that starts at 3. Adding an item must not
    // rebuild the list with a start of 1.
    const note = openNote({ ...section('Advice', 'LIST', {}), content: blocksOf('3. Rest') })
    await note.edit(inPayload('add', 'items/-', { value: 'Steam' }))
    note.accept()
    expect(note.attrs('orderedList')).toMatchObject([{ start: 3 }])
  })

  it('keeps symptoms as entries in a section that the doctor has renamed', async () => {
    // The content is built under the name Symptoms and then placed in a section called Complaints.
    // The new item has to follow the entries already there, since the section's name no longer
    // tells what they are: two lineItem nodes, not one and a plain list item.
    const { content } = section('Symptoms', 'LIST', { items: ['Cough'] })
    const note = openNote({ ...section('Complaints', 'LIST', {}), content: content! })
    await note.edit(inPayload('add', 'items/-', { value: 'Fever' }))
    note.accept()
    expect(note.find('lineItem')).toHaveLength(2)
  })

  it("shows the text beside a table on its section's card", async () => {
    const note = openNote(withText(prescription({ drug_name: 'A' }), 'Stop if rash'))
    // A copied section takes its text along, so the card must show that text for the doctor to see
    // what would be added.
    await note.edit({ op: 'copy', from: '/sections/0', path: '/sections/-' })
    expect(note.pending()[0]!.view.section).toMatchObject({ lines: ['Stop if rash'] })
  })
})

// Removing the only medicine first leaves a blank row for "B" to fill or join, while adding first
// leaves "A" to be removed from two rows. Both orders have to end with "B" alone.
it.each([[[0, 1]], [[1, 0]]])("swaps a table's only medicine, accepted in the order %j", async (order) => {
  const note = openNote(prescription({ drug_name: 'A' }))
  await note.edit(inPayload('remove', 'rows/0'), inPayload('add', 'rows/-', { value: { drug_name: 'B' } }))
  // Accepting one suggestion shortens the list. With the order [0, 1] the second turn asks for
  // index 1 when only index 0 is left, hence the minimum.
  for (const index of order) note.accept(Math.min(index, note.pending().length - 1))
  // A blank row may remain, so rows without a name are dropped before the comparison.
  expect(note.attrs('medicationRow').flatMap((row) => row.drug_name || [])).toEqual(['B'])
})

it('renames the label of a pair, not the same words in another value', async () => {
  // "BP" stands both in the first label and in the second value, so a search by words over the
  // whole section could hit the wrong place.
  const items = [
    { key: 'BP', value: '120/80' },
    { key: 'Plan', value: 'Check BP' },
  ]
  const note = openNote(section('Findings', 'KEY_VALUE', { items }))
  await note.edit(inPayload('str_replace', 'items/0/key', { old: 'BP', new: 'Pressure' }))
  note.accept()
  expect(note.payload()).toEqual({ items: [{ key: 'Pressure', value: '120/80' }, items[1]] })
})

it('moves a diagnosis with its code, in one suggestion', async () => {
  const rows = ['Asthma', 'Gout'].map((diagnosis) => ({ diagnosis, diagnosis_id: `id-${diagnosis}` }))
  const note = openNote(section('Dx', 'DIAGNOSIS', { rows }))
  // The agent expresses the move as two operations: Flu overwrites Asthma, and Asthma is added at
  // the end without an id. Accepting index 0 alone has to do both, bring id-Asthma along to the
  // new row, and leave Flu without a code.
  await note.edit(
    inPayload('replace', 'rows/0', { value: { diagnosis: 'Flu' } }),
    inPayload('add', 'rows/-', { value: { diagnosis: 'Asthma' } }),
  )
  note.accept(0)
  expect(note.payload().rows).toMatchObject([
    { diagnosis: 'Flu', diagnosis_id: '' },
    { diagnosis: 'Gout', diagnosis_id: 'id-Gout' },
    { diagnosis: 'Asthma', diagnosis_id: 'id-Asthma' },
  ])
})

it('removes a diagnosis also when another takes its name', async () => {
  const rows = ['Asthma', 'Gout'].map((diagnosis) => ({ diagnosis, diagnosis_id: `id-${diagnosis}` }))
  const note = openNote(section('Dx', 'DIAGNOSIS', { rows }))
  // Once the first operation is applied, both rows are called Gout. The removal still means the
  // second row, so it must not be dropped as if the name were meant to stay, and exactly one Gout
  // remains.
  await note.edit(inPayload('replace', 'rows/0/diagnosis', { value: 'Gout' }), inPayload('remove', 'rows/1'))
  note.accept()
  expect(note.payload().rows).toMatchObject([{ diagnosis: 'Gout' }])
})

it('does not suggest a row inside a section that a pending removal hides', async () => {
  const note = openNote(prescription({ drug_name: 'A' }))
  // Stays pending on purpose: the next call meets a section whose only row is already offered for
  // removal. The swap of a medicine above differs in that both operations arrive in one call.
  await note.edit(inPayload('remove', 'rows/0'))
  const { superseded } = await note.edit(inPayload('add', 'rows/-', { value: { drug_name: 'B' } }))
  expect(superseded).toHaveLength(1)
})
