// What happens to suggestions once the tools have made them.

import { act, fireEvent, screen, within } from '@testing-library/react'
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { telemetry } from '@/core/telemetry'
import { acceptSuggestionCells, dismissSuggestionCells, dismissSuggestions } from '../suggestions'
import { inPayload, narrative, openNote, replaceWords, sample, section } from './tools.testing'

/**
 * The path is a row index and a cell key, so setCell('0/notes', 'Stop') replaces rows/0/notes
 * inside the payload.
 */
const setCell = (path: string, value: string) => inPayload('replace', `rows/${path}`, { value })
/**
 * A section's name lies outside its payload, so this operation addresses the section directly, by
 * its index among the sections.
 */
const rename = (index: number, value: string) => ({
  op: 'replace',
  path: `/sections/${index}/display_name`,
  value,
})
/**
 * Called without rows, it still opens as a table with one empty medicationRow, which the test
 * about the typed row relies on.
 */
const prescription = (...rows: object[]) => section('Rx', 'MEDICATION_TABLE', { rows })

describe('while the doctor types', () => {
  it('survives typing elsewhere, and is withdrawn by typing in its own paragraph', async () => {
    const log = vi.spyOn(telemetry, 'log')
    onTestFinished(() => log.mockRestore())
    const note = openNote(narrative('a', 'first\n\nsecond\n\nthird'))
    // One edit gives two suggestions in separate paragraphs, so each can be withdrawn or kept
    // without the other.
    await note.edit(replaceWords('second', '2nd'), replaceWords('third', '3rd'))
    note.typeBefore('first', 'the ')
    // Typing before "cond" lands inside "second", the paragraph that the first suggestion wants to
    // change. The typing before "first" on either side of it may only shift positions.
    note.typeBefore('cond', 'x')
    note.typeBefore('first', 'very ')
    // The spy sees every logged event, so a single entry also proves that typing in the first
    // paragraph withdrew nothing.
    expect(log.mock.calls.map(([{ name }]) => name)).toEqual(['ask_ai_suggestion_withdrawn'])
    note.accept()
    // "sexcond" keeps the doctor's text because "2nd" was withdrawn, while "3rd" is applied at its
    // shifted place.
    expect(note.payload()).toEqual({ markdown: 'the very first\n\nsexcond\n\n3rd' })
  })

  it('does not pass from a deleted row or section to the next one', async () => {
    // Both medicines hold the same notes, so a suggestion that was matched by position or by old
    // value alone would fit B as soon as A is gone.
    const note = openNote(
      prescription({ drug_name: 'A', notes: 'x' }, { drug_name: 'B', notes: 'x' }),
      narrative('b', 'b'),
      narrative('c', 'c'),
    )
    await note.edit(setCell('0/notes', 'Stop'), { op: 'move', path: '/sections/0', from: '/sections/1' })
    // Both positions are read before anything is deleted. The section comes first because it lies
    // later in the document, so removing it leaves the row's position valid.
    for (const { pos } of [note.find('sectionBlock')[1]!, note.find('medicationRow')[0]!]) {
      const { tr, doc } = note.editor.state
      // Deleting the full nodeSize takes out the whole node, and the next row or section then
      // starts at the very same position.
      note.editor.view.dispatch(tr.delete(pos, pos + doc.nodeAt(pos)!.nodeSize))
    }
    expect(note.pending()).toEqual([])
  })

  it('adds a row below the one that the doctor has typed in the empty row since', async () => {
    const note = openNote(prescription())
    const rows = ['X', 'Y'].map((drug_name) => inPayload('add', 'rows/-', { value: { drug_name } }))
    await note.edit(...rows)
    const { tr } = note.editor.state
    // The attribute is set after the suggestions were made, when the row was still empty.
    // Accepting must now leave this row alone and put X and Y below it in their order.
    note.editor.view.dispatch(tr.setNodeAttribute(note.find('medicationRow')[0]!.pos, 'drug_name', 'Typed'))
    note.accept()
    expect(note.payload()).toMatchObject({
      rows: [{ drug_name: 'Typed' }, { drug_name: 'X' }, { drug_name: 'Y' }],
    })
  })

  it('moves a section with what was typed since', async () => {
    const note = openNote(narrative('a', 'one'), narrative('b', 'two'))
    await note.edit({ op: 'move', path: '/sections/0', from: '/sections/1' })
    note.typeBefore('two', 'new ')
    // The state is read after the typing, so the document size used for the caret already counts
    // "new ".
    const { commands, state, view } = note.editor
    // Counted from the end of the document, the caret goes into the last section, which is the one
    // about to move.
    commands.setTextSelection(state.doc.content.size - 3)
    const blur = vi.spyOn(view.dom, 'blur')
    note.accept()
    // The caret would be in the text after the old place
    expect(blur).toHaveBeenCalledOnce()
    expect(note.sections()).toMatchObject([{ key: 'b', payload: { markdown: 'new two' } }, { key: 'a' }])
  })
})

describe('accepting', () => {
  it('is one undo step, marks the section and saves; adding and dismissing do none of that', async () => {
    const note = openNote(narrative('a', 'one'), narrative('b', 'two'), narrative('c', 'three'))
    const texts = () => note.editor.state.doc.textContent
    // This typing makes an undo step of its own before the accepting, so the test can tell whether
    // the two get merged.
    note.typeBefore('one', '<')
    await note.edit(replaceWords('one', '1'), rename(1, 'B'), rename(2, 'C'))
    // The third suggestion is the new name for section c. With it dismissed, accepting touches
    // only a and b, which is why editedByUser stays false for c below.
    dismissSuggestions(note.editor, [note.pending()[2]!.id])
    expect(note.save).not.toHaveBeenCalled()
    note.accept()
    expect(note.save).toHaveBeenCalledOnce()
    expect(note.attrs('sectionBlock').map(({ editedByUser }) => editedByUser)).toEqual([true, true, false])

    note.typeBefore('1', '>')
    // Each round undoes one step and then reads the text. From "<>1twothree" the first undo takes
    // back ">", the second the accepted change, and the third "<".
    const undone = [1, 2, 3].map(() => (note.editor.commands.undo(), texts()))
    expect(undone).toEqual(['<1twothree', '<onetwothree', 'onetwothree'])
    // Undoing an accepted change restores the text but does not put the suggestion back on offer.
    expect(note.pending()).toEqual([])
  })

  it('leaves out the values of a column that the doctor has deleted since', async () => {
    const note = openNote(section('Tests', 'LAB_INVESTIGATIONS', { rows: [{ investigation: 'A' }] }))
    const row = { investigation: 'B', test_on: 'Today', remarks: 'Fasting' }
    // Remarks are suggested both for an existing row and within a new one, so hiding the column
    // has to be respected on both paths.
    await note.edit(
      setCell('0/remarks', 'Repeat'),
      setCell('0/test_on', 'Today'),
      inPayload('add', 'rows/-', { value: row }),
    )
    const { pos } = note.find('labInvestigationTable')[0]!
    // The column is hidden only after the suggestions exist, so the check has to happen on
    // accepting and not just when they are made.
    note.editor.view.dispatch(note.editor.state.tr.setNodeAttribute(pos, 'hiddenColumns', ['remarks']))
    note.accept()
    // Only remarks is left out. The rest of each suggestion still applies, so "Today" reaches both
    // rows.
    expect(note.payload().rows).toEqual([
      { investigation: 'A', test_on: 'Today' },
      { investigation: 'B', test_on: 'Today' },
    ])
  })

  it('waits while the note cannot be edited', async () => {
    const note = openNote(narrative('a', 'one'))
    await note.edit(replaceWords('one', '1'))
    note.editor.setEditable(false)
    // A refusal for this reason keeps the suggestion pending, which lets the first accept below
    // succeed.
    expect(note.accept()).toBe('not_editable')
    note.editor.setEditable(true)
    // The calls run from left to right: the first one uses up the suggestion, and the second finds
    // nothing left to accept.
    expect([note.accept(), note.accept()]).toEqual(['accepted', 'gone'])
  })

  it('changes nothing when the place of a new section has become the middle of a paragraph', async () => {
    const note = openNote(
      ...['one', 'two'].map((text) => ({ type: 'paragraph', content: [{ type: 'text', text }] })),
    )
    await note.edit({ op: 'append', path: '/sections/-', text: 'New' })
    // A join needs a position between two nodes. Merging "one" and "two" there turns the boundary
    // where the section was to go into the middle of one paragraph.
    note.editor.view.dispatch(note.editor.state.tr.join(note.pending()[0]!.guard.from))
    const { doc } = note.editor.state
    expect(note.accept()).toBe('does_not_fit')
    // ProseMirror documents are immutable, so getting the identical object back shows that no step
    // was applied, not merely that the text looks the same.
    expect(note.editor.state.doc).toBe(doc)
    // Unlike a note that cannot be edited for a while, a place that no longer fits ends the
    // suggestion.
    expect(note.pending()).toEqual([])
  })

  it('has nothing to accept when the note already holds the value, and the agent is told so', async () => {
    const note = openNote(prescription({ drug_name: 'A', frequency: 'Twice a day (BD)' }))
    // The comparison is made on the value as the note would store it: "twice a day" becomes "Twice
    // a day (BD)", which the cell already holds.
    expect(await note.edit(setCell('0/frequency', 'twice a day'))).toMatchObject({
      suggestions: [],
      warnings: [expect.stringContaining('Nothing was suggested')],
    })
  })

  it('replaces a suggestion that is made again after a broken reply', async () => {
    const note = openNote(sample('prescription'), narrative('a', 'one'))
    const add = (drug_name: string) => inPayload('add', 'rows/-', { value: { drug_name } })
    const plan = { op: 'append', path: '/sections/-', text: '## Plan\nRest' }
    await note.edit(add('X'), add('Y'), plan)
    // Typing between the two replies changes the document, and the repeated suggestions must still
    // be recognised as the same ones.
    note.typeBefore('one', '1')
    await note.edit(add('X'), add('Z'), plan)
    // Y was not repeated and stays first. The old X and the old plan give way to their new copies,
    // which join the end of the list. A section has no row, so its kind is shown instead.
    expect(note.pending().map(({ row, kind }) => row?.title || kind)).toEqual(['Y', 'X', 'Z', 'section'])
  })

  it.each([
    ['MEDICATION_TABLE', 'drug_name', 'duration'],
    ['VITAL_TABLE', 'vital_name', 'value'],
    ['DIAGNOSIS', 'diagnosis', 'since'],
  ] as const)(
    'replaces a new row of a %s that a later reply suggests with another value, but not one of the same reply',
    async (kind, name, key) => {
      const note = openNote(section('a', kind, { rows: [{ [name]: 'A' }] }))
      // The first argument tells replies apart. Two calls with the same value count as parts of
      // one reply.
      const add = (reply: string, value: string) =>
        note.editInReply(reply, inPayload('add', 'rows/-', { value: { [name]: 'X', [key]: value } }))
      await add('first', '5 days')
      await add('second', '7 days')
      await add('second', '10 days')
      note.accept()
      // "5 days" is gone because the second reply offered X again. "7 days" and "10 days" both
      // stay, since one reply may mean two rows with the same name.
      expect(note.payload().rows).toMatchObject([{ [name]: 'A' }, { [key]: '7 days' }, { [key]: '10 days' }])
    },
  )

  it('replaces a new medicine that a later reply suggests in another strength', async () => {
    const note = openNote(prescription({ drug_name: 'A' }))
    // The name doubles as the reply's id, so each medicine comes from a later reply than the one
    // before it.
    for (const drug_name of ['Pan 40 mg Tablet', 'Inj. 3% saline', 'Inj. 5% dextrose', 'Pan 20 mg Tablet'])
      await note.editInReply(drug_name, inPayload('add', 'rows/-', { value: { drug_name } }))
    // Pan 40 mg and Pan 20 mg differ only in the number, so the later one replaces the earlier.
    // The two injections differ in their words as well, so a different percentage alone does not
    // make them one medicine.
    expect(note.pending().map(({ row }) => row?.title)).toEqual([
      'Inj. 3% saline',
      'Inj. 5% dextrose',
      'Pan 20 mg Tablet',
    ])
  })

  it('tells the agent of an earlier new medicine that "Accept all" would still add', async () => {
    const note = openNote(prescription({ drug_name: 'A' }))
    const add = (reply: string, drug_name: string) =>
      note.editInReply(reply, inPayload('add', 'rows/-', { value: { drug_name } }))
    await add('first', 'X')
    // X and Y come from the same reply, so there is nothing left over from an earlier one to warn
    // about.
    expect(await add('first', 'Y')).not.toHaveProperty('warnings')
    const { warnings } = await add('second', 'Z')
    // Z replaces neither X nor Y, so each of them gets a warning of its own, in the order in which
    // they were suggested.
    expect(warnings).toMatchObject(
      [/dismiss it: .*X/, /dismiss it: .*Y/].map((text) => expect.stringMatching(text)),
    )
  })

  it('replaces a new row that the same reply suggests again with more cells', async () => {
    const note = openNote(prescription({ drug_name: 'A' }))
    // The second value repeats the first and only adds a duration. That makes it a fuller version
    // of the same row, unlike two rows with conflicting values, which are both kept.
    for (const value of [{ drug_name: 'X' }, { drug_name: 'X', duration: '5 days' }])
      await note.editInReply('first', inPayload('add', 'rows/-', { value }))
    note.accept()
    expect(note.payload().rows).toMatchObject([{ drug_name: 'A' }, { duration: '5 days' }])
  })

  it.each([
    ['FOLLOW_UP', { interval: 'After 5 days' }, { interval: 'After 3 days' }],
    ['IP_ADMISSION', { recommended: false }, { recommended: true }],
  ])('replaces a new %s that a later reply suggests in another way', async (kind, ...payloads) => {
    const note = openNote(narrative('a', 'one'))
    // The index serves as the reply's id, so the second payload always belongs to a later reply.
    for (const [reply, payload] of payloads.entries())
      await note.editInReply(`${reply}`, {
        op: 'add',
        path: '/sections/-',
        value: { display_name: 'New', kind, payload },
      })
    note.accept()
    // The slice skips the narrative that was there before. Matching an array also compares its
    // length, so a leftover first version would fail here.
    expect(note.sections().slice(1)).toMatchObject([{ payload: payloads[1] }])
  })

  it('replaces a new section by its corrected version, but not by one that lacks a part of it', async () => {
    const note = openNote(narrative('a', 'one'))
    const tests = (...names: string[]) => ({
      display_name: 'Tests',
      kind: 'LAB_INVESTIGATIONS',
      payload: { rows: names.map((investigation) => ({ investigation })) },
    })
    // The sick note changes only a number, and the tests change a number and gain a row, so both
    // are replaced. The advice has other words and the new plan lacks "Steam", so their old
    // versions stay beside the new ones.
    const replies = [
      [
        '## Sick note\nRavi needs rest for 3 days',
        '## Advice\nRest',
        '## Plan\n- Rest\n- Steam',
        tests('CBC 3 part'),
      ],
      [
        '## Sick note\nRavi needs rest for 5 days',
        '## Advice\nDrink',
        '## Plan\n- Rest',
        tests('CBC 5 part', 'CRP'),
      ],
    ]
    // Text entries become append operations and structured ones add operations, so both ways of
    // making a section go through the same comparison.
    const reply = (index: number) => {
      const ops = replies[index]!.map((value) =>
        typeof value === 'string'
          ? { op: 'append', path: '/sections/-', text: value }
          : { op: 'add', path: '/sections/-', value },
      )
      return note.editInReply(`${index}`, ...ops)
    }
    await reply(0)
    const { warnings } = await reply(1)
    expect(warnings).toMatchObject([expect.stringContaining('Sick note')])
    // Survivors of the first reply lead the list and the second reply follows in its own order.
    // Advice and Plan therefore appear twice, Sick note and Tests once.
    expect(note.pending().map(({ view }) => view.after)).toEqual([
      'Advice: Rest',
      'Plan: • Rest · • Steam',
      'Sick note: Ravi needs rest for 5 days',
      'Advice: Drink',
      'Plan: • Rest',
      'Tests: CBC 5 part; CRP',
    ])
  })

  it("replaces a suggestion on the same text, but not a row's cells by its removal", async () => {
    const note = openNote(sample('prescription'), narrative('a', 'one two'))
    const first = await note.edit(setCell('0/notes', 'x'), replaceWords('one', '1', 1))
    const second = await note.edit(inPayload('remove', 'rows/0'), replaceWords('two', '2', 1))
    // Only the text suggestion on the same paragraph is superseded. The cell change on row 0 stays
    // on offer next to the row's removal, so the doctor can still choose between them.
    expect(second.superseded).toEqual([first.suggestions[1]!.id])
    note.accept(1)
    // After that accept neither the cell change nor the removal of row 0 is on offer any more, and
    // the text change is untouched.
    expect(note.pending()).toMatchObject([{ kind: 'text' }])
  })

  it('keeps a pending change on offer when another cell of the row follows, and tells of one that is replaced', async () => {
    const note = openNote(sample('prescription'), narrative('a', 'one two'))
    await note.edit(setCell('0/frequency', 'twice a day'), replaceWords('one', '1', 1))
    // Making the identical suggestion again loses nothing, so the agent gets no warning.
    expect(await note.edit(replaceWords('one', '1', 1))).not.toHaveProperty('warnings')
    const { warnings } = await note.edit(setCell('0/duration', '5 days'), replaceWords('two', '2', 1))
    // Exactly one warning comes back, for the text change that was replaced. The pending frequency
    // is not mentioned because it is carried over next to the new duration.
    expect(warnings).toEqual([expect.stringContaining('"one two" → "1 two"')])
    note.accept()
    expect(note.attrs('medicationRow')[0]).toMatchObject({
      frequency: 'Twice a day (BD)',
      duration: '5 days',
    })

    // A dose that was meant for one medicine is not kept for another
    await note.edit(setCell('0/duration', '20 days'))
    // Changing the medicine's name drops the pending "20 days", and the warning quotes it so that
    // the agent can suggest it again if it still applies.
    expect(await note.edit(setCell('0/drug_name', 'X'))).toMatchObject({
      warnings: [expect.stringContaining('duration → "20 days"')],
    })
  })

  it('withdraws a pending change to a cell that is to stay as it is', async () => {
    const note = openNote(sample('prescription'))
    await note.edit(setCell('0/duration', '7 days'), setCell('0/dosage', '2 tablets'))
    // For row 0 the later "3 days" takes back "7 days" but must leave the pending dosage alone.
    // The same duration on row 1 is a separate change.
    await note.edit(setCell('0/duration', '3 days'), setCell('1/duration', '7 days'))
    note.accept()
    expect(note.payload().rows).toMatchObject([
      { dosage: '2 tablets', duration: '3 days' },
      { duration: '7 days' },
    ])
  })

  it.each([
    [acceptSuggestionCells, { drug_name: 'B', medication_id: '', suggestions: [] }],
    [dismissSuggestionCells, { drug_name: 'A', medication_id: 'a', suggestions: [{ medication_id: 'a2' }] }],
  ])("ties a medicine's id and candidates to its name: %o", async (settle, row) => {
    const note = openNote(
      prescription({ drug_name: 'A', medication_id: 'a', suggestions: [{ medication_id: 'a2' }] }),
    )
    // Three cells of one row come back as a single suggestion, so one id is enough to settle them
    // one by one.
    const { id } = (
      await note.edit(setCell('0/drug_name', 'B'), setCell('0/notes', 'x'), setCell('0/duration', '3 days'))
    ).suggestions[0]!
    // Accepting only the notes must leave the name, the id and the candidates as they were, and
    // keep the suggestion alive under the same id.
    acceptSuggestionCells(note.editor, id, ['notes'])
    expect(note.attrs('medicationRow')).toMatchObject([{ drug_name: 'A', medication_id: 'a', notes: 'x' }])
    settle(note.editor, id, ['drug_name'])
    note.accept()
    // With the name accepted, the id "a" and candidate "a2" would point to the old medicine, so
    // both are emptied. With it dismissed they still belong to A. The duration is applied either
    // way.
    expect(note.attrs('medicationRow')).toMatchObject([{ ...row, duration: '3 days' }])
  })

  // The medicine table lists only the name column, so its strength is out of sight, and a place_id
  // has no column at all. The doctor could not notice either value being left over.
  it.each([
    ['MEDICATION_TABLE', 'drug_name', { strength: '650 mg' }, [{ key: 'drug_name', label: 'Medicine' }]],
    ['REFERRAL', 'hospital', { place_id: 'p1' }, undefined],
  ] as const)('clears in a %s what no column shows of the old %s', async (kind, key, hidden, headers) => {
    const note = openNote(section('a', kind, { headers, rows: [{ [key]: 'Old', ...hidden }] }))
    await note.edit(setCell(`0/${key}`, 'New'))
    note.accept()
    // An exact match is needed here: a looser one would let the old "650 mg" or "p1" survive next
    // to the new name.
    expect(note.payload().rows).toEqual([{ [key]: 'New' }])
  })

  it("drops a hospital's id with its name, and not before", async () => {
    const row = { referred_to: 'Dr A', hospital: 'Old', place_id: 'p1' }
    const note = openNote(section('a', 'REFERRAL', { rows: [row] }))
    await note.edit(setCell('0/referred_to', 'Dr B'), setCell('0/hospital', 'New'), setCell('0/notes', 'x'))
    // The id is looked up again for each call, and only the named cell is settled while the others
    // stay pending.
    const accept = (key: string) => acceptSuggestionCells(note.editor, note.pending()[0]!.id, [key])
    accept('notes')
    expect(note.payload().rows).toEqual([{ ...row, notes: 'x' }])
    accept('hospital')
    // The place_id leaves together with the old hospital. The doctor is still "Dr A" because that
    // cell of the suggestion was never accepted.
    expect(note.payload().rows).toEqual([{ referred_to: 'Dr A', hospital: 'New', notes: 'x' }])
  })

  it("clears a copied lab value's hidden status with the value, and its range with the unit", async () => {
    const row = { test_name: 'Glucose', value: '110', unit: 'mg/dL', out_of_range: 'High' }
    const note = openNote(section('Labs', 'LAB_RESULTS', { rows: [{ ...row, reference_range: '70-100' }] }))
    const { view, state } = note.editor
    const { pos } = note.find('labResultTable')[0]!
    // With these columns hidden, an outdated "High" or range would stay in the row without the
    // doctor seeing it.
    view.dispatch(state.tr.setNodeAttribute(pos, 'hiddenColumns', ['out_of_range', 'reference_range']))
    await note.edit(setCell('0/value', '90'))
    note.accept()
    // "High" described 110 and is cleared with it. The range 70-100 still holds for a value in
    // mg/dL, so it stays until the unit changes.
    expect(note.attrs('labResultRow')).toMatchObject([{ out_of_range: '', reference_range: '70-100' }])
    await note.edit(setCell('0/value', '5'), setCell('0/unit', 'mmol/L'))
    note.accept()
    expect(note.attrs('labResultRow')).toMatchObject([{ unit: 'mmol/L', reference_range: '' }])
  })
})

describe('on screen', () => {
  // The async act lets promises started by the click settle before the test goes on. A missing
  // button throws, so each press also checks that the button is there.
  const press = (name: string, scope: HTMLElement = document.body, index = 0) =>
    act(async () => void fireEvent.click(within(scope).getAllByRole('button', { name })[index]!))

  it("shows Ask AI's values over the generated ones, and accepts both together", async () => {
    const note = openNote(
      prescription({ drug_name: 'A', ai_suggestion: { duration: '5 days', notes: 'Generated' } }),
    )
    await note.show()
    await act(() => note.edit(setCell('0/notes', 'Asked')))
    expect(screen.queryByRole('button', { name: 'Generated' })).toBeNull()
    await press('Dismiss Asked')
    // The lookup throws when nothing matches, so it stands as the check that the generated value
    // is back after the dismissal.
    screen.getByRole('button', { name: 'Generated' })
    await act(() => note.edit(setCell('0/notes', 'Asked')))
    await press('Accept all')
    // The duration comes from the generated values and the notes from Ask AI, whose value wins for
    // a cell that has both.
    expect(note.attrs('medicationRow')).toMatchObject([{ duration: '5 days', notes: 'Asked' }])
    expect(note.pending()).toEqual([])
  })

  it("adds one suggested row and moves on to the next, and removes a table's rows together", async () => {
    const note = openNote(sample('prescription'))
    await note.show()
    const rows = ['X', 'Y', 'Z'].map((drug_name) => inPayload('add', 'rows/-', { value: { drug_name } }))
    await act(() => note.edit(...rows, inPayload('remove', 'rows/0'), inPayload('remove', 'rows/1')))
    // fireEvent.click does not move the focus as a real click would, so the second button, the one
    // for Y, is focused by hand first.
    act(() => screen.getAllByRole('button', { name: 'Add' })[1]!.focus())
    await press('Add', document.body, 1)
    // The focus has to go to Z, which follows the added row, and not back to X at the top.
    await vi.waitFor(() =>
      expect(document.activeElement?.closest('[data-ask-ai-suggestion]')?.textContent).toContain('Z'),
    )
    // Searching only around this heading presses the table's own button, so both removals are
    // accepted while X and Z stay on offer.
    await press('Accept all', screen.getByText('2 rows to remove').parentElement!)
    expect(note.attrs('medicationRow')).toMatchObject([{ drug_name: 'Y' }])
    screen.getByText('2 medicines to add')
  })

  it('leaves the caret in the cell that the doctor is typing in', async () => {
    const scroll = vi.spyOn(Element.prototype, 'scrollIntoView')
    onTestFinished(() => scroll.mockRestore())
    const note = openNote(prescription({ drug_name: 'A' }))
    await note.show()
    const rows = ['X', 'Y'].map((drug_name) => inPayload('add', 'rows/-', { value: { drug_name } }))
    await act(() => note.edit(...rows))
    // Waiting for the first scroll keeps it from arriving after the cell gets the focus and being
    // mistaken for the one that the dismissal causes.
    await vi.waitFor(() => expect(scroll).toHaveBeenCalledOnce())
    const cell = screen.getByLabelText('Instructions')
    act(() => cell.focus())
    await press('Dismiss')
    // The second scroll shows that the next suggestion was brought into view, so the unchanged
    // focus below is not just a sign that nothing happened.
    await vi.waitFor(() => expect(scroll).toHaveBeenCalledTimes(2))
    expect(document.activeElement).toBe(cell)
  })

  it('scrolls to a suggestion, unless the doctor has gone back to the note since asking', async () => {
    const scroll = vi.spyOn(Element.prototype, 'scrollIntoView')
    const panel = document.body.appendChild(document.createElement('aside'))
    // The dataset entry sets the data-slot attribute, which marks key presses inside this element
    // as made in the panel rather than in the note.
    panel.dataset.slot = 'ask-ai-panel'
    onTestFinished(() => {
      scroll.mockRestore()
      panel.remove()
    })
    const note = openNote(prescription({ drug_name: 'A' }))
    await note.show()
    const suggest = (drug_name: string) =>
      act(() => note.edit(inPayload('add', 'rows/-', { value: { drug_name } })))
    fireEvent.keyDown(screen.getByLabelText('Instructions'), { key: 'a' })
    await suggest('X')
    // Waiting for something not to happen needs a fixed pause, because waitFor would pass at once,
    // before a late scroll.
    await new Promise((resolve) => setTimeout(resolve, 100))
    expect(scroll).not.toHaveBeenCalled()
    // A key press in the panel counts as asking again, so the next suggestion may scroll once
    // more.
    fireEvent.keyDown(panel, { key: 'Enter' })
    await suggest('Y')
    await vi.waitFor(() => expect(scroll).toHaveBeenCalledOnce())
  })

  // In Markdown the pair of asterisks could turn into emphasis and the leading "> " into a quote,
  // and either would lose characters of a dose or a reading.
  it.each(['2*5 mg in the morning and 1*5 mg at night', '> 90 % on room air'])(
    'shows %j on its card as it will read in the note',
    async (text) => {
      const note = openNote(narrative('a', 'one'))
      await note.show()
      await act(() => note.edit(replaceWords('one', text)))
      const card = await screen.findByRole('group')
      await within(card).findByText(text)
      note.accept()
      expect(note.editor.state.doc.textContent).toBe(text)
    },
  )

  it('previews a long section, and disables its card while the note cannot be edited', async () => {
    const note = openNote()
    await note.show()
    await act(() =>
      note.edit({ op: 'append', path: '/sections/-', text: `## Plan\n${'- step\n'.repeat(6)}` }),
    )
    const card = await screen.findByRole('group', { name: 'Add section "Plan"' })
    // Only four of the six steps are shown until the button in the card is pressed.
    expect(within(card).getAllByText('• step')).toHaveLength(4)
    await press('Show all 6', card)
    expect(within(card).getAllByText('• step')).toHaveLength(6)
    // The change comes from the editor and not from a click, so act is needed for the card to
    // render again before the button is checked.
    act(() => note.editor.setEditable(false))
    expect(within(card).getByRole('button', { name: 'Accept' })).toHaveProperty('disabled', true)
  })
})
