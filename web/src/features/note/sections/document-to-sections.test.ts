/*
 * Checks that section payloads and editor blocks convert into each other without losing or
 * inventing clinical details. Payload tests go through roundTrip, which builds blocks with convert
 * and reads them back with blocksToPayload; tests of whole documents go through sectionsOf or
 * documentToSections. To imitate an edit, a test changes the attributes, text or children of a
 * built block before reading it. Such changes are made on the object itself, so the order of
 * building, changing and reading matters.
 */
import type { JSONContent } from '@tiptap/core'
import { describe, expect, it } from 'vitest'
import {
  blocksToMarkdown,
  blocksToPayload,
  documentToSections,
  normaliseTiptapJson,
  sectionToBlock,
  tableToPayload,
} from '.'
import { buildLineItemList } from './line-items'
import { newPrescribedMedicationsSection } from './new-sections'
import { textBlock } from './nodes'
import { convert, headers, section } from './note.testing'

const paragraph = (text = '') => textBlock('paragraph', text)
const heading = (text: string) => textBlock('heading', text, { level: 2 })
const node = (type: string, content: JSONContent[], attrs?: object): JSONContent => ({ type, content, attrs })
const sectionsOf = (...content: JSONContent[]) => documentToSections({ type: 'doc', content })
/**
 * Builds the blocks for a payload and reads them straight back. What differs from the input is
 * therefore what the conversion adds, renames or drops.
 */
const roundTrip = (kind: string, payload: object, fields?: object) =>
  blocksToPayload(kind, convert(kind, payload, fields).blocks)

describe('blocks other than a section’s main block', () => {
  // Shared by the tests of this group, which spread it into new objects or place it in a document
  // rather than change it.
  const medicines = sectionToBlock(section('MEDICATION_TABLE', { rows: [{ drug_name: 'Aspirin' }] }))
  const vitals = convert('VITAL_TABLE', { rows: [{ vital_name: 'Pulse', value: 72 }] }).block

  it('become narrative sections, numbered in document order', () => {
    // The blank paragraph and empty heading between the two medicine sections have neither title
    // nor markdown, so they must not yield a section or use up a number.
    const sections = sectionsOf(
      heading('Plan'),
      paragraph('Rest'),
      medicines,
      paragraph(' '),
      heading(''),
      medicines,
      paragraph('Bye'),
    )
    // A leading heading becomes the title of its narrative and is absent from the markdown. Text
    // without a heading gets "Additional notes". A medicine payload has rows instead of markdown,
    // hence undefined.
    expect(
      sections.map(({ order, display_name, payload }) => [order, display_name, payload.markdown]),
    ).toEqual([
      [0, 'Plan', 'Rest'],
      [1, 'Title', undefined],
      [2, 'Title', undefined],
      [3, 'Additional notes', 'Bye'],
    ])
  })

  it('leave the prescription intact when they come before it', () => {
    // The table is found by its node type and not by its position, so two paragraphs before it
    // don't hide it. The vitals table is of another type and counts as extra content.
    const [prescription, extra] = sectionsOf({
      ...medicines,
      content: [paragraph(), paragraph('With food'), ...medicines.content!, vitals],
    })
    expect(prescription!.payload.rows).toMatchObject([{ drug_name: 'Aspirin' }])
    // The leftovers on both sides of the medicine table are joined into one narrative after it, in
    // their document order. The s flag lets the pattern run across the table's lines.
    expect(extra!.payload.markdown).toMatch(/^With food\n\n\| Vital .*\| Pulse \| 72 \|/s)
  })

  it('belong to a list that was split by removing an item', () => {
    const [first, last] = ['Rest', 'Drink plenty'].map((text) =>
      node('bulletList', [node('listItem', [paragraph(text)])]),
    )
    // The empty paragraph between the lists is what removing an item leaves behind. It must be
    // dropped before lists of the same type are joined, or they would not be neighbours.
    const sections = sectionsOf(node('sectionBlock', [first!, paragraph(), last!], { kind: 'LIST' }))
    expect(sections).toMatchObject([{ payload: { items: ['Rest', 'Drink plenty'] } }])
  })

  it('keep the text of a list that was turned into a paragraph', () => {
    const sections = sectionsOf(node('sectionBlock', [paragraph('Rest')], { kind: 'LIST' }))
    // With no list left, the section stays with empty items and the paragraph moves to a narrative
    // of its own, so the text is not lost.
    expect(sections).toMatchObject([
      { payload: { items: [] }, status: { state: 'ready' } },
      { payload: { markdown: 'Rest' } },
    ])
    // The block has no sectionKey, so a random UUID of 36 characters takes its place.
    expect(sections[0]!.key).toMatch(/^[\da-f-]{36}$/)
  })
})

describe('tables', () => {
  it('write numbers, and only the custom columns that still exist', () => {
    expect(roundTrip('VITAL_TABLE', { rows: [{ vital_name: 'Temperature', value: 98.6 }] }).rows).toEqual([
      { vital_name: 'Temperature', value: 98.6 },
    ])
    const { block } = convert('LAB_RESULTS', {
      headers: headers('test_name', 'method', 'lab', 'loinc_code'),
      rows: [{ test_name: 'CRP', value: 0, method: 'ELISA', lab: 'City', loinc_code: '1988-5' }],
    })
    // Replaces the table's attributes so that "lab" is the only custom column left, as if "method"
    // had been deleted. The row itself still carries the method.
    const payload = blocksToPayload('LAB_RESULTS', [
      { ...block, attrs: { columns: [{ key: 'lab', label: 'Lab' }] } },
    ])
    // The zero must survive as a number and not pass for an empty value. The code is written
    // although it is not among the remaining custom columns.
    expect(payload.rows).toEqual([{ test_name: 'CRP', value: 0, lab: 'City', loinc_code: '1988-5' }])
  })

  it('write a medicine’s transcribed name, but not its candidates or suggested values', () => {
    const row = {
      drug_name: 'Dolo',
      raw_name: 'dollo',
      suggestions: [{ medication_id: 'm' }],
      ai_suggestion: { route: 'Oral' },
    }
    // The route appears as a header because of the suggestion, but its value "Oral" must not reach
    // the row. The generated name is kept as original_drug_name beside the current one.
    expect(roundTrip('MEDICATION_TABLE', { headers: headers('dosage', 'drug_name'), rows: [row] })).toEqual({
      headers: ['dosage', 'drug_name', 'raw_name', 'route'].map((key): unknown =>
        expect.objectContaining({ key }),
      ),
      rows: [{ drug_name: 'Dolo', raw_name: 'dollo', original_drug_name: 'Dolo' }],
      ai_suggestions: [],
    })
  })

  it('skip a medicine whose cells were emptied, although its names as heard and generated are left', () => {
    const { block } = convert('MEDICATION_TABLE', { rows: [{ drug_name: 'Dolo', raw_name: 'dollo' }] })
    // Empties only the visible name. The raw and original names stay in the row's attributes and
    // must not be enough to make it count as filled.
    block.content![0]!.attrs!.drug_name = ''
    expect(blocksToPayload('MEDICATION_TABLE', [block]).rows).toEqual([])
  })

  it('skip a blank referral, and add the headers of what the rows carry', () => {
    // The empty first row is skipped. The input has no headers, so those in the result come from
    // the referral's own columns and from the extra fields of the second row.
    const payload = roundTrip('REFERRAL', {
      rows: [{}, { referred_to: 'Dr Rao', raw_name: 'rao', suggestions: [{ name: 'Rao' }] }],
    })
    expect(payload.rows).toHaveLength(1)
    expect((payload.headers as { key: string }[]).map(({ key }) => key).join()).toBe(
      'referred_to,raw_name,notes,specialty,phone,hospital,suggestions',
    )
  })

  // A line break in the text starts a new paragraph in the cell, so "e\nf" makes a cell of two
  // paragraphs.
  const cell = (text: string, attrs?: object) => node('tableCell', text.split('\n').map(paragraph), attrs)
  // The first cell covers columns 0 and 1, and "c" covers column 2 in both rows. The second row
  // thus has just two cells of its own.
  const merged = node('table', [
    node('tableRow', [cell('a|b', { colspan: 2 }), cell('c', { rowspan: 2 })]),
    node('tableRow', [cell('d'), cell('e\nf')]),
  ])

  it('keep every cell of an ordinary table without headers in its column', () => {
    // Column numbers follow the grid and not the cell count: "c" is col_2 although it is the
    // second cell. Slots covered by a span get no key.
    expect(tableToPayload(merged).rows).toEqual([
      { col_0: 'a|b', col_2: 'c' },
      { col_0: 'd', col_1: 'e\n\nf' },
    ])
    // In a pipe table a cell must stay on one line, so the two paragraphs are joined by a space
    // and the pipe in the text is escaped.
    expect(blocksToMarkdown([merged])).toBe('| a\\|b |  | c |\n| --- | --- | --- |\n| d | e f |  |')
  })
})

describe('line items', () => {
  it('lose no detail, and let none overwrite the name or a code', () => {
    // These labels collide on purpose. "Diagnosis" and "ICD10 code" would turn into keys already
    // used by the name and the code, while "SEVERITY " and "severity" turn into the same key.
    const details = Object.entries({
      दर्द: 'तेज़',
      Diagnosis: 'provisional',
      'ICD10 code': 'typed',
      'SEVERITY ': 'Mild',
      severity: 'at night',
      '': 'unlabelled',
    })
    const list = buildLineItemList('diagnosis', [
      { name: 'Migraine', codeId: 'x', code: { icd10_code: 'G43', nalvo_code: 'n' }, details },
      { name: '', details: [] },
    ])
    // Clashes with the name or a code get the suffix "_detail", equal labels are joined with a
    // comma, and an empty label becomes the note. The second entry has neither name nor details
    // and gives no row.
    expect(blocksToPayload('DIAGNOSIS', [list]).rows).toEqual([
      {
        diagnosis: 'Migraine',
        diagnosis_id: 'x',
        icd10_code: 'G43',
        icd10_name: '',
        nalvo_code: 'n',
        दर्द: 'तेज़',
        diagnosis_detail: 'provisional',
        icd10_code_detail: 'typed',
        severity: 'Mild, at night',
        note: 'unlabelled',
      },
    ])
  })

  it('carry an allergy’s code without showing it', () => {
    const payload = roundTrip('PATIENT_MEDICAL_HISTORY', {
      rows: [{ condition: 'Dust', category: 'other_allergy', allergy_id: 'a1' }],
    })
    // Fields that the input lacks come back as empty strings, while the allergy's code stays in
    // the row without a header that would show it.
    expect(payload.rows).toEqual([
      { condition: 'Dust', category: 'other_allergy', allergy_id: 'a1', status: '', since: '', note: '' },
    ])
    expect(JSON.stringify(payload.headers)).not.toContain('allergy_id')
  })
})

describe('follow-up and admission', () => {
  // Without a second value the payload must come back unchanged, including unknown fields, the
  // number 7 and a time in words. "Day 5" is no date, so it moves to the interval.
  it.each([
    [{ date: '2025-03-04T15:30:00', interval: '2 weeks', notes: '', snomed_code: 7 }, undefined],
    [{ date: '2025-03-04', interval: '', notes: 'Fasting', time: 'after lunch', clinic: 'OPD 2' }, undefined],
    [{ date: 'Day 5' }, { date: '', interval: 'Day 5', notes: '' }],
  ])('round-trip %j', (payload, changed) =>
    expect(roundTrip('FOLLOW_UP', payload)).toEqual(changed ?? payload),
  )

  // Struck text doesn't count towards the decision: "~~No~~ Yes" recommends admission and "~~Yes~~
  // No" doesn't. Words without a yes count as no, and the advice keeps its marks.
  it.each([
    ['Yes, today', true],
    ['~~No~~ Yes', true],
    ['~~Yes~~ No, rest at home', false],
    ['Conservative management', false],
    ['Nahi', false],
  ])('post the advice "%s" in words, and whether it recommends admission', (advised, recommended) =>
    expect(roundTrip('IP_ADMISSION', { recommended: advised })).toMatchObject({ recommended, advised }),
  )

  it('drop the codes of a procedure that was renamed', () => {
    const procedures = ['X-ray', 'ECG'].map((procedure) => ({
      procedure,
      procedure_id: 'p',
      snomed_code: 's',
      ward: 'A',
    }))
    const { block } = convert('IP_ADMISSION', { recommended: true, procedures })
    // Changes the text of the first procedure and leaves its attributes alone, so the codes of
    // "X-ray" are still there when the block is read.
    block.content![1]!.content![0]!.content![0]!.text = 'CT'
    // The id and code described the old name and must go, but the ward is still true of the
    // renamed line. The untouched "ECG" keeps its codes.
    expect(blocksToPayload('IP_ADMISSION', [block])).toEqual({
      recommended: true,
      procedures: [{ procedure: 'CT', ward: 'A' }, procedures[1]],
      notes: '',
    })
  })
})

it('keeps all paragraphs and marks of list items and key-value cells', () => {
  const items = ['**Rest** at [home](https://example.org)\n\nfor _two_ days']
  expect(roundTrip('LIST', { items })).toEqual({ items })
  // Paragraphs of a value are joined by one line break instead of a blank line, and an item with
  // neither key nor value is dropped.
  expect(roundTrip('KEY_VALUE', { items: [{ key: 'Diet', value: 'Soft\n\nNo salt' }, {}] })).toEqual({
    items: [{ key: 'Diet', value: 'Soft\nNo salt' }],
  })
  // The paragraph splits the numbering into two lists, so the second must remember that it starts
  // at 2.
  expect(roundTrip('NARRATIVE', { markdown: '1. Rest\n\nthen\n\n2. Walk' })).toEqual({
    markdown: '1. Rest\n\nthen\n\n2. Walk',
  })
  // The first mark is innermost, so bold lies inside italic. The space after "No" moves outside
  // both, where it still separates the words.
  const marks = [{ type: 'bold' }, { type: 'italic' }]
  expect(
    blocksToMarkdown([
      node('paragraph', [
        { type: 'text', text: 'No ', marks },
        { type: 'text', text: 'salt' },
      ]),
    ]),
  ).toBe('_**No**_ salt')
})

it('keeps what is listed below an item there, such as the foods below "Avoid"', () => {
  // The indent follows the marker's width: 3 spaces below "9. ", 4 below "10. ". "Beer" is
  // indented by 5, 3 for the number and 2 for the dash above it.
  const markdown = '9. Avoid\n\n   - Alcohol\n\n     - Beer\n\n10. Drink\n\n    - Water'
  expect(roundTrip('NARRATIVE', { markdown })).toEqual({ markdown })
})

it('tells ticked boxes from empty ones', () => {
  const task = (text: string, checked: boolean) => node('taskItem', [paragraph(text)], { checked })
  const list = node('taskList', [task('Fast', true), task('Walk', false)])
  expect(blocksToMarkdown([list])).toBe('- [x] Fast\n\n- [ ] Walk')
})

describe('notes from earlier versions', () => {
  it('are unchanged when they have no legacy nodes', () => {
    const document = node('doc', [sectionToBlock(section('NARRATIVE', { markdown: 'Rest' }))])
    // Compares identity, not content: a document that needs no upgrade must come back as the same
    // object.
    expect(normaliseTiptapJson(document)).toBe(document)
  })

  it('open as line items', () => {
    // The note occurs twice. The one in customFields is the one that has to win over "old".
    const row = {
      type: 'patientMedicalHistoryRow',
      attrs: {
        condition: 'Penicillin',
        category: 'drug allergy',
        note: 'old',
        customFields: { note: 'Rash' },
      },
    }
    const detail = node('diagnosisAttribute', [
      textBlock('diagnosisAttrKey', 'Site'),
      textBlock('diagnosisAttrValue', 'Left'),
    ])
    const diagnosis = node('diagnosisItem', [textBlock('diagnosisName', 'Otitis'), detail], {
      diagnosisId: 9,
      icd10Code: 'H66',
    })
    const upgraded = normaliseTiptapJson(
      node('doc', [
        node('sectionBlock', [node('patientMedicalHistoryTable', [row])], {
          kind: 'PATIENT_MEDICAL_HISTORY',
        }),
        node('sectionBlock', [node('diagnosisList', [diagnosis])], { kind: 'DIAGNOSIS' }),
      ]),
    )
    // Reading the upgraded document as sections shows that the new nodes are understood by the
    // current readers. The category gains its underscore, the numeric id becomes text and the
    // label "Site" becomes the key "site".
    expect(documentToSections(upgraded).map(({ payload }) => payload.rows)).toMatchObject([
      [{ condition: 'Penicillin', category: 'drug_allergy', note: 'Rash' }],
      [{ diagnosis: 'Otitis', diagnosis_id: '9', icd10_code: 'H66', site: 'Left' }],
    ])
  })

  it('learn which name a code is for', () => {
    // The item has a code but no record of the name it belongs to, so the upgrade must take the
    // name from the item's text.
    const item = node('lineItem', [textBlock('lineItemName', 'Otitis')], { code: { icd10_code: 'H66' } })
    const { content } = normaliseTiptapJson(node('doc', [node('lineItemList', [item])]))
    expect(content![0]!.content![0]!.attrs).toMatchObject({ codedName: 'Otitis' })
  })
})

it('leaves out suggested medicines until one is in the table', () => {
  const block = newPrescribedMedicationsSection('key', 0, [{ drug_name: 'Cetirizine' }])
  // A function, because the block is changed between the checks and has to be converted anew.
  const titles = () =>
    documentToSections({ type: 'doc', content: [block] }).map(({ display_name }) => display_name)
  expect(titles()).toEqual([])
  // Text typed below the table is kept as a narrative even while the section itself is left out.
  block.content!.push(paragraph('With food'))
  expect(titles()).toEqual(['Additional notes'])
  // Fills the table's first row as accepting the suggestion would, which brings the section back
  // ahead of the narrative.
  block.content![0]!.content![0]!.attrs = { drug_name: 'Cetirizine' }
  expect(titles()).toEqual(['Prescribed Medications', 'Additional notes'])
})
