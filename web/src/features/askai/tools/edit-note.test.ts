/*
 * Drives the patch operations through a real editor note: a test opens sections, sends operations
 * with `edit`, accepts what is pending, and reads the result back. The result is read as a payload
 * when the saved data matters, as node attributes for ids and codes that a payload comparison
 * would blur, and as text for what the doctor sees. An edit by itself only proposes, so the
 * assertions about content come after `accept`. Tests open their own note, and the medicine test
 * also relies on searches made earlier under the same session.
 */
import type { JSONContent } from '@tiptap/core'
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { markdownToEditorJson } from '@/features/editor'
import { searchMedicine } from '.'
import {
  inPayload,
  narrative,
  openNote,
  replaceWords,
  sample,
  section,
  SESSION,
  toolCall,
} from './tools.testing'

/**
 * Comparing the whole array of summaries also checks how many suggestions an edit gave, so an
 * unwanted extra one fails the test.
 */
const summariesOf = ({ suggestions }: { suggestions: { summary: string }[] }) =>
  suggestions.map(({ summary }) => summary)
/**
 * In a JSON Pointer "-" stands for the place after the last item, so a row is appended unless a
 * place is given; "0" puts it first.
 */
const addRow = (value: object, place = '-') => inPayload('add', `rows/${place}`, { value })

describe('text', () => {
  // The anchor is quoted from the existing text, and the new markdown becomes a block after the
  // one that holds it: "c" after the anchor "b" in "a b" gives a second paragraph, not "a bc".
  const insertAfter = (anchor: string, text: string) =>
    inPayload('insert_after', 'markdown', { anchor, text })

  // Each case gives the markdown before, the operations and the markdown after. In the dose case
  // "5 mg" occurs three times, but one follows the "2" of "25 mg" and one the "2." of "2.5 mg".
  // The rule in `cutsNumber` discards both, so a single match is left and the replacement is not
  // ambiguous.
  it.each([
    [
      'keeps the spaces around new words',
      'Take one tablet',
      [replaceWords('one ', 'two ')],
      'Take two tablet',
    ],
    [
      'keeps them around bold words too',
      'Take one tablet',
      [replaceWords(' one ', ' **two** ')],
      'Take **two** tablet',
    ],
    ['replaces with a space alone', 'Take-one', [replaceWords('-', ' ')], 'Take one'],
    [
      'finds no dose inside another one',
      '25 mg, 2.5 mg, then 5 mg',
      [replaceWords('5 mg', '10 mg')],
      '25 mg, 2.5 mg, then 10 mg',
    ],
    [
      'finds words that are partly bold',
      'Take **one** tablet',
      [replaceWords('one tablet', 'two')],
      'Take **two**',
    ],
    ['deletes words', 'Take one tablet', [replaceWords('one ', '')], 'Take tablet'],
    [
      'keeps the marks of the old words',
      'Known **asthma**',
      [replaceWords('asthma', 'COPD')],
      'Known **COPD**',
    ],
    ['joins a list of the same type', '1. a\n\n2. c', [insertAfter('a', '1. b')], '1. a\n\n2. b\n\n3. c'],
    [
      'joins two changes of one paragraph',
      'a b',
      [replaceWords('a', 'A'), insertAfter('b', 'c')],
      'A b\n\nc',
    ],
    [
      'rewrites a narrative, and keeps its lines',
      'Aspirin\nMetformin 500 mg',
      [inPayload('replace', 'markdown', { value: 'Aspirin\nMetformin 1 g\n\nRest' })],
      'Aspirin\nMetformin 1 g\n\nRest',
    ],
  ])('%s', async (_name, before, ops, after) => {
    // The second section holds the same text as the first, so an operation that searched the whole
    // note instead of its own section would show up there.
    const note = openNote(narrative('History', before), narrative('Other', before))
    // Editor documents are immutable and a change makes a new object, so comparing identity after
    // the edit proves that nothing was written before the doctor accepts.
    const { doc } = note.editor.state
    // One suggestion is expected even for the case with two operations, because both touch the
    // same paragraph and are joined.
    expect((await note.edit(...ops)).suggestions).toHaveLength(1)
    expect(note.editor.state.doc).toBe(doc)
    expect(note.accept()).toBe('accepted')
    expect([note.payload(0), note.payload(1)]).toEqual([{ markdown: after }, { markdown: before }])
  })

  // The agent writes "1. c", but the item lands third in the list, so the summary has to say "3.
  // c" to match what the doctor will see.
  it('shows added list items with the numbers that they will have', async () => {
    const note = openNote(narrative('Plan', '1. a\n2. b'))
    expect(summariesOf(await note.edit(insertAfter('b', '1. c')))).toEqual(['Add to Plan: "3. c"'])
  })

  // Compiled operations name a section by key, so two sections called "Plan" must be told apart.
  // The second one is read under the key "section-1", and the path's section index 1 has to lead
  // to it and not to the first "Plan".
  it('edits the second of two sections that share a key', async () => {
    const note = openNote(narrative('Plan', 'first'), narrative('Plan', 'second'))
    expect(note.sections().map(({ key }) => key)).toEqual(['Plan', 'section-1'])
    await note.edit(inPayload('replace', 'markdown', { value: 'changed' }, 1))
    note.accept()
    expect([note.payload(0), note.payload(1)]).toEqual([{ markdown: 'first' }, { markdown: 'changed' }])
  })

  // A note opened without sections still accepts a path into section 0, and the text is then read
  // back as a section with a key of its own.
  it('fills a blank note', async () => {
    const note = openNote()
    await note.edit(inPayload('replace', 'markdown', { value: 'Rest' }))
    note.accept()
    expect(note.sections()).toMatchObject([{ key: 'free-text-0', payload: { markdown: 'Rest' } }])
  })

  // The typed paragraph lies inside the section but is no part of `items`, so a list rebuilt from
  // the payload alone would lose it. That is why the payload and the editor's text are both
  // checked.
  it('keeps what the doctor typed under a list when the list is rewritten', async () => {
    const advice = sample('advice')
    advice.content!.push(...markdownToEditorJson('Typed by the doctor').content!)
    const note = openNote(advice)
    await note.edit(inPayload('add', 'items/-', { value: 'Steam' }), inPayload('remove', 'items/0'))
    note.accept()
    expect(note.payload()).toEqual({ items: ['Drink plenty, and rest', 'Steam'] })
    expect(note.editor.getText()).toContain('Typed by the doctor')
  })

  it('leaves the entries beside a changed one as they were typed', async () => {
    // Builds the list item from a plain text node, so that the asterisks are characters the doctor
    // typed and not markdown for italics.
    const item = (text: string) => ({
      type: 'listItem',
      content: [{ type: 'paragraph', content: [{ type: 'text', text }] }],
    })
    const advice = section('Advice', 'LIST', { items: [] })
    // Replaces the content of the empty list directly, because items passed as a payload could be
    // read as markdown.
    advice.content![0]!.content = ['BP *not* stable', 'Rest'].map(item)
    const note = openNote(advice)
    await note.edit(inPayload('replace', 'items/1', { value: 'Walk' }))
    note.accept()
    // Had the untouched entry been written again from markdown, "*not*" would have turned into
    // italics and lost its asterisks.
    expect(note.editor.getText()).toMatch(/BP \*not\* stable\s+Walk/)
  })

  // An empty key is still a valid entry: the value must not be dropped, nor moved into the label,
  // when the section is built and read back.
  it('adds a value whose label is blank', async () => {
    const items = [{ key: '', value: 'No known problems' }]
    const note = openNote()
    await note.edit({
      op: 'add',
      path: '/sections/-',
      value: { display_name: 'Summary', kind: 'KEY_VALUE', payload: { items } },
    })
    note.accept()
    expect(note.payload()).toEqual({ items })
  })
})

describe('tables', () => {
  const drugs = (note: ReturnType<typeof openNote>) => note.attrs('medicationRow').map((row) => row.drug_name)

  // Three operations on one row give one suggestion to accept or reject. Values of fixed columns
  // are matched without regard to case or outer spaces, so "bd" becomes "Twice a day (BD)" and "
  // before MEAL " becomes "Before meal".
  it('merges the changes to a row into one suggestion, with normalised values', async () => {
    const note = openNote(sample('prescription'))
    const result = await note.edit(
      inPayload('replace', 'rows/0/frequency', { value: 'bd' }),
      inPayload('replace', 'rows/0/timing', { value: ' before MEAL ' }),
      inPayload('str_replace', 'rows/0/notes', { old: 'fever', new: 'pain' }),
    )
    expect(summariesOf(result)).toEqual([
      'In Prescription, row "Paracetamol 650 mg": frequency → "Twice a day (BD)", timing → "Before meal", notes → "For pain"',
    ])
  })

  // Removing a cell's member does not remove the row: the attribute stays and becomes an empty
  // string.
  it('empties a cell of fixed options', async () => {
    const note = openNote(sample('prescription'))
    await note.edit(inPayload('remove', 'rows/0/timing'))
    note.accept()
    expect(note.attrs('medicationRow')[0]).toMatchObject({ timing: '' })
  })

  it("keeps only a medicine id that this session's search returned for that strength", async () => {
    const note = openNote(sample('prescription'))
    // The search must come before the edit and use the same session, since an id counts only when
    // a search has returned it there. The spaces around the query must not matter.
    const { matches } = await searchMedicine(SESSION, { query: ' Cetirizine ' }, toolCall())
    const id = matches[0]!.medication_id
    const ofAnyStrength = await searchMedicine(SESSION, { query: 'Multivitamin' }, toolCall())
    const { medication_id } = ofAnyStrength.matches[0]!
    // The strength may stand in the name or in a field of its own, and both are compared with the
    // medicine found. The multivitamin's match is expected to fit any strength, so its id survives
    // "250 mg".
    const rows = [
      { drug_name: 'Multivitamin 250 mg', medication_id },
      { drug_name: 'Invented too', medication_id: 'y' },
      { drug_name: 'Cetirizine', strength: '5 mg', medication_id: id },
    ]
    const { warnings } = await note.edit(
      addRow({ drug_name: 'Cetirizine', medication_id: id }),
      addRow({ drug_name: 'Invented', medication_id: 'x' }),
      addRow({ drug_name: 'Cetirizine 5 mg', medication_id: id }),
      {
        op: 'add',
        path: '/sections/-',
        value: { display_name: 'More', kind: 'MEDICATION_TABLE', payload: { rows } },
      },
    )
    // Warnings follow the order of the rows, also for those inside a new section. The multivitamin
    // and the plain "Cetirizine" give none, which shows that their ids were accepted.
    expect(warnings).toEqual([
      'medication_id "x" was ignored because it did not come from search_medicine.',
      `medication_id "${id}" was ignored because it is "${matches[0]!.name}", not "Cetirizine 5 mg".`,
      'medication_id "y" was ignored because it did not come from search_medicine.',
      `medication_id "${id}" was ignored because it is "${matches[0]!.name}", not "Cetirizine 5 mg".`,
    ])
    note.accept()
    // The sample prescription already has two rows, so the added ones start at index 2. A refused
    // id costs only the id: the row itself is still added.
    expect(note.attrs('medicationRow').slice(2)).toMatchObject([
      { medication_id: id, match_type: 'selected', original_drug_name: 'Cetirizine' },
      ...['', '', medication_id, '', ''].map((kept) => ({ medication_id: kept })),
    ])

    // The id did come from a search in this session, but it belongs to another medicine, so it may
    // not be attached to "Zinc".
    await note.edit(inPayload('replace', 'rows/2', { value: { drug_name: 'Zinc', medication_id: id } }))
    note.accept()
    expect(note.attrs('medicationRow')[2]).toMatchObject({ drug_name: 'Zinc', medication_id: '' })
  })

  // The headers show only name and dosage, so strength and id are invisible to the doctor and
  // easily lost. Replacing row 0 under the same name must keep them, and removing row 1 while
  // adding it at 0 must count as a move.
  it('keeps what no column shows of a medicine whose row is replaced or moved as a whole', async () => {
    const headers = ['drug_name', 'dosage'].map((key) => ({ key, label: key }))
    const rows = [
      { drug_name: 'A', strength: '5 mg', dosage: '1', medication_id: 'a' },
      { drug_name: 'B', strength: '9 mg', medication_id: 'b' },
    ]
    const note = openNote(section('a', 'MEDICATION_TABLE', { headers, rows }))
    const { warnings } = await note.edit(
      inPayload('replace', 'rows/0', { value: { drug_name: 'A', dosage: '2' } }),
      inPayload('remove', 'rows/1'),
      addRow(rows[1]!, '0'),
    )
    // The ids "a" and "b" never came from a search, yet no warning is due because the note held
    // them already.
    expect(warnings).toBeUndefined()
    note.accept()
    expect(note.payload().rows).toEqual([rows[1], { ...rows[0], dosage: '2' }])
    // Swaps them
    await note.edit(...rows.map((value, at) => inPayload('replace', `rows/${at}`, { value })))
    note.accept()
    // After the swap the ids have to follow their medicines; if fields were kept by position, "A"
    // would carry the id "b".
    expect(note.payload().rows).toMatchObject([{ medication_id: 'a' }, { medication_id: 'b' }])
  })

  // A replacement that leaves the name out and one that repeats it both mean the same medicine, so
  // the dosage is merged in from the old row.
  it.each([{}, { drug_name: 'A' }])(
    'keeps the dose when a row is replaced by %j and a duration',
    async (name) => {
      const note = openNote(
        section('a', 'MEDICATION_TABLE', { rows: [{ drug_name: 'A', dosage: '1 tablet' }] }),
      )
      await note.edit(inPayload('replace', 'rows/0', { value: { ...name, duration: '5 days' } }))
      note.accept()
      expect(note.payload().rows).toEqual([{ drug_name: 'A', dosage: '1 tablet', duration: '5 days' }])
    },
  )

  // A table with free columns has no name by which to tell that a row is still the same entry, so
  // the old temperature must not end up beside "Sunday".
  it("keeps no value when another row takes its place in a table of the doctor's own", async () => {
    const note = openNote(sample('home-readings'))
    await note.edit(inPayload('replace', 'rows/0', { value: { day: 'Sunday' } }))
    note.accept()
    expect(note.payload().rows).toEqual([{ day: 'Sunday' }, { day: 'Tuesday', temperature: '100.2 °F' }])
  })

  // The remark that the follow-up sample already contains; the replacement does not send it, so
  // finding it afterwards shows that it was merged in.
  const notes = 'If the fever goes on. Come at once with breathlessness or chest pain.'
  // An entry keeps its other members while its name is the same, compared without strength as in
  // `withOldFields`. "Amlodipine 10 mg" is still the old entry and keeps its value, while
  // "Aspirin" is a different one and starts with an empty value. A follow-up has no such name, so
  // its members are merged.
  it.each([
    ['follow-up', '', { interval: 'After 1 week' }, { interval: 'After 1 week', notes }],
    [
      'allergies',
      'rows/0',
      { condition: 'Amoxicillin', note: 'x' },
      { rows: [{ reaction: 'Rash', note: 'x' }] },
    ],
    [
      'current-medication',
      'items/0',
      { key: 'Amlodipine 10 mg' },
      { items: [{ key: 'Amlodipine 10 mg', value: 'once a day in the morning' }] },
    ],
    ['current-medication', 'items/0', { key: 'Aspirin' }, { items: [{ key: 'Aspirin', value: '' }] }],
  ])('keeps what a replacement in %s leaves out', async (key, path, value, kept) => {
    const note = openNote(sample(key))
    // For an empty path the trailing slash has to go, since in a JSON Pointer it would name a
    // member with an empty key instead of the whole payload.
    await note.edit({ op: 'replace', path: `/sections/0/payload/${path}`.replace(/\/$/, ''), value })
    note.accept()
    expect(note.payload()).toMatchObject(kept)
  })

  it('keeps medicines that were proposed one at a time for an empty table, in their order', async () => {
    const note = openNote(section('Rx', 'MEDICATION_TABLE', {}))
    // The rows are sent in separate edits while the earlier ones are still pending, so a later
    // proposal must add to them and not supersede them.
    for (const drug_name of ['A', 'B', 'C'])
      expect(await note.edit(addRow({ drug_name }))).not.toHaveProperty('superseded')
    note.accept()
    expect(drugs(note)).toEqual(['A', 'B', 'C'])
  })

  it('keeps the steps of a tapered dose in order, whichever is accepted first', async () => {
    const note = openNote(sample('prescription'))
    await note.edit(...['40 mg', '20 mg', '10 mg'].map((drug_name) => addRow({ drug_name })))
    // Indexes count the suggestions still pending: 2 accepts "10 mg", then 0 accepts "40 mg", and
    // 0 again accepts "20 mg", which has moved up. The rows must nevertheless end in the order
    // proposed.
    for (const index of [2, 0, 0]) note.accept(index)
    expect(drugs(note).slice(2)).toEqual(['40 mg', '20 mg', '10 mg'])
  })

  // After "New" is inserted at 0, index 1 would be the paracetamol row if operations were counted
  // one after another. It means the second row as it was read, so paracetamol stays.
  it('indexes rows as they were read', async () => {
    const note = openNote(sample('prescription'))
    await note.edit(addRow({ drug_name: 'New' }, '0'), inPayload('remove', 'rows/1'))
    note.accept()
    expect(drugs(note)).toEqual(['New', 'Paracetamol 650 mg'])
  })

  // A table without rows would leave an empty heading behind, so the suggestion covers the whole
  // section.
  it("offers to remove the section when its table's only row is removed", async () => {
    const note = openNote(sample('procedures'))
    expect(summariesOf(await note.edit(inPayload('remove', 'rows/0')))).toEqual([
      'Remove section "Past Procedures"',
    ])
  })

  // The unit has to leave the value and replace the one in the unit column; otherwise 38.5 would
  // be shown as °F.
  it.each([
    ['VITAL_TABLE', { vital_name: 'Temperature', value: '100.4', unit: '°F' }, '38.5', '°C'],
    ['LAB_RESULTS', { test_name: 'Glucose', value: '94', unit: 'mg/dL' }, '5.2', 'mmol/L'],
  ] as const)('takes the unit that is given with a value: %s', async (kind, row, value, unit) => {
    const note = openNote(section('Readings', kind, { rows: [row] }))
    await note.edit(inPayload('replace', 'rows/0/value', { value: `${value} ${unit}` }))
    note.accept()
    expect(note.payload().rows).toMatchObject([{ value, unit }])
  })

  // Another medicine must not inherit the old strength, so "5 mg" goes when the name becomes
  // "Telmisartan 40 mg". "60 ml" leaves the name "Paracetamol syrup" the same, so its strength
  // stays.
  it.each([
    ['Amlodipine', '5 mg', 'Telmisartan 40 mg', ''],
    ['Paracetamol syrup', '250 mg/5 ml', 'Paracetamol syrup 60 ml', '250 mg/5 ml'],
  ])('%s of %s that becomes "%s" has the strength "%s"', async (old, oldStrength, drug_name, strength) => {
    const row = { drug_name: old, strength: oldStrength, frequency: 'OD' }
    const note = openNote(section('Medicines', 'MEDICATION_TABLE', { rows: [row] }))
    await note.edit(inPayload('replace', 'rows/0/drug_name', { value: drug_name }))
    note.accept()
    expect(note.attrs('medicationRow')).toMatchObject([{ drug_name, strength }])
  })

  // An id and a normal range belong to the vital's name, whereas the date in the notes belongs to
  // the measured value. A new pulse therefore keeps its id and range but loses the day, and a
  // renamed vital loses the other two.
  it('drops the id and range of a renamed vital, but only the day of one with a new value', async () => {
    const rows = ['Pulse', 'Weight'].map((vital_name) => ({
      vital_name,
      value: '70',
      normal_range: '60-100',
      vital_id: vital_name,
      notes: '17 Dec 2026',
    }))
    const note = openNote(section('Vitals', 'VITAL_TABLE', { rows }))
    const result = await note.edit(
      inPayload('replace', 'rows/0/value', { value: 72 }),
      inPayload('replace', 'rows/1/vital_name', { value: 'Height' }),
    )
    expect(summariesOf(result)[0]).toBe(
      'In Vitals: "Pulse · 70 · 60-100 · 17 Dec 2026" → "Pulse · 72 · 60-100"',
    )
    note.accept()
    // The new value was sent as the number 72 and has to be stored as text.
    expect(note.attrs('vitalRow')).toMatchObject([
      { value: '72', vital_id: 'Pulse', normal_range: '60-100', notes: '' },
      { vital_id: '', normal_range: '' },
    ])
  })

  it('tests and edits a column whose key has a slash', async () => {
    const note = openNote(section('Doses', 'TABLE', { headers: ['mg/kg'], rows: [{ 'mg/kg': '5' }] }))
    // A slash separates the parts of a JSON Pointer, so one inside a key is written "~1". The
    // `test` sees the value from before the edit, and `add` on a member that exists replaces it.
    await note.edit(
      inPayload('test', 'rows/0/mg~1kg', { value: '5' }),
      inPayload('add', 'rows/0/mg~1kg', { value: '7' }),
    )
    note.accept()
    expect(note.payload()).toEqual({ rows: [{ 'mg/kg': '7' }] })
  })

  // A table typed in the editor has no column keys, so its columns are addressed by position as
  // `col_0` and `col_1`, while its first line still counts as the header and not as row 0.
  it('edits an ordinary editor table', async () => {
    const { content } = markdownToEditorJson('| Day | Temp |\n|-|-|\n| Mon | 101 |\n| Tue | 100 |')
    const note = openNote({ ...section('Readings', 'TABLE', {}), content })
    await note.edit(
      inPayload('replace', 'rows/0/col_1', { value: '**102**' }),
      inPayload('remove', 'rows/1'),
      addRow({ col_0: 'Wed' }),
    )
    // A changed cell, a removed row and an added row stay three suggestions. The kinds are sorted
    // because only their presence is checked, not their order.
    expect(
      note
        .pending()
        .map(({ kind }) => kind)
        .sort(),
    ).toEqual(['addition', 'removal', 'text'])
    note.accept()
    expect(note.payload()).toEqual({ rows: [{ col_0: 'Mon', col_1: '**102**' }, { col_0: 'Wed' }] })
  })
})

describe('coded entries', () => {
  const coded = (diagnosis: string) => ({
    diagnosis,
    diagnosis_id: `id-${diagnosis}`,
    icd10_code: 'J1',
    snomed_code: 'S1',
  })
  const diagnoses = () => openNote(section('Dx', 'DIAGNOSIS', { rows: ['Asthma', 'Gout'].map(coded) }))
  // What an entry's attributes hold once no code belongs to it: an empty id and no code object.
  const uncoded = { codeId: '', code: null }

  // A code left on a renamed diagnosis would state a different illness than its words do, so all
  // codes go, whichever operation changed the name. The second diagnosis keeps its own.
  it.each([
    ['its words', inPayload('str_replace', 'rows/0/diagnosis', { old: 'Asthma', new: 'COPD' })],
    ['its field', inPayload('replace', 'rows/0/diagnosis', { value: 'COPD' })],
  ])('drops all codes of a diagnosis that is renamed through %s', async (_name, op) => {
    const note = diagnoses()
    expect(summariesOf(await note.edit(op))).toEqual(['Diagnosis "Asthma" → "COPD"'])
    note.accept()
    expect(note.attrs('lineItem')).toMatchObject([uncoded, { codeId: 'id-Gout' }])
  })

  // The last column lists the ids left in order, which shows that the neighbours are matched by
  // name and not by place: with "Flu" inserted first, "Asthma" moves down and keeps its id. The id
  // sent along with "Flu" is not taken over.
  it.each([
    [inPayload('remove', 'rows/0'), 'Remove from Dx: "Asthma"', ['id-Gout']],
    [
      addRow({ diagnosis: 'Flu', diagnosis_id: 'made-up' }, '0'),
      'Add to Dx: "Flu"',
      ['', 'id-Asthma', 'id-Gout'],
    ],
    [
      inPayload('replace', 'rows/1', { value: { diagnosis: 'Gout', since: '2 years' } }),
      'Diagnosis "Gout" → "Gout" (Since: 2 years)',
      ['id-Asthma', 'id-Gout'],
    ],
  ])('suggests only the diagnosis that changes: %j', async (op, summary, codes) => {
    const note = diagnoses()
    expect(summariesOf(await note.edit(op))).toEqual([summary])
    note.accept()
    expect(note.attrs('lineItem').map(({ codeId }) => codeId)).toEqual(codes)
  })

  // Going from two diagnoses to a single new one does not tell which was removed and which
  // renamed, so the edit is rejected with the reason set in `notSuggestableError`.
  it('refuses to remove one diagnosis and rename another', async () => {
    const edit = diagnoses().edit(inPayload('replace', 'rows', { value: [{ diagnosis: 'Flu' }] }))
    await expect(edit).rejects.toMatchObject({ data: { reason: 'not available as a suggestion yet' } })
  })

  it("keeps the other symptoms' codes when one is added", async () => {
    const symptoms = section('Symptoms', 'LIST', { items: ['Cough'] })
    // A payload item is plain text and cannot carry a code, so the code is set on the editor node.
    // Inserting "Fever" before it then shows whether the code moves along with "Cough".
    Object.assign(symptoms.content![0]!.content![0]!.attrs!, { codeId: 'cough', codedName: 'Cough' })
    const note = openNote(symptoms)
    await note.edit(inPayload('add', 'items/0', { value: 'Fever' }))
    note.accept()
    expect(note.attrs('lineItem')).toMatchObject([uncoded, { codeId: 'cough' }])
  })

  it('keeps the labels that the doctor typed in a history when an allergy is added', async () => {
    const rows = [{ condition: 'Diabetes', category: 'condition', note: '8.2 %' }]
    const history = JSON.stringify(section('History', 'PATIENT_MEDICAL_HISTORY', { rows }))
    // The label sits deep in the node tree, so it is changed in the serialised JSON; this replaces
    // the first "Note" alone.
    const note = openNote(JSON.parse(history.replace('"Note"', '"HbA1c"')) as JSONContent)
    await note.edit(inPayload('add', 'rows/-', { value: { condition: 'Latex', category: 'other_allergy' } }))
    note.accept()
    expect(note.editor.state.doc.textContent).toBe('DiabetesHbA1c8.2 %Latex')
  })

  // Neither "drug" nor a missing category marks an allergy by itself, but under the title
  // "Allergies" they are saved as `drug_allergy` and `other_allergy`.
  it('adds an entry of a new allergies section as an allergy, whatever its category is called', async () => {
    const note = openNote()
    const rows = [{ condition: 'Ibuprofen', category: 'drug' }, { condition: 'Nuts' }]
    const value = { display_name: 'Allergies', kind: 'PATIENT_MEDICAL_HISTORY', payload: { rows } }
    await note.edit({ op: 'add', path: '/sections/-', value })
    note.accept()
    expect(note.payload().rows).toMatchObject([{ category: 'drug_allergy' }, { category: 'other_allergy' }])
  })

  // The key "x1" says nothing to a reader, so its label must come from the headers, which are
  // therefore kept along with the renamed entry.
  it("keeps a history's headers, and drops the code of a renamed condition", async () => {
    const headers = [{ key: 'x1', label: 'Treated with', type: 'text' }]
    const rows = [{ condition: 'Asthma', category: 'condition', x1: 'Inhaler', snomed_code: 'S1' }]
    const note = openNote(section('History', 'PATIENT_MEDICAL_HISTORY', { headers, rows }))
    await note.edit(inPayload('replace', 'rows/0/condition', { value: 'COPD' }))
    note.accept()
    expect(note.editor.state.doc.textContent).toBe('COPDTreated withInhaler')
    expect(note.attrs('lineItemGroups')).toMatchObject([{ headers }])
    expect(note.attrs('lineItem')).toMatchObject([uncoded])
  })

  it('leaves blank admission advice blank when the notes change', async () => {
    const note = openNote(section('Admission', 'IP_ADMISSION', { notes: 'Old' }))
    await note.edit(inPayload('replace', 'notes', { value: 'New' }))
    note.accept()
    // Comparing the whole text also rules out a label or placeholder for the advice that was never
    // given.
    expect(note.editor.state.doc.textContent).toBe('New')
  })

  // "In 1 week" led to 15 March and no longer fits the 23rd, so it is removed, while "fasting"
  // says nothing about time and stays.
  it.each([
    inPayload('str_replace', 'date', { old: '15', new: '23' }),
    inPayload('replace', 'date', { value: '2027-03-23' }),
  ])('saves a new follow-up date without the old interval, but with its remark: $op', async (op) => {
    const note = openNote(
      section('Next', 'FOLLOW_UP', { date: '2027-03-15', interval: 'In 1 week, fasting' }),
    )
    await note.edit(op)
    note.accept()
    expect(note.payload()).toEqual({ date: '2027-03-23', interval: 'fasting', notes: '' })
    expect(note.editor.state.doc.textContent).toBe('Tue, 23 Mar 27fasting')
  })

  it.each([
    inPayload('str_replace', 'interval', { old: 'a week', new: '2 weeks' }),
    inPayload('replace', 'interval', { value: 'In 2 weeks' }),
  ])('moves the follow-up date with its interval: $op', async (op) => {
    // The new date is counted from today, so today is fixed at 8 March 2027 (months start at 0):
    // two weeks later is 22 March. Only `Date` is faked, so awaited work still runs on real
    // timers.
    vi.useFakeTimers({ toFake: ['Date'], now: new Date(2027, 2, 8) })
    // Registered right after the clock is faked, so the real one returns even when an assertion
    // fails.
    onTestFinished(() => void vi.useRealTimers())
    const note = openNote(section('Next', 'FOLLOW_UP', { date: '2027-03-15', interval: 'In a week' }))
    await note.edit(op)
    note.accept()
    expect(note.payload()).toEqual({ date: '2027-03-22', interval: 'In 2 weeks', notes: '' })
  })

  // The date moves only when the length of time changes. "After 1 Week" and "In 1 week, with
  // X-ray" name the same length in other words, so the date stays; the clock is not faked here, so
  // a date counted anew from today would differ.
  it.each([
    ['with reports', inPayload('str_replace', 'interval', { old: 'reports', new: 'X-ray' })],
    ['with reports', inPayload('replace', 'interval', { value: 'with X-ray' })],
    ['In 1 week, with reports', inPayload('str_replace', 'interval', { old: 'reports', new: 'X-ray' })],
    ['After 1 Week', inPayload('replace', 'interval', { value: 'In 1 week, with X-ray' })],
  ])('keeps the follow-up date when the remark beside it changes: "%s"', async (interval, op) => {
    const note = openNote(section('Next', 'FOLLOW_UP', { date: '2027-03-15', interval }))
    await note.edit(op)
    note.accept()
    expect(note.payload()).toMatchObject({ date: '2027-03-15' })
    expect(note.editor.state.doc.textContent).toContain('X-ray')
  })
})

describe('sections', () => {
  const abc = () => openNote(...['a', 'b', 'c'].map((key) => narrative(key, `text of ${key}`)))
  const titles = (note: ReturnType<typeof openNote>) =>
    note
      .sections()
      .map(({ display_name }) => display_name)
      .join('')
  // The key "a" is already taken in the note, and two added sections share it too, so new sections
  // have to be given distinct keys.
  const added = (display_name: string) => ({
    display_name,
    key: 'a',
    kind: 'LIST',
    payload: { items: ['x'] },
  })

  // Section indexes follow the operations before them, unlike row indexes: once "x" is added at 0,
  // the old first section is at 1, and it is the one renamed to "A", with the spaces trimmed.
  // Index 3 in a note of three sections means the end.
  it.each([
    ['cab', [{ op: 'move', path: '/sections/0', from: '/sections/2' }]],
    ['bca', [{ op: 'move', path: '/sections/3', from: '/sections/0' }]],
    ['abc', [{ op: 'move', path: '/sections/0', from: '/sections/0' }]],
    ['cabc', [{ op: 'copy', path: '/sections/0', from: '/sections/2' }]],
    ['abcxy', ['x', 'y'].map((title) => ({ op: 'add', path: '/sections/-', value: added(title) }))],
    [
      'xAbc',
      [
        { op: 'add', path: '/sections/0', value: added('x') },
        { op: 'replace', path: '/sections/1/display_name', value: ' A ' },
      ],
    ],
  ])('ends in the order %s, with distinct keys', async (order, ops) => {
    const note = abc()
    await note.edit(...ops)
    note.accept()
    expect(titles(note)).toBe(order)
    // Every letter of the order is one section's title, so its length is also the number of keys
    // that must differ.
    expect(new Set(note.attrs('sectionBlock').map(({ sectionKey }) => sectionKey)).size).toBe(order.length)
  })

  it('appends markdown as sections of the kinds that fit', async () => {
    const note = openNote()
    // Covers text before the first heading, a table, a list and a heading with nothing under it.
    // "Dose (mg)" and "Dose mg" give the same column key, so the second becomes `dose_mg_1`; "?"
    // gives none and is named `col_2` after its position.
    const text =
      'BP 120/80\n98 %\n## Plan\n| Dose (mg) | Dose mg | ? |\n|-|-|-|\n| 1 | 2 | 3 |\n## Advice\n- Rest\n## Empty'
    const result = await note.edit({ op: 'append', path: '/sections/-', text })
    expect(summariesOf(result)[0]).toBe('Add section "Additional notes"')
    // The preview puts the text on one line, but the section that is saved keeps its line break.
    expect(note.pending()[0]!.view.after).toBe('Additional notes: BP 120/80 98 %')
    note.accept()
    expect(note.sections()).toMatchObject([
      { kind: 'NARRATIVE', payload: { markdown: 'BP 120/80\n98 %' } },
      {
        display_name: 'Plan',
        kind: 'TABLE',
        payload: { rows: [{ dose_mg: '1', dose_mg_1: '2', col_2: '3' }] },
      },
      { display_name: 'Advice', kind: 'LIST', payload: { items: ['Rest'] } },
      { display_name: 'Empty', kind: 'NARRATIVE' },
    ])
  })
})
