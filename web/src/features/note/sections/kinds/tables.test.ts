/*
 * Checks how payloads of the table kinds turn into editor tables: lab results, investigations,
 * procedures, medication, referrals, vitals and free tables. Each test passes a payload through
 * convert and compares the table's attributes, which hold the columns and their visibility, and
 * the attributes of its rows. Together they pin down which values stay as they are, which become
 * strings, and which are left out.
 */
import { describe, expect, it } from 'vitest'
import { convert, headers } from '../note.testing'

describe('a configured table', () => {
  // The value 7 stays a number, while the added lab cell 3 becomes a string. The blank method cell
  // is left out although its column stays, and loinc_code keeps its value without getting a
  // column.
  it('keeps values, ids and added columns, but not the unit options', () => {
    const { block, rows } = convert('LAB_RESULTS', {
      headers: headers('test_name', 'lab', 'method', 'nalvoId', 'loinc_code'),
      rows: [
        {
          test_name: 'Hb',
          value: 7,
          unit: ['g/dL'],
          nalvoId: 'n1',
          vitalId: '',
          availableUnits: ['g/L'],
          lab: 3,
          method: ' ',
          loinc_code: '718-7',
        },
      ],
    })
    expect(block.attrs).toEqual({
      sectionKey: 'key',
      columns: [
        { key: 'lab', label: 'LAB' },
        { key: 'method', label: 'METHOD' },
      ],
    })
    expect(rows).toEqual([
      {
        test_name: 'Hb',
        value: 7,
        unit: 'g/dL',
        reference_range: '',
        out_of_range: '',
        nalvoId: 'n1',
        customFields: { lab: '3', loinc_code: '718-7' },
      },
    ])
  })

  // A repeat_on of one space counts as empty for hiding the column, yet is stored unchanged. Blank
  // and null suggestions are dropped, which leaves test_on alone.
  it.each([
    [' ', { hiddenColumns: ['repeat_on'] }],
    ['In a week', {}],
  ])('keeps suggested investigations, and shows "Repeat On" only if filled: %j', (repeat_on, attrs) => {
    const ai_suggestions = [{ investigation: 'CRP' }]
    const { block, rows } = convert('LAB_INVESTIGATIONS', {
      rows: [
        {
          investigation: 'CBC',
          investigationId: 'i1',
          repeat_on,
          ai_suggestion: { test_on: 'Today', remarks: ' ', repeat_on: null },
        },
      ],
      ai_suggestions,
    })
    expect(block.attrs).toEqual({ sectionKey: 'key', aiSuggestions: ai_suggestions, ...attrs })
    expect(rows).toEqual([
      {
        investigation: 'CBC',
        investigationId: 'i1',
        test_on: '',
        repeat_on,
        remarks: '',
        suggested_values: { test_on: 'Today' },
      },
    ])
  })

  // In the second row, "update" is no date key and "date" is empty, so Surgery_DATE comes before
  // end_date and is trimmed to "2019".
  it.each([
    [{ timing: 'Today', date: '2019' }, 'Today'],
    [{ timing: ' ', update: 'no', date: '', Surgery_DATE: ' 2019 ', end_date: '2020' }, '2019'],
    [{}, ''],
  ])("reads a procedure's timing from %j", (row, timing) => {
    expect(convert('PROCEDURES', { rows: [row] }).rows).toEqual([{ procedure_name: '', timing, note: '' }])
  })
})

describe('a medication table', () => {
  // The first list holds the hidden columns, the second the column order. An empty header list
  // must give the same result as none at all.
  const withoutHeaders = [
    ['suggestions', 'raw_name', 'timing', 'route', 'quantity'],
    ['drug_name', 'suggestions', 'strength', 'dosage', 'frequency', 'duration', 'notes'],
  ]
  // In the last case route is unhidden by its suggestion, but timing stays hidden because its
  // suggestion is empty. The pills move from the front to just behind drug_name, and raw_name
  // keeps its place in the order although it is hidden.
  it.each([
    [undefined, { strength: '5 mg', raw_name: 'amlo' }, withoutHeaders],
    [[], { strength: '5 mg' }, withoutHeaders],
    [
      headers('suggestions', 'dosage', 'drug_name', 'raw_name', 'brand'),
      { suggestions: [{ medication_id: 'm1' }], ai_suggestion: { route: 'Oral', timing: '' } },
      [
        ['raw_name', 'strength', 'frequency', 'timing', 'duration', 'quantity', 'notes'],
        ['dosage', 'drug_name', 'suggestions', 'raw_name', 'brand'],
      ],
    ],
  ])('hides and orders its columns, case %#', (headers, row, [hiddenColumns, columnOrder]) => {
    const { block } = convert('MEDICATION_TABLE', { headers, rows: [{ drug_name: 'Amlodipine', ...row }] })
    expect(block.attrs).toMatchObject({ hiddenColumns, columnOrder })
  })

  // The null route gets no key, and a suggestions value that is not a list becomes an empty one.
  // The second row has no drug name, so its original name is an empty string.
  it('stores strings, and remembers the generated name', () => {
    const { block, rows } = convert('MEDICATION_TABLE', {
      headers: headers('drug_name', 'brand', 'medication_id'),
      rows: [
        {
          drug_name: 'Aspirin',
          quantity: 10,
          route: null,
          suggestions: 'none',
          ai_suggestion: { dosage: 1 },
        },
        { medication_id: 42, match_type: 'exact', brand: 'Any' },
      ],
      ai_suggestions: [{ drug_name: 'Pantoprazole' }],
    })
    expect(block.attrs).toMatchObject({
      columns: [{ key: 'brand', label: 'BRAND' }],
      aiSuggestions: [{ drug_name: 'Pantoprazole' }],
    })
    expect(rows).toEqual([
      {
        drug_name: 'Aspirin',
        original_drug_name: 'Aspirin',
        quantity: '10',
        suggestions: [],
        suggested_values: { dosage: '1' },
        medication_id: '',
        match_type: 'none',
        customFields: { brand: '' },
      },
      { original_drug_name: '', medication_id: '42', match_type: 'exact', customFields: { brand: 'Any' } },
    ])
  })
})

describe('a referral table', () => {
  const some = headers('referred_to', 'raw_name', 'suggestions', 'phone', 'notes', 'urgency')
  // The headers in "some" leave out specialty and hospital. Phone is hidden as well in the first
  // case, where its one value is blank, but not in the second, which has no rows to judge by.
  // Without headers, emptiness alone decides.
  it.each([
    [some, [{ referred_to: 'A' }, { phone: ' ' }], ['specialty', 'phone', 'hospital']],
    [some, [], ['specialty', 'hospital']],
    [[], [{ hospital: 'General' }], ['specialty', 'phone']],
  ])('hides the columns that are not named or not filled, case %#', (headers, rows, hiddenColumns) => {
    expect(convert('REFERRAL', { headers, rows }).block.attrs).toMatchObject({ hiddenColumns })
  })

  it('keeps the candidate doctors alongside the name', () => {
    const row = { referred_to: 'ENT', raw_name: 'e n t', suggestions: [{ doctor_id: 'd1' }], place_id: 'p1' }
    const { block, rows } = convert('REFERRAL', {
      headers: some,
      rows: [{ ...row, phone: 108, match_type: '', urgency: 'Soon' }],
    })
    // The raw name and suggestions are missing from the column order because they travel on the
    // row instead.
    expect(block.attrs).toMatchObject({
      columns: [{ key: 'urgency', label: 'URGENCY' }],
      columnOrder: ['referred_to', 'phone', 'notes', 'urgency'],
    })
    expect(rows).toEqual([
      {
        ...row,
        original_referred_to: 'ENT',
        specialty: '',
        phone: '108',
        hospital: '',
        notes: '',
        doctor_id: '',
        match_type: 'none',
        customFields: { urgency: 'Soon' },
      },
    ])
  })
})

// The "site" header adds no column. A value of 0 is a real reading and must survive, whereas a
// null unit becomes an empty string.
it('gives vitals their five columns, whatever the headers say', () => {
  const { block, rows } = convert('VITAL_TABLE', {
    headers: headers('site'),
    rows: [{ vital_name: 'Pain', value: 0, unit: null, vital_id: 'v1' }],
  })
  expect(block.attrs).toEqual({ sectionKey: 'key' })
  expect(rows).toEqual([
    { vital_name: 'Pain', value: 0, unit: '', normal_range: '', notes: '', vital_id: 'v1' },
  ])
})

// Headers without rows still give one row, which has no attributes.
it.each([
  [{ headers: headers('a', 'b'), rows: [{ a: 1 }] }, [{ customFields: { a: '1', b: '' } }]],
  [{ headers: headers('a', 'b') }, [undefined]],
  [
    { rows: [{ a: 1 }, { b: 2 }] },
    [{ customFields: { a: '1', b: '' } }, { customFields: { a: '', b: '2' } }],
  ],
])('gives a free table the columns of its headers, or else of its rows, case %#', (payload, expected) => {
  const { block, rows } = convert('TABLE', payload)
  expect(block.attrs).toEqual({
    sectionKey: 'key',
    columns: [
      { key: 'a', label: 'A' },
      { key: 'b', label: 'B' },
    ],
  })
  expect(rows).toEqual(expected)
})
