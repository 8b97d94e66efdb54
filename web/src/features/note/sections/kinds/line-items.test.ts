/*
 * Checks the kinds that are shown as line items: symptoms, diagnoses and medical histories.
 * Payloads go through convert, and the tests compare names, labelled details, stored codes and
 * Markdown. Much of it is about precedence: which label wins, in which order details and groups
 * appear, and what decides the scope of a history.
 */
import { describe, expect, it } from 'vitest'
import { buildLineItemList, lineItemListMarkdown } from '../line-items'
import { convert, headers, texts } from '../note.testing'

/**
 * The attributes expected of an item that has no codes.
 */
const uncoded = { codeId: '', codedName: '', code: null, subLabelOptions: [] }

describe('a list of symptoms', () => {
  // A bracket is split into details only if it starts with a label. "dry; worse at night" stays
  // one note because its second part has no label, whereas "(dry; Since: 5 days)" stays in the
  // name as a whole.
  it.each([
    [
      '- **Cough** (Since: 5 days; Note: dry (at night))',
      ['Cough', ['Since', '5 days'], ['Note', 'dry (at night)']],
    ],
    ['**Cough** — Since: 5 days | Severity: Mild', ['Cough', ['Since', '5 days'], ['Severity', 'Mild']]],
    ['**Cough** (Note: dry; worse at night)', ['Cough', ['Note', 'dry; worse at night']]],
    ['**Cough** (dry; Since: 5 days)', ['Cough (dry; Since: 5 days)']],
    ['**Cough** for 5 days', ['Cough for 5 days']],
    ['**Cough**', ['Cough']],
  ])('reads %j', (item, shown) => {
    // The blank second item must vanish in every case. The title in mixed case shows that symptoms
    // are recognised whatever the capitals.
    const { block, rows } = convert('LIST', { items: [item, ' '] }, { display_name: 'Presenting SYMPTOMS' })
    expect(block.attrs).toEqual({ categoryKey: 'symptoms', headers: [] })
    expect(texts(block)).toEqual([shown])
    expect(rows).toEqual([uncoded])
  })
})

it('shows the details of a diagnosis under their labels, and none of its codes', () => {
  // risk_group stands first in the row but has no header, so it must come after status. The blank
  // site must not appear.
  const payload = {
    headers: headers('diagnosis', 'status', 'icd10_code'),
    rows: [
      {
        risk_group: 'High',
        diagnosis: 'Asthma\n (allergic)',
        status: 'Suspected',
        site: ' ',
        diagnosis_id: 'd1',
        icd10_code: 'J45',
        nalvo_code: 7,
      },
      { note: 'Unclear' },
    ],
  }
  const { block, rows, markdown } = convert('DIAGNOSIS', payload)
  expect(block.attrs).toEqual({ categoryKey: 'diagnosis', headers: payload.headers })
  expect(texts(block)).toEqual([
    ['Asthma (allergic)', ['STATUS', 'Suspected'], ['Risk Group', 'High']],
    ['', ['Note', 'Unclear']],
  ])
  // The diagnosis id has its own attribute, and the other codes stay together with their types: 7
  // remains a number.
  expect(rows).toEqual([
    {
      codeId: 'd1',
      codedName: 'Asthma (allergic)',
      code: { icd10_code: 'J45', nalvo_code: 7 },
      subLabelOptions: [],
    },
    uncoded,
  ])
  // The second row has no name and therefore no line.
  expect(markdown).toBe('- **Asthma (allergic)** (STATUS: Suspected; Risk Group: High)')
})

it('copies a detail without a label as a note', () => {
  const list = buildLineItemList('diagnosis', [{ name: 'Gout', details: [['', 'left toe']] }])
  expect(lineItemListMarkdown(list)).toBe('- **Gout** (Note: left toe)')
})

describe('a medical history', () => {
  // The columns are title, row categories, expected scope and expected groups. Rows outweigh the
  // title: "Allergies" with a Hypertension row becomes a medical history. The last case shows that
  // groups follow the order of the scope and not that of the rows.
  it.each([
    ['Allergies', [], 'allergies', ['drug_allergy', 'other_allergy']],
    ['Background', [], 'medical_history', ['condition']],
    ['History', ['Food allergy', 'Allergy to medicines'], 'allergies', ['drug_allergy', 'other_allergy']],
    ['Allergies', ['Medication allergies', 'Hypertension'], 'medical_history', ['condition', 'drug_allergy']],
    [
      'History',
      ['Past surgical history', 'Others', 'Social history', 'Travels', 'Family History'],
      'medical_history',
      ['family_history', 'travel_history', 'lifestyle_habit', 'other_medical_history', 'past_procedure'],
    ],
  ])('titled %j with rows of %j is grouped', (display_name, categories, scope, lists) => {
    // The added family history row names no condition, so it must influence neither the scope nor
    // the groups.
    const rows = [
      ...categories.map((category) => ({ condition: 'Any', category })),
      { category: 'family_history' },
    ]
    const converted = convert('PATIENT_MEDICAL_HISTORY', { rows }, { display_name })
    expect(converted.block.attrs).toEqual({ scope, headers: [] })
    expect(converted.rows).toEqual(lists.map((categoryKey) => ({ categoryKey, headers: [] })))
  })

  it("uses the category's labels and spelling, and puts a free-text entry on one line", () => {
    const { block, markdown } = convert('PATIENT_MEDICAL_HISTORY', {
      headers: headers('condition', 'status', 'trigger'),
      rows: [
        {
          condition: 'Peanut',
          category: 'other_allergy',
          allergy_id: 'a1',
          snomed_id: 's1',
          trigger: 'Oil',
          status: 'YES',
        },
        { condition: 'Kenya', category: 'travel_history', last_visit: '2024' },
      ],
    })
    // Kenya comes first although its row is second, as groups follow category order. "Status" is
    // the category's label and beats the header's, while "TRIGGER" has only its header to go by.
    expect(texts(block)).toEqual([
      [['Kenya (Last Visit: 2024)']],
      [['Peanut', ['Status', 'Yes'], ['TRIGGER', 'Oil']]],
    ])
    // The id that belongs to the category becomes codeId, and only the remaining code stays in
    // code.
    expect(block.content?.[1]?.content?.[0]?.attrs).toEqual({
      codeId: 'a1',
      codedName: 'Peanut',
      code: { snomed_id: 's1' },
      subLabelOptions: [],
    })
    expect(markdown).toBe(
      '**Travel history**\n- Kenya (Last Visit: 2024)\n\n**Other allergies**\n- **Peanut** (Status: Yes; TRIGGER: Oil)',
    )
  })
})
