/*
 * Checks what comes out of merging copied sections or text into the blocks of a note: the outcome,
 * the merged blocks, the markdown of what was added and the names of what was left out. Small
 * helpers build sections from plain records, `copy` merges them into the existing blocks, and
 * `rowsOf` turns the result back into records, so that most cases compare cells and not editor
 * nodes. Several cases swap the two sides or copy twice, because the rules differ by direction and
 * a repeated copy must add nothing.
 */
import type { JSONContent } from '@tiptap/core'
import { describe, expect, it } from 'vitest'
import { samplePrescription } from '@services/sample/records/prescription.ts'
import { noteSchema, readableDocument } from '@/features/editor'
import { sectionOf } from '@/features/editor/blocks/blocks.testing'
import { blocksToMarkdown, blocksToPayload, sectionToBlock, type SectionKind } from '@/features/note/sections'
import { fhirBundleToSections, type PrescriptionSection } from '@/features/records/view'
import { forAnotherSession } from '../../for-another-session'
import { toCopiedSection } from '../copy/prepare-copy'
import { mergeCopiedSections, textCopy } from './merge-copy'

const paragraph = (text: string) => ({ type: 'paragraph', content: [{ type: 'text', text }] })
/**
 * Makes a new section object, so the one passed in keeps its own name and can be used again.
 */
const named = (section: JSONContent, displayName: string) => ({
  ...section,
  attrs: { ...section.attrs, displayName },
})
/**
 * The headers are the union of the keys of all rows, so a row may lack a cell that another one
 * has. Each key is its own label.
 */
const table = (kind: SectionKind, ...rows: Record<string, string>[]) =>
  sectionOf(kind, {
    headers: Object.keys(Object.assign({}, ...rows) as object).map((key) => ({ key, label: key })),
    rows,
  })
/**
 * One row per dose of the same medicine, which is how a taper looks in a table.
 */
const doses = (...dosages: string[]) =>
  table('MEDICATION_TABLE', ...dosages.map((dosage) => ({ drug_name: 'Prednisolone', dosage })))

const copy = (existing: JSONContent[], ...sectionBlocks: JSONContent[]) =>
  mergeCopiedSections(existing, { kind: 'sections', sectionBlocks })
/**
 * Reads the first section only. To look at a later one, pass it in an array of its own.
 */
const rowsOf = ([section]: JSONContent[]) =>
  blocksToPayload(section!.attrs!.kind as string, section!.content).rows as Record<string, string>[]

describe('sections', () => {
  it('builds a valid note from a whole prescription, and a second copy adds nothing', () => {
    const { sections } = fhirBundleToSections(samplePrescription(new Date()))
    const blocks = sections.map(toCopiedSection).map(sectionToBlock)
    const first = copy([paragraph('Mine')], ...blocks)
    // Going through the schema fills in the attributes' default values, as in a note that was
    // saved and loaded. The second copy has to recognise its rows in that form, too.
    const stored = noteSchema()
      .nodeFromJSON({ type: 'doc', content: first.mergedContent })
      .toJSON() as JSONContent
    expect(readableDocument(stored, noteSchema())).toBeDefined()
    // Characters such as `*` and `<` could be taken for markup and get lost on the way. The
    // backslashes that escape them in markdown are removed before comparing.
    for (const text of [
      '1 time a week',
      '2*5 mg for 3 days',
      'Then 5 mg for 3 days',
      '<0.01',
      'SBP <target and HR >60',
    ])
      expect(blocksToMarkdown(first.mergedContent).replaceAll('\\', '')).toContain(text)
    expect(copy(stored.content!, ...blocks)).toEqual({
      outcome: 'present',
      mergedContent: stored.content,
      block: '',
      differing: [],
    })
  })

  // The doses of one medicine are taken or left as a whole. A blank dose in the note gives way to
  // all the copied steps, but a note that has "20mg" doesn't get the "10 mg" step added. "20mg"
  // and "20 mg" are equal since `detailsOf` drops the space between a digit and a letter, and "5
  // MG" is dropped as a repetition of "5 mg".
  it.each([
    [[], ['20 mg', '10 mg', '5 mg', '5 MG'], ['20 mg', '10 mg', '5 mg']],
    [[''], ['20 mg', '10 mg'], ['20 mg', '10 mg']],
    [['20mg'], ['20 mg', '10 mg'], ['20mg']],
    [['40 mg'], ['20 mg'], ['40 mg']],
  ])('with the doses %j in the note, copying %j gives %j', (own, incoming, merged) => {
    // With no doses of its own, the note still has a medicine table with one blank row. Its name
    // differs from the copied section's, and yet the rows must end up in it: one section is
    // expected, not two.
    const note = own.length > 0 ? doses(...own) : table('MEDICATION_TABLE', { drug_name: '' })
    const { mergedContent } = copy([named(note, 'Rx (OPD 12)')], doses(...incoming))
    expect(mergedContent).toHaveLength(1)
    expect(rowsOf(mergedContent).map(({ dosage }) => dosage)).toEqual(merged)
  })

  it('copies two lists of medicines as they are, and all of both into the one of the note', () => {
    const medicines = (strength: string) =>
      named(table('MEDICATION_TABLE', { drug_name: `Metformin ${strength}` }), strength)
    // `entryOf` strips the strength, so both rows have the same subject. The second must still not
    // count as already mentioned because of the first, which arrives in the same copy.
    const [current, prescribed] = [medicines('500 mg'), medicines('1000 mg')]
    expect(copy([], current, prescribed).mergedContent).toHaveLength(2)
    const { mergedContent } = copy([table('MEDICATION_TABLE', { drug_name: '' })], current, prescribed)
    expect(rowsOf(mergedContent)).toMatchObject([
      { drug_name: 'Metformin 500 mg' },
      { drug_name: 'Metformin 1000 mg' },
    ])
  })

  it('drops what was heard in another session, and recognises the taper without it', () => {
    // The steps are 20 mg and 10 mg (20 - 10 * step). Only `raw_name` differs between the note's
    // taper and the copied one, so they match once `forAnotherSession` has removed it.
    const taper = (...heard: string[]) =>
      table(
        'MEDICATION_TABLE',
        ...heard.map((raw_name, step) => ({
          drug_name: 'Prednisolone',
          raw_name,
          dosage: `${20 - 10 * step} mg`,
        })),
      )
    const note = [taper('pred twenty', 'pred ten')]
    const copied = forAnotherSession(taper('prednisolone 20', 'then 10'))
    expect(copy(note, copied)).toMatchObject({ outcome: 'present', mergedContent: note })
    expect(JSON.stringify(copy([], copied).mergedContent)).not.toContain('then 10')
  })

  it('replaces an entry that is nothing but a name by the copied one, with its columns', () => {
    // The note's "amlodipine" differs in case and lacks the strength, but has the same subject as
    // "Amlodipine 5 mg". The copied row takes its place above "Aspirin" and isn't appended.
    const own = table('MEDICATION_TABLE', { drug_name: 'amlodipine' }, { drug_name: 'Aspirin' })
    const dose = { drug_name: 'Amlodipine 5 mg', dosage: '1 tablet', notes: 'Do not stop suddenly' }
    const incoming = table('MEDICATION_TABLE', { ...dose, route: 'Oral', since: '2020' })
    const { outcome, mergedContent, block } = copy([own], incoming)
    expect(outcome).toBe('copied')
    expect(rowsOf(mergedContent)).toMatchObject([{ ...dose, since: '2020' }, { drug_name: 'Aspirin' }])
    // The route isn't among the cells compared above. It has to show up both in the merged note
    // and in the markdown of the addition, as the two are saved side by side.
    for (const markdown of [blocksToMarkdown(mergedContent), block]) expect(markdown).toContain('Oral')
  })

  it('puts values under their headings, which the doctor may have renamed', () => {
    // The keys only count the columns, so `eye_0` is "Right" in the note and "Left" in the copy.
    // Matching by key would swap the eyes.
    const eyes = (labels: string[], ...values: string[]) =>
      sectionOf('TABLE', {
        headers: labels.map((label, index) => ({ key: `eye_${index}`, label })),
        rows: [Object.fromEntries(values.map((value, index) => [`eye_${index}`, value]))],
      })
    const { mergedContent, block } = copy(
      [eyes(['Right', 'Left'], '6/6', '6/9')],
      eyes(['Left', 'Both', 'Right'], '6/24', '6/18', '6/12'),
    )
    // Only table lines with a digit are kept, which leaves out the headings. The copied 6/24,
    // 6/18, 6/12 (Left, Both, Right) becomes 6/12, 6/24, 6/18 under the note's Right and Left and
    // the added Both, while `block` keeps the copied order.
    const lines = (markdown: string) => markdown.match(/^\|.*\d.*\|$/gm)
    expect(lines(blocksToMarkdown(mergedContent))).toEqual(['| 6/6 | 6/9 |  |', '| 6/12 | 6/24 | 6/18 |'])
    expect(lines(block)).toEqual(['| 6/24 | 6/18 | 6/12 |'])

    // One section with two tables whose headings are in opposite order. The copied row must be
    // found in the first, although another table follows it.
    const [before, after] = [eyes(['Right', 'Left'], '6/6', '6/9'), eyes(['Left', 'Right'], '6/5', '6/5')]
    const both = { ...before, content: [...before.content!, ...after.content!] }
    expect(copy([both], before).outcome).toBe('present')
  })

  // `detailsOf` ignores a unit as long as there is no value, so "Pulse" with just "bpm" counts as
  // a bare name. The copied line replaces it together with its own unit, "/min".
  it.each([
    [{ vital_name: 'Pulse', unit: 'bpm' }, { vital_name: 'Pulse', value: '78', unit: '/min' }, 'VITAL_TABLE'],
    [
      { test_name: 'HbA1c', unit: '%' },
      { test_name: 'HbA1c', value: '6.1', date: '15 Dec 2025' },
      'LAB_RESULTS',
    ],
    [{ test_name: 'Ampicillin' }, { test_name: 'Ampicillin', out_of_range: 'Resistant' }, 'LAB_RESULTS'],
  ] as const)('replaces the blank line %j of a form by the copied one', (own, incoming, kind) => {
    expect(rowsOf(copy([table(kind, own)], table(kind, incoming)).mergedContent)).toMatchObject([incoming])
  })

  // The date goes into the item that is already there; a second "LMP" would be wrong.
  it('fills in the blank values of a form', () => {
    const dates = (value: string) => sectionOf('KEY_VALUE', { items: [{ key: 'LMP', value }] })
    const { mergedContent } = copy([dates('')], dates('01 Jun 2026'))
    expect(blocksToPayload('KEY_VALUE', mergedContent[0]!.content).items).toEqual([
      { key: 'LMP', value: '01 Jun 2026' },
    ])
  })

  // Both values stay as rows of their own, and "High" stays with 6.1. The note's row may have no
  // `out_of_range` cell at all, hence the fallback to an empty text.
  it('never puts the flag of one lab value on another value', () => {
    const own = table('LAB_RESULTS', { test_name: 'Potassium', value: '4.2' })
    const incoming = table('LAB_RESULTS', { test_name: 'Potassium', value: '6.1', out_of_range: 'High' })
    const rows = rowsOf(copy([own], incoming).mergedContent)
    expect(rows.map((row) => [row.value, row.out_of_range ?? ''])).toEqual([
      ['4.2', ''],
      ['6.1', 'High'],
    ])
  })

  // In each pair the first row is the note's and the second the copied one, and both are about the
  // same thing. "Amlodipine 5 mg (stopped)" loses the ending and the strength, which leaves the
  // subject "amlodipine" and marks it as denied; "Stop" in the notes and the status "No" do the
  // same. A bare finding, diagnosis, procedure or investigation isn't filled in from the copy
  // either, unlike the bare medicine above.
  it.each([
    [
      'MEDICATION_TABLE',
      { drug_name: 'Metformin 1000 mg' },
      { drug_name: 'Metformin 500 mg', dosage: '1 tablet' },
    ],
    ['MEDICATION_TABLE', { drug_name: 'Amlodipine', notes: 'Stop' }, { drug_name: 'Amlodipine' }],
    ['MEDICATION_TABLE', { drug_name: 'Amlodipine' }, { drug_name: 'Amlodipine', notes: 'Stop' }],
    ['MEDICATION_TABLE', { drug_name: 'Amlodipine' }, { drug_name: 'Amlodipine 5 mg (stopped)' }],
    ['LAB_INVESTIGATIONS', { investigation: 'HbA1c' }, { investigation: 'HbA1c', test_on: 'In 3 months' }],
    ['PROCEDURES', { procedure_name: 'Root canal' }, { procedure_name: 'Root canal', note: 'First sitting' }],
    ['EXAMINATION_FINDINGS', { finding: 'Oedema' }, { finding: 'Oedema', detail: 'Left leg' }],
    ['DIAGNOSIS', { diagnosis: 'Knee pain' }, { diagnosis: 'Knee pain', site: 'Left' }],
    [
      'PATIENT_MEDICAL_HISTORY',
      { condition: 'Asthma', category: 'condition' },
      { condition: 'Asthma', category: 'condition', status: 'No' },
    ],
  ] as const)('keeps what a row of %s says, and names the copied one', (kind, own, incoming) => {
    const note = [table(kind, own)]
    // The first value of the copied row has to be its name, so the order of the keys in the cases
    // above matters.
    expect(copy(note, table(kind, incoming))).toMatchObject({
      outcome: 'different',
      mergedContent: note,
      differing: [expect.stringContaining(Object.values(incoming)[0]!)],
    })
  })

  // The morning dose is in the note already and isn't reported. The other one is named with its
  // cells in the order of the columns, so that the doctor can tell which dose of the same insulin
  // is missing.
  it('says what it leaves out, with the dose', () => {
    const insulin = (dosage: string, frequency: string) => ({ drug_name: 'Insulin 30/70', dosage, frequency })
    const morning = insulin('14 units', 'Morning')
    const copied = table('MEDICATION_TABLE', morning, insulin('10 units', 'At night'))
    expect(copy([table('MEDICATION_TABLE', morning)], copied).differing).toEqual([
      'Insulin 30/70 (10 units, At night)',
    ])
  })

  it('never describes or denies a complaint by an earlier one', () => {
    // `items` is empty on purpose: where there are entries, `toCopiedSection` makes the text of
    // the list from them.
    const symptom = (name: string, ...attributes: { label: string; value: string }[]) => {
      const payload = { items: [], entries: [{ name, attributes }] }
      const section = { key: 's', display_name: 'Symptoms', kind: 'LIST', payload, order: 1 } as const
      return sectionToBlock(toCopiedSection(section, 0))
    }
    const note = [symptom('Headache')]
    // The first differs from the note's bare "Headache" by its severity, the second is a denial
    // because of its ending. In both cases the note's line must stay as it is.
    for (const earlier of [
      symptom('Headache', { label: 'Severity', value: 'Severe' }),
      symptom('Headache (absent)'),
    ])
      expect(copy(note, earlier)).toMatchObject({ outcome: 'different', mergedContent: note })
  })

  it('recognises a medicine that only one of the two has from the catalogue, with its form in the name', () => {
    // An empty `medication_id` stands for a typed name. Whichever side has the id, "10mg" and "10
    // mg Tablet" are one medicine and the note's own row stays. A syrup isn't the tablet, so it
    // gets a second row.
    const drug = (drug_name: string, medication_id = '') =>
      table('MEDICATION_TABLE', { drug_name, medication_id, frequency: '1-0-0' })
    const [typed, chosen] = [drug('Cetirizine 10mg'), drug('Cetirizine 10 mg Tablet', 'm1')]
    expect(copy([typed], chosen)).toMatchObject({ outcome: 'present', mergedContent: [typed] })
    expect(copy([chosen], typed)).toMatchObject({ outcome: 'present', mergedContent: [chosen] })
    expect(rowsOf(copy([chosen], drug('Cetirizine 10 mg Syrup')).mergedContent)).toHaveLength(2)
  })

  // Only the cells of table rows are put on one line. Narratives and list items keep their line
  // break, which is why the pattern must be found twice, once per section.
  it('keeps the lines of free text', () => {
    const text = '**Right** 6/9\nLeft 6/12'
    const sections: PrescriptionSection[] = [
      { key: 's', display_name: 'Vision', kind: 'NARRATIVE', payload: { markdown: text }, order: 1 },
      { key: 'a', display_name: 'Advice', kind: 'LIST', payload: { items: [text] }, order: 2 },
    ]
    const blocks = sections.map(toCopiedSection).map(sectionToBlock)
    expect(blocksToMarkdown(copy([], ...blocks).mergedContent).match(/6\/9\nLeft/g)).toHaveLength(2)
  })

  // Two instructions of one request end up in one notes cell, which holds a single line. The
  // semicolon shows where the first step ends and the second begins.
  it('keeps the steps of a taper apart in a field', () => {
    const dosageInstruction = [3, 2].map((dose) => ({ text: `${dose} tablets for 5 days` }))
    const resource = {
      resourceType: 'MedicationRequest',
      medicationCodeableConcept: { text: 'Deflazacort' },
      dosageInstruction,
    }
    const { sections } = fhirBundleToSections({ entry: [{ resource }] })
    const blocks = sections.map(toCopiedSection).map(sectionToBlock)
    expect(rowsOf(copy([], ...blocks).mergedContent)).toMatchObject([
      { notes: '3 tablets for 5 days; 2 tablets for 5 days' },
    ])
  })

  it('merges a list into the one of the same name, and adds its trailing text once', () => {
    // The name is compared without regard to case and outer spaces, so " ADVICE " goes into
    // "Advice". "Fluids" under "Plan" doesn't count as present there, while "rest" and "Rest" are
    // the same item.
    const list = (name: string, ...items: string[]) => named(sectionOf('LIST', { items }), name)
    const incoming = list(' ADVICE ', 'Rest', 'Fluids')
    incoming.content!.push(paragraph('Call if worse'))
    const first = copy([list('Plan', 'Fluids'), list('Advice', 'rest')], incoming)
    expect(blocksToMarkdown(first.mergedContent.slice(1))).toBe(
      '### Advice\n\n- rest\n\n- Fluids\n\nCall if worse',
    )
    // `block` holds just the addition: the new item and the trailing paragraph, without the item
    // that the note had. The second copy must then recognise that paragraph as well.
    expect(first.block).toMatch(/- Fluids.*Call if worse/s)
    expect(first.block).not.toContain('Rest')
    expect(copy(first.mergedContent, incoming).outcome).toBe('present')
  })

  it('merges the medical history by category', () => {
    // The note's asthma since 2010 stays, and the copied one since 2015 is left out. The peanut
    // allergy is added, but its `allergy_id` must not appear in the markdown.
    const history = (...rows: Record<string, string>[]) => table('PATIENT_MEDICAL_HISTORY', ...rows)
    const asthma = { condition: 'Asthma', category: 'condition', since: '2010' }
    const incoming = history(
      { ...asthma, since: '2015' },
      { condition: 'Peanut', category: 'other_allergy', allergy_id: 'a1' },
    )
    const { mergedContent, block } = copy([history(asthma)], incoming)
    expect(rowsOf(mergedContent)).toMatchObject([asthma, { condition: 'Peanut' }])
    expect(block).toContain('Peanut')
    expect(block).not.toMatch(/Asthma|a1/)
  })

  it("keeps two days' readings apart", () => {
    // A day missing on one side is a difference, too, so the undated result doesn't hide the dated
    // one. "Negative" is no denial here, as `entryOf` looks for one in the name, the status and
    // the notes, not in the value.
    const result = { test_name: 'Urine protein', value: 'Negative' }
    const earlier = { ...result, date: '15 Dec 2025' }
    const { mergedContent } = copy([table('LAB_RESULTS', result)], table('LAB_RESULTS', earlier))
    expect(rowsOf(mergedContent)).toMatchObject([result, earlier])
  })

  it('never leaves out an allergy that the note denies, or has with another reaction', () => {
    const allergy = (condition: string, status: string, reaction = '') =>
      table('PATIENT_MEDICAL_HISTORY', { condition, category: 'drug_allergy', status, reaction })
    const rows = (own: JSONContent, incoming: JSONContent) =>
      rowsOf(copy([own], incoming).mergedContent).map(({ status, reaction = '' }) => [status, reaction])
    // A denial in the note doesn't hold back a copied allergy, even one without a status, and
    // another reaction gets a row of its own. The other way round, a copied denial is left out
    // where the note has the allergy.
    const [denied, rash] = [allergy('Penicillin', 'No'), allergy('Penicillin', 'Yes', 'Rash')]
    const shock = allergy('Penicillin', 'Yes', 'Anaphylaxis')
    const found = ['Yes', 'Anaphylaxis']
    expect(rows(denied, shock)).toEqual([['No', ''], found])
    expect(rows(denied, allergy('Penicillin', ''))).toHaveLength(2)
    expect(rows(rash, shock)).toEqual([['Yes', 'Rash'], found])
    expect(rows(shock, denied)).toEqual([found])
  })

  it('leaves out that no allergies are known if the note has one', () => {
    // The statement has another name and category than the penicillin allergy and must still be
    // recognised as contradicting it. In the opposite direction the allergy is added although the
    // note says that none are known.
    const allergy = (condition: string, category = 'drug_allergy') =>
      table('PATIENT_MEDICAL_HISTORY', { condition, category })
    const [own, none] = [allergy('Penicillin'), allergy('No known drug allergies', 'other_allergy')]
    expect(copy([own], none)).toMatchObject({ outcome: 'different', mergedContent: [own] })
    expect(copy([], none).outcome).toBe('copied')
    expect(copy([none], own).outcome).toBe('copied')
  })

  it("keeps one relative's illness apart from another's", () => {
    // Name and category are the same for both, so only the relation keeps the rows apart.
    const [father, mother] = ['Father', 'Mother'].map((relation) => ({
      condition: 'Diabetes',
      category: 'family_history',
      relation,
    }))
    const [own, incoming] = [father!, mother!].map((row) => table('PATIENT_MEDICAL_HISTORY', row))
    expect(rowsOf(copy([own!], incoming!).mergedContent)).toMatchObject([father, mother])
  })

  it('puts rows under the section of the same name', () => {
    const medicines = (name: string, drug_name: string) =>
      named(table('MEDICATION_TABLE', { drug_name }), name)
    // Both sections are medicine tables. The name decides, so metformin skips the first one, which
    // must come out unchanged.
    const note = [medicines('Current Medications', 'Aspirin'), medicines('Prescription', 'Cetirizine')]
    const [current, prescription] = copy(note, medicines('Prescription', 'Metformin')).mergedContent
    expect(current).toEqual(note[0])
    expect(rowsOf([prescription!])).toMatchObject([{ drug_name: 'Cetirizine' }, { drug_name: 'Metformin' }])
  })

  it('puts a history under the section that takes all its categories', () => {
    const penicillin = { condition: 'Penicillin', category: 'drug_allergy' }
    const smoking = { condition: 'Smoking', category: 'lifestyle_habit' }
    const history = table('PATIENT_MEDICAL_HISTORY', smoking)
    const allergies = table('PATIENT_MEDICAL_HISTORY', penicillin)
    const names = (...notes: JSONContent[][]) =>
      notes.map((note) => note.map((section) => rowsOf([section]).map(({ condition }) => condition)))
    // Smoking doesn't fit into a section that has only allergies and gets its own, whereas the
    // smoking section does accept penicillin. If both are there, sulfa goes to the one that
    // already has drug allergies, though the other comes first.
    expect(
      names(
        copy([allergies], history).mergedContent,
        copy([history], allergies).mergedContent,
        copy([history, allergies], table('PATIENT_MEDICAL_HISTORY', { ...penicillin, condition: 'Sulfa' }))
          .mergedContent,
      ),
    ).toEqual([
      [['Penicillin'], ['Smoking']],
      [['Smoking', 'Penicillin']],
      [['Smoking'], ['Penicillin', 'Sulfa']],
    ])
  })

  it("keeps today's follow-up, instead of adding the last visit's", () => {
    const followUp = (date: string) => sectionOf('FOLLOW_UP', { date })
    // A date in the note wins over the copied one. If the note's follow-up is blank, both copied
    // dates are added, which makes three sections with the note's own.
    const note = [followUp('2026-03-20')]
    expect(copy(note, followUp('2026-03-06'))).toMatchObject({ outcome: 'different', mergedContent: note })
    expect(copy([followUp('')], followUp('2026-03-06'), followUp('2026-06-06'))).toMatchObject({
      outcome: 'copied',
      mergedContent: { length: 3 },
    })
  })

  it('has nothing to copy from blank sections', () => {
    // A name made of spaces counts as blank. With the outcome "empty", `mergeIntoDocument` returns
    // before it saves anything.
    const blank = [table('MEDICATION_TABLE', { drug_name: ' ' }), sectionOf('NARRATIVE', { markdown: '' })]
    expect(copy([], ...blank).outcome).toBe('empty')
  })
})

// Each line becomes a paragraph of its own, without outer spaces and blank lines, and bold text
// stays bold. Only the HTML letter goes above "Mine": plain text is added below even with "top",
// in keeping with the menu, which asks for a position just for HTML. The script's text must not
// end up in the note.
it.each([
  ['One\n\n  Two ', 'top', 'Mine\n\nOne\n\nTwo'],
  ['**Hb**\n9 g/dL', 'bottom', 'Mine\n\n**Hb**\n\n9 g/dL'],
  ['<p>Letter<script>x()</script></p>', 'top', 'Letter\n\nMine'],
] as const)('copies the text %j to the %s', (text, position, markdown) => {
  const { mergedContent } = mergeCopiedSections([paragraph('Mine')], textCopy(text), position)
  expect(blocksToMarkdown(mergedContent)).toBe(markdown)
})
