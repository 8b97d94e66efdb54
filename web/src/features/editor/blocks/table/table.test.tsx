/*
 * Operates tables in a real editor the way a doctor would, finding cells by label and buttons by
 * name, and then checks mostly the attributes of the row nodes, because these are what the note
 * stores. Some tests hold back replies of the catalogue or keep the pointer moving, since both
 * decide when something may appear or be written. Time is real here: a wait for something that
 * must not happen has to be longer than the delay it rules out.
 */
import { act, fireEvent, screen, waitFor } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import type { JSONContent } from '@tiptap/core'
import { describe, expect, it } from 'vitest'
import { runCommand } from '../../component/commands'
import { openNote, sectionOf, serveCatalogue } from '../blocks.testing'

type Attrs = Record<string, unknown>

/**
 * `name` is the prefix of both node types: "medication" gives a `medicationTable` with a
 * `medicationRow` for each entry of `rows`.
 */
const tableOf = (name: string, rows: Attrs[], attrs: Attrs = {}): JSONContent => ({
  ...sectionOf('NARRATIVE', {}),
  content: [
    { type: `${name}Table`, attrs, content: rows.map((row) => ({ type: `${name}Row`, attrs: row })) },
  ],
})

/**
 * `row` counts the cells with this label from 0, in document order. No match at all throws, but an
 * index that is too high gives undefined in spite of the type.
 */
const cell = (label: string, row = 0) => screen.getAllByLabelText<HTMLInputElement>(label)[row]!
const click = (name: string | RegExp, index = 0) =>
  userEvent.click(screen.getAllByRole('button', { name })[index]!)

/**
 * The cell is cleared first, as typing adds to its text. The long timeout allows for the search
 * and for the list, which waits until the pointer rests.
 */
async function choose(label: string, typed: string, option: RegExp, row = 0) {
  await userEvent.clear(cell(label, row))
  await userEvent.type(cell(label, row), typed)
  await userEvent.click(await screen.findByRole('option', { name: option }, { timeout: 10_000 }))
}

describe('catalogue cells', () => {
  it('codes a medicine, offers its usual dosing, and reads a bare number in the unit of its form', async () => {
    const hiddenColumns = ['strength', 'raw_name']
    const row = { drug_name: 'Dolo', strength: '650 mg', raw_name: 'dextro' }
    const note = await openNote(tableOf('medication', [row], { hiddenColumns }))
    await choose('Medicine', 'dextro', /Syrup/)
    // The hidden strength belonged to the former medicine and goes with it, while the hidden
    // `raw_name` stays.
    expect(note.attrs('medicationRow')).toMatchObject([{ strength: '', raw_name: 'dextro' }])
    // The doctor is on the way to "Add row", which both would move
    let clientX = 0
    // Every move covers 20 px, so the pointer never counts as resting during the 400 ms that
    // follow.
    const moving = setInterval(() => fireEvent.mouseMove(document.body, { clientX: (clientX += 20) }), 50)
    await act(() => new Promise((resolve) => setTimeout(resolve, 400)))
    expect(screen.queryByText(/^(Suggested values|Dextromethorphan)$/)).toBeNull()
    clearInterval(moving)
    await screen.findByText('Suggested values')
    await screen.findByText('Dextromethorphan')
    // The medicine is a syrup, so a bare 5 is stored as "5 ml". The duration comes from the
    // accepted suggestion.
    await userEvent.type(cell('Dosage'), '5{Tab}')
    await click('Accept all')
    expect(note.attrs('medicationRow')).toMatchObject([
      { medication_id: 'med-dextromethorphan-10-mg-5-ml-syrup', dosage: '5 ml', duration: '5 days' },
    ])
    // One more letter makes it another medicine, so neither the id nor any suggested value may
    // remain.
    await userEvent.type(cell('Medicine'), 'x')
    expect(note.attrs('medicationRow')).toMatchObject([{ medication_id: '', suggested_values: {} }])
  })

  it('drops a hidden quantity that was counted for another duration', async () => {
    const row = { drug_name: 'Azithromycin', duration: '3 days', quantity: '3' }
    // With the column hidden, nobody would see that a quantity of 3 no longer fits 5 days.
    const note = await openNote(tableOf('medication', [row], { hiddenColumns: ['quantity'] }))
    await userEvent.clear(cell('Duration'))
    await userEvent.type(cell('Duration'), '5 days{Tab}')
    expect(note.attrs('medicationRow')).toMatchObject([{ duration: '5 days', quantity: '' }])
  })

  it('drops a strength that contradicts the chosen medicine', async () => {
    const note = await openNote(tableOf('medication', [{ drug_name: 'Paracetamol', strength: '650 mg' }]))
    // The order matters: the first choice agrees with the strength and must keep it, so that the
    // second has one to contradict.
    for (const [option, strength] of [
      [/650 mg/, '650 mg'],
      [/500 mg/, ''],
    ] as const) {
      await choose('Medicine', 'paracetamol', option)
      expect(note.attrs('medicationRow')).toMatchObject([{ strength }])
    }
  })

  // Only another strength clears the old one. "10 mg" and "1% gel" do, but 60 ml, 30 g and 5 g are
  // amounts of a syrup or cream, even where the 5 equals the old "5%". "gel capsules" and "5
  // granules" merely begin like a gel or a weight in grams. In the last case the 625 mg in the
  // name is the sum of 500 and 125, and was there before anything was typed.
  it.each([
    ['Amlodipine', '5 mg', ' 5 mg', '5 mg'],
    ['Amlodipine', '5 mg', ' 10 mg', ''],
    ['Paracetamol syrup', '250 mg/5 ml', ' 60 ml', '250 mg/5 ml'],
    ['Clotrimazole cream', '1%', ' 30 g', '1%'],
    ['Aciclovir cream', '5%', ' 5 g', '5%'],
    ['Omega-3', '1000 mg', ' gel capsules', '1000 mg'],
    ['Vitamin D3', '60000 IU', ' 5 granules', '60000 IU'],
    ['Diclofenac', '50 mg', ' 1% gel', ''],
    ['Co-amoxiclav 625 mg', '500 mg + 125 mg', ' forte', '500 mg + 125 mg'],
  ])(
    '%s of %s with "%s" typed behind its name has the strength "%s"',
    async (drug_name, old, typed, strength) => {
      const note = await openNote(tableOf('medication', [{ drug_name, strength: old }]))
      await userEvent.type(cell('Medicine'), typed)
      expect(note.attrs('medicationRow')).toMatchObject([{ strength }])
    },
  )

  it('opens the list once the pointer rests, and keeps the focus when Escape closes it', async () => {
    const note = await openNote(tableOf('medication', [{}]))
    await userEvent.type(cell('Medicine'), 'dextro')
    // The doctor is on the way to a line below, which the list would cover
    fireEvent.mouseMove(document.body, { clientY: 100 })
    // Counted from the last real move. The events after it stay within one pixel, which must pass
    // for a rest, or the list would never open under a hand that lies on the mouse.
    const movedAt = performance.now()
    // Then their hand lies on the mouse
    const trembling = setInterval(() => fireEvent.mouseMove(document.body, { clientY: 101 }), 50)
    await screen.findByRole('option', { name: /Syrup/ }, { timeout: 10_000 })
    clearInterval(trembling)
    expect(performance.now() - movedAt).toBeGreaterThan(500)
    // The second time, the list has not come yet
    await userEvent.keyboard('{Escape} 10{Escape} mg')
    // Each part was typed after an Escape, so " 10" or " mg" would be missing if closing the list
    // had taken the focus.
    expect(note.attrs('medicationRow')[0]!.drug_name).toBe('dextro 10 mg')
  })

  it('takes no medicine that was only found for the first letters', async () => {
    const note = await openNote(tableOf('medication', [{}]))
    await userEvent.type(cell('Medicine'), 'met')
    // Metronidazole matches "met" but not "meto", so it stands for the results that the next
    // letter makes stale.
    await screen.findByRole('option', { name: /^Metronidazole/ }, { timeout: 10_000 })
    await userEvent.type(cell('Medicine'), 'o{ArrowDown}')
    // The search for "meto" would have returned by now
    await act(() => new Promise((resolve) => setTimeout(resolve, 400)))
    await userEvent.keyboard('{ArrowDown}{Enter}')
    // The first ArrowDown came while the list for "met" could still be showing. Enter must take a
    // medicine found for all four letters.
    expect(note.attrs('medicationRow')[0]!.drug_name).toBe('Metoprolol 50 mg Tablet')
  })

  it('ignores a memory reply for a medicine that has been changed since', async () => {
    const note = await openNote(tableOf('medication', [{}]))
    let release = () => {}
    // Holds back only the memory request, until `release` is called. The search has to go on
    // working for the choice below.
    serveCatalogue((url) =>
      url.pathname.includes('memory') ? new Promise((resolve) => (release = resolve)) : undefined,
    )
    await choose('Medicine', 'dextro', /Syrup/)
    await userEvent.type(cell('Medicine'), ' forte')
    // Documents are immutable, so the same object afterwards proves that the late reply changed
    // nothing at all.
    const before = note.editor.state.doc
    release()
    // A reply waits until the pointer rests
    await act(() => new Promise((resolve) => setTimeout(resolve, 600)))
    expect(note.editor.state.doc).toBe(before)
  })

  it.each([
    ['g/L', 'g/L'],
    ['mmHg', ''],
  ])('a reading in %s keeps only a unit that the chosen test can have: "%s"', async (unit, kept) => {
    // The code belongs to the former test and must go with it, while the lab is the doctor's own
    // entry and stays.
    const customFields = { loinc_code: '2823-3', lab: 'City' }
    const note = await openNote(tableOf('labResult', [{ test_name: 'K', value: '138', unit, customFields }]))
    await choose('Test Name', 'hb', /^Haemoglobin/)
    const [row] = note.attrs('labResultRow')
    // The value of 138 is kept in both cases. Only a unit that haemoglobin cannot have is emptied.
    expect(row).toMatchObject({ nalvoId: 'lab-haemoglobin', value: '138', unit: kept })
    expect(row!.customFields).toEqual({ lab: 'City' })
  })

  // A unit typed behind the number moves to the unit's own cell: "mmol/l" takes the spelling of
  // the available unit, "lakh" is accepted though it is not in the list, and "mg" is completed to
  // "mg/dL". Text that is no plain reading, such as one with a date, stays whole in the value.
  it.each([
    ['5.2 mmol/l', { value: '5.2', unit: 'mmol/L' }],
    ['2.1 lakh', { value: '2.1', unit: 'lakh' }],
    ['110 mg', { value: '110', unit: 'mg/dL' }],
    ['110 on 28/12', { value: '110 on 28/12', unit: 'mg/dL' }],
  ])('publishes a result typed as "%s" with one unit', async (typed, reading) => {
    const row = { test_name: 'Glucose', unit: 'mg/dL', availableUnits: ['mg/dL', 'mmol/L'] }
    const note = await openNote(tableOf('labResult', [row]))
    await userEvent.type(cell('Value'), `${typed}{Tab}`)
    expect(note.attrs('labResultRow')).toMatchObject([reading])
  })

  it('keeps what is on screen when a test is renamed, and drops what is hidden', async () => {
    // Values tied to the old test that the doctor would not see in a cell, `out_of_range` because
    // its column is hidden below.
    const hidden = { nalvoId: 'hb', out_of_range: 'Low', trend: [{ value: '10' }] }
    const row = { test_name: 'Hb', value: '9', reference_range: '13-17', date: '17 Dec 2026', ...hidden }
    const customFields = { lab: 'City', loinc_code: '718-7' }
    const labs = tableOf('labResult', [{ ...row, customFields }], { hiddenColumns: ['out_of_range'] })
    const note = await openNote(labs)
    const before = note.attrs('labResultRow')
    // A letter typed and deleted again must leave the row exactly as it was, with the id and the
    // hidden values.
    for (const label of ['Test Name', 'Value']) await userEvent.type(cell(label), '1{Backspace}')
    expect(note.attrs('labResultRow')).toEqual(before)

    // The value, reference range and date stay, because the doctor can see and correct them. The
    // LOINC code goes, the lab does not.
    const renamed = { ...row, nalvoId: '', out_of_range: '', trend: [], customFields: { lab: 'City' } }
    await userEvent.type(cell('Test Name'), ' A1c')
    expect(note.attrs('labResultRow')).toMatchObject([{ ...renamed, test_name: 'Hb A1c' }])
    await choose('Test Name', 'hb', /^Haemoglobin/)
    // Choosing a test gives the row a new id, but does not bring back the status or trend of the
    // old one.
    const chosen = { test_name: 'Haemoglobin', nalvoId: 'lab-haemoglobin' }
    expect(note.attrs('labResultRow')).toMatchObject([{ ...renamed, ...chosen }])
  })

  it("fills in a lab test's unit, and refuses the same test in a second row", async () => {
    const note = await openNote(tableOf('labResult', [{}, {}]))
    await choose('Test Name', 'hb', /^Haemoglobin/)
    await choose('Test Name', 'hb', /^Haemoglobin/, 1)
    // The second row keeps the name as text, but gets no id and no unit, so only one row is coded
    // as this test.
    expect(note.attrs('labResultRow')).toMatchObject([
      { nalvoId: 'lab-haemoglobin', unit: 'g/dL' },
      { test_name: 'Haemoglobin', nalvoId: '', unit: '' },
    ])
    expect(screen.getByRole('alert').textContent).toBe('Haemoglobin is already added to this table')
    // The next edit of the name withdraws the error.
    await userEvent.type(cell('Test Name', 1), 'x')
    expect(screen.queryByRole('alert')).toBeNull()
  })

  it("lists a row's own suggestions first, and a chosen doctor's speciality replaces the cell's", async () => {
    const suggestions = [{ doctor_id: 'd1', name: 'Dr. One', specialization: 'ENT' }]
    const note = await openNote(
      tableOf('referral', [{ referred_to: 'one', specialty: 'Urology', suggestions }]),
    )
    await click('1 other suggestion')
    await userEvent.keyboard('{Enter}{Enter}')
    // The doctor's ENT replaces the "Urology" that was in the cell.
    expect(note.attrs('referralRow')).toMatchObject([
      { doctor_id: 'd1', match_type: 'selected', specialty: 'ENT' },
    ])
    // A doctor from the catalogue is not one of the row's own suggestions, so that list is emptied
    // and the match type goes back to "none".
    await choose('Doctor name', 'anita', /Anita/)
    expect(note.attrs('referralRow')).toMatchObject([
      { suggestions: [], match_type: 'none', specialty: 'Cardiology' },
    ])
  })
})

it('keeps what is typed in a plain table, which has no built-in columns', async () => {
  const headers = [{ key: 'fbs', label: 'FBS' }]
  const note = await openNote(sectionOf('TABLE', { headers, rows: [{ fbs: '' }] }))
  await userEvent.type(cell('FBS'), '142')
  // Without built-in columns a value has no attribute of its own, so it has to end up in
  // `customFields`.
  expect(note.attrs('plainTableRow')).toEqual([{ customFields: { fbs: '142' } }])
})

it('puts pasted spreadsheet rows into one line of a cell', async () => {
  const note = await openNote(tableOf('medication', [{}]))
  for (const [label, key] of [
    ['Medicine', 'drug_name'],
    ['Dosage', 'dosage'],
    ['Instructions', 'notes'],
  ] as const) {
    // Sets the whole text in one event, as a paste does. The tab and the inner line break each
    // become a space, and the break at the end leaves nothing behind.
    fireEvent.change(cell(label), { target: { value: 'Aspirin\t75 mg\nAtenolol\n' } })
    expect(note.attrs('medicationRow')[0]![key]).toBe('Aspirin 75 mg Atenolol')
  }
})

describe('dropdown and picker cells', () => {
  // The columns are the key pressed, the stored value and the text in the cell. Without a key the
  // note already holds the match while the cell still shows "bd". Escape restores the old value in
  // both.
  it.each([
    ['{Enter}', 'Twice a day (BD)', 'Twice a day (BD)'],
    ['{Tab}', 'Twice a day (BD)', 'Twice a day (BD)'],
    ['{Escape}', 'SOS', 'SOS'],
    // The cell may unmount, or the page close, at any moment
    ['', 'Twice a day (BD)', 'bd'],
  ])('after typing "bd%s" the note holds "%s"', async (key, stored, shown) => {
    const note = await openNote(tableOf('medication', [{ frequency: 'SOS' }]))
    await userEvent.clear(cell('Frequency'))
    await userEvent.keyboard(`bd${key}`)
    expect([note.attrs('medicationRow')[0]!.frequency, cell('Frequency').value]).toEqual([stored, shown])
  })

  it("keeps the chosen dose if the medicine's form arrives before Enter", async () => {
    const note = await openNote(tableOf('medication', [{}]))
    // Collects a resolver for each request, so that the test decides when the replies arrive.
    const releases: (() => void)[] = []
    serveCatalogue(() => new Promise((resolve) => void releases.push(resolve)))
    const medicine = { drug_name: 'Amoxil', medication_id: 'med-amoxicillin-500-mg-capsule' }
    const { pos } = note.find('medicationRow')[0]!
    // Sets the medicine directly in the document, so no choice from a list is needed while the
    // catalogue does not answer.
    await act(async () => note.editor.view.dispatch(note.editor.state.tr.setNodeMarkup(pos, null, medicine)))
    await userEvent.click(cell('Dosage'))
    await userEvent.keyboard('{ArrowDown}{ArrowDown}')
    await waitFor(() => expect(releases).not.toHaveLength(0))
    // The replies arrive while a dose is highlighted. The form is a capsule, yet Enter must store
    // the "1 tablet" that was highlighted before.
    for (const release of releases) release()
    // The generic name comes from the same details, so its appearance shows that they have
    // arrived.
    await screen.findByText('Amoxicillin')
    await userEvent.keyboard('{Enter}')
    expect(note.attrs('medicationRow')[0]!.dosage).toBe('1 tablet')
  })

  it('keeps a dose when the mouse is moved away over the list before Tab', async () => {
    const note = await openNote(tableOf('medication', [{ dosage: '1 tablet' }]))
    await userEvent.click(cell('Dosage'))
    // Two different heights make this a real movement over the option. Tab must still not commit
    // what merely lay under the pointer.
    for (const clientY of [10, 40]) fireEvent.mouseMove(screen.getByText('½ tablet'), { clientY })
    await userEvent.tab()
    expect(note.attrs('medicationRow')[0]!.dosage).toBe('1 tablet')
  })

  it('types over the value of a dropdown that gets the focus', async () => {
    const note = await openNote(tableOf('medication', [{ dosage: '1 tablet' }]))
    // The focus selects the old text, so "2 tab" replaces it. Otherwise it would be added to "1
    // tablet".
    await act(async () => cell('Dosage').focus())
    await userEvent.keyboard('2 tab{Enter}')
    expect(note.attrs('medicationRow')[0]!.dosage).toBe('2 tablets')

    // But not when a menu of the toolbar is closed while the doctor types there
    cell('Dosage').setSelectionRange(9, 9)
    // "2 tablets" has nine characters, so the caret stands at its end. If the returning focus
    // selected the text, the "x" would replace it.
    cell('Dosage').blur()
    await act(async () => runCommand(note.editor, 'focus'))
    await userEvent.keyboard(' x')
    expect(cell('Dosage').value).toBe('2 tablets x')
  })

  // With nothing typed, Tab and Enter commit nothing until an arrow key has picked an option.
  // Typed text is completed when an option starts with it, as "neuro" does. "istry" occurs only
  // inside "Dentistry", so it is stored as typed.
  it.each([
    ['', 'Cardiology', '{Tab}', ''],
    ['', 'Cardiology', '{Enter}', ''],
    ['', 'Cardiology', '{ArrowDown}{Tab}', 'Dentistry'],
    ['neuro', 'Neurology', '{Tab}', 'Neurology'],
    ['ent', 'ENT', '{Tab}', 'ENT'],
    ['istry', 'Dentistry', '{Enter}', 'istry'],
  ])('a picker with "%s" typed and %s listed commits on %s as "%s"', async (typed, listed, keys, stored) => {
    const note = await openNote(tableOf('referral', [{}]))
    await userEvent.click(cell('Speciality'))
    if (typed) await userEvent.keyboard(typed)
    await screen.findByRole('option', { name: listed })
    await userEvent.keyboard(keys)
    expect(note.attrs('referralRow')).toMatchObject([{ specialty: stored }])
  })

  it.each(['Doctor name', 'Hospital'])(
    'drops the id of the place when another %s is typed',
    async (label) => {
      const row = { referred_to: 'Dr. One', hospital: 'Apollo', place_id: 'p1' }
      const note = await openNote(tableOf('referral', [row]))
      await userEvent.type(cell(label), ' City')
      // The id stands for the doctor and hospital as they were, so changing either name makes it
      // wrong.
      expect(note.attrs('referralRow')).toMatchObject([{ place_id: '' }])
    },
  )

  it('keeps an invalid phone number, without its letters, and warns after blur', async () => {
    const note = await openNote(tableOf('referral', [{}]))
    await userEvent.type(cell('Phone number'), '+91 ab12')
    expect(screen.queryByText('Enter a valid phone number')).toBeNull()
    await userEvent.tab()
    // `getByText` throws when nothing is found, so the call is itself the check.
    screen.getByText('Enter a valid phone number')
    // Only the letters are taken out: "+91 ab12" becomes "+91 12", kept although it is too short.
    expect(note.attrs('referralRow')).toMatchObject([{ phone: '+91 12' }])
  })
})

describe('rows and columns', () => {
  it('replaces a conflicting lab value, and moves the old one to the trend', async () => {
    const pendingConflict = { value: '7', unit: 'b', date: '2 May' }
    const own = { value: '5', unit: 'a', date: '1 May' }
    // The current reading is already in the trend here, so moving it there must not list it twice.
    const note = await openNote(
      tableOf('labResult', [
        { ...own, trend: [own], reference_range: '1-4', out_of_range: 'High', pendingConflict },
      ]),
    )
    await click('7 b (2\u00A0May)')
    expect(note.attrs('labResultRow')).toMatchObject([
      { ...pendingConflict, reference_range: '', out_of_range: '', pendingConflict: null },
    ])
    await click('Trend')
    // Fails on two matches as well as on none, so it also proves that the old reading is listed
    // once.
    screen.getByText('5 a')
    // A status is typed first so that there is one to lose: the "1" turns the value 7 into 71, and
    // the status and date of the old value must go.
    await userEvent.type(cell('Status'), 'Low{Enter}')
    await userEvent.type(cell('Value'), '1')
    expect(note.attrs('labResultRow')).toMatchObject([
      { value: '71', date: '', customFields: { date: '' }, out_of_range: '' },
    ])
  })

  it('adds one row per click or key, and leaves an empty row when the last is deleted', async () => {
    const note = await openNote(tableOf('procedure', [{ procedure_name: 'Suturing' }]))
    await click('Add row')
    // The focus reaches the new row a little later, so the test has to wait for it.
    await waitFor(() => expect(document.activeElement).toBe(cell('Procedure', 1)))
    screen.getByTitle('Add row').focus()
    // Enter causes both a key event and a click on a button, and must still add just one row: two
    // become three.
    await userEvent.keyboard('{Enter}')
    expect(note.attrs('procedureRow')).toHaveLength(3)
    // The next procedure's name, typed after a Tab in the last cell
    screen.getByTitle('Add row').focus()
    await userEvent.keyboard('C')
    expect(note.attrs('procedureRow')).toHaveLength(4)
    // Goes from the last row to the first, so that the remaining indexes stay right. Deleting the
    // only row left has to leave an empty one.
    for (const index of [3, 2, 1, 0]) await click('Delete row', index)
    expect(note.attrs('procedureRow')).toMatchObject([{ procedure_name: '' }])
  })

  it('skips with Tab the buttons of a row, and presses none that accepts a suggestion with typed text', async () => {
    const row = { drug_name: 'A', suggested_values: { duration: '3 days' } }
    const note = await openNote(tableOf('medication', [row, {}], { aiSuggestions: [{ drug_name: 'B' }] }))
    await userEvent.click(cell('Instructions'))
    await userEvent.tab()
    expect(document.activeElement).toBe(cell('Medicine', 1))
    // Forwards, Tab passes over the buttons between the rows. Backwards it does reach them, so
    // they can still be used from the keyboard.
    await userEvent.tab({ shift: true })
    expect(document.activeElement).toBe(screen.getByLabelText('Dismiss 3 days'))
    // There is one for the row's suggested values and one for the cards. The typed text contains
    // spaces and ends with Enter, and either key normally presses a focused button.
    for (const button of screen.getAllByText('Accept all')) {
      await act(async () => button.focus())
      await userEvent.keyboard('Plenty of fluids{Enter}')
    }
    expect(note.attrs('medicationRow')).toMatchObject([{ ...row, duration: '' }, { drug_name: '' }])
  })

  it('undoes what was typed in one cell, not also in the cell before', async () => {
    const note = await openNote(tableOf('procedure', [{}]))
    await userEvent.type(cell('Procedure'), 'Suture{Tab}{Tab}Left hand')
    // One undo must empty the note and leave "Suture", although both were typed in one go.
    await userEvent.keyboard('{Control>}z{/Control}')
    expect(note.attrs('procedureRow')).toMatchObject([{ procedure_name: 'Suture', note: '' }])
  })

  it('keeps the focus in the cell when the toolbar undoes what was typed there, or its menu closes', async () => {
    const note = await openNote(tableOf('procedure', [{}]))
    // Puts the editor's own selection outside the table, so that a command which focuses the
    // editor could pull the focus out of the cell.
    await note.placeCaret('paragraph')
    await userEvent.type(cell('Procedure'), 'Suture')
    await act(async () => runCommand(note.editor, 'undo'))
    // A command focuses the editor in the next frame
    await act(() => new Promise(requestAnimationFrame))
    expect(note.attrs('procedureRow')).toMatchObject([{ procedure_name: '' }])
    expect(document.activeElement).toBe(cell('Procedure'))
    // The same for a menu that closes without a change: the cell has lost the focus and must get
    // it back.
    cell('Procedure').blur()
    await act(async () => runCommand(note.editor, 'focus'))
    await act(() => new Promise(requestAnimationFrame))
    expect(document.activeElement).toBe(cell('Procedure'))
  })

  it('deletes only optional columns, with their values, and Ctrl+Z brings back one at a time', async () => {
    const rows = [{ strength: '5 mg', route: 'Oral', customFields: { brand: 'A' } }, { strength: '10 mg' }]
    const columns = [{ key: 'brand', label: 'Brand' }]
    // With these hidden, Strength and the custom Brand are the only visible columns that can be
    // deleted, hence the two buttons.
    const hiddenColumns = ['timing', 'route', 'quantity']
    const note = await openNote(tableOf('medication', rows, { columns, hiddenColumns }))
    expect(screen.getAllByTitle('Delete column')).toHaveLength(2)
    for (const label of ['Strength', 'Brand']) {
      expect(screen.getAllByLabelText(label)).toHaveLength(2)
      // The first button each time: once Strength is gone, Brand's has moved up to index 0.
      await userEvent.click(screen.getAllByTitle('Delete column')[0]!)
      expect(screen.queryByLabelText(label)).toBeNull()
    }
    const [row] = note.attrs('medicationRow')
    // Route was hidden from the start, not deleted, so its value has to survive.
    expect(row).toMatchObject({ strength: '', route: 'Oral' })
    expect(row!.customFields).toEqual({})
    const undo = () => act(async () => void fireEvent.keyDown(cell('Medicine'), { key: 'z', ctrlKey: true }))
    // Brings back only Brand, the column deleted last. The second undo restores Strength, with its
    // values in both rows.
    await undo()
    expect(screen.queryByLabelText('Strength')).toBeNull()
    await undo()
    expect(note.attrs('medicationRow')).toMatchObject(rows)
    expect(screen.getAllByLabelText('Strength')).toHaveLength(2)
  })

  it('shows no controls and no empty rows once the note is read-only', async () => {
    const note = await openNote(
      tableOf('medication', [{ drug_name: 'A' }, {}], { aiSuggestions: [{ drug_name: 'B' }] }),
    )
    await act(async () => note.editor.setEditable(false))
    // The one button left is "Add row", which is disabled rather than removed. The card for B
    // offers nothing to press.
    expect(screen.getAllByRole('button').map((button) => button.matches(':disabled'))).toEqual([true])
    expect([...document.querySelectorAll<HTMLElement>('.medication-row')].map((row) => row.hidden)).toEqual([
      false,
      true,
    ])
    expect(cell('Medicine').disabled).toBe(true)
  })
})

it('adds no medicine twice with "Accept all"', async () => {
  // "a" is already listed by its id. "C 5 mg Tablet" matches the row "c 5 mg", which has no id, by
  // its name in spite of the capital and the added form. That leaves "b".
  const aiSuggestions = ['a', 'b', 'C 5 mg Tablet'].map((id) => ({ drug_name: id, medication_id: id }))
  const rows = [{ drug_name: 'a', medication_id: 'a' }, { drug_name: 'c 5 mg' }]
  const note = await openNote(tableOf('medication', rows, { aiSuggestions }))
  await click('Accept all')
  expect(note.attrs('medicationRow').map(({ drug_name }) => drug_name as string)).toEqual([
    'a',
    'c 5 mg',
    'b',
  ])
})

describe('a table that only carries suggestions', () => {
  const attrs = {
    suggestionsOnly: true,
    aiSuggestions: [{ drug_name: 'A', dosage: 1, medication_id: 'a' }, { drug_name: 'B' }],
  }

  // The empty row is only a placeholder and gives way to the card, while a filled row stays in
  // front of it.
  it.each([
    [{}, ['A']],
    [{ drug_name: 'From Ask AI' }, ['From Ask AI', 'A']],
  ])('adds a card after the rows that are filled', async (row, names) => {
    const note = await openNote(tableOf('medication', [row], attrs))
    await click('Add A')
    expect(note.attrs('medicationRow').map(({ drug_name }) => drug_name as string)).toEqual(names)
    // The dosage was suggested as the number 1, but attributes hold text.
    expect(note.attrs('medicationRow').at(-1)).toMatchObject({
      dosage: '1',
      medication_id: 'a',
      original_drug_name: 'A',
    })
    // Adding one card makes this an ordinary table, and the other card remains on offer.
    expect(note.attrs('medicationTable')).toMatchObject([
      { suggestionsOnly: false, aiSuggestions: [{ drug_name: 'B' }] },
    ])
  })

  it.each([
    [{}, 0],
    [{ drug_name: 'From Ask AI' }, 1],
  ])('is removed with its last card only while it is empty', async (row, sections) => {
    const note = await openNote(tableOf('medication', [row], attrs))
    await click('Dismiss all')
    // An empty table takes its whole section with it, so none is left. With a filled row only the
    // cards go.
    expect(note.find('sectionBlock')).toHaveLength(sections)
  })
})
