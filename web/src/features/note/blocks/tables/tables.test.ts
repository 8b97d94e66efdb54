/*
 * Checks the table helpers by calling them directly on plain row and table attributes, without an
 * editor. Where a helper returns a patch or a filtered list, the test compares what the row or the
 * list becomes.
 */
import { expect, it } from 'vitest'
import {
  dedupeMedications,
  isRowEmpty,
  labResultTableConfig,
  medicationTableConfig,
  plainTableConfig,
  suggestedValuesOf,
  visibleColumnsOf,
  vitalCatalogue,
  withoutMeasuredDay,
} from '..'

it.each([
  ['a text entry', plainTableConfig, { columns: ['Dose'] }, 'Dose'],
  [
    'the older form',
    medicationTableConfig,
    { columns: ['dosage', 'brand', 'drug_name'], columnOrder: ['brand'] },
    'dosage brand drug_name',
  ],
  [
    'a stale order',
    labResultTableConfig,
    { columnOrder: ['gone', 'unit', 'unit'], hiddenColumns: ['value'] },
    'unit test_name reference_range out_of_range',
  ],
  [
    'columns that are never shown',
    medicationTableConfig,
    { columns: ['suggestions', 'raw_name', 'notes'] },
    'notes',
  ],
  ['attributes of the wrong type', plainTableConfig, { columns: [null, { key: 5 }], columnOrder: 'x' }, '5'],
])('lists the visible columns for %s', (_name, config, attrs, keys) => {
  // Joining the keys into one string makes the order count, not just which columns are there.
  expect(
    visibleColumnsOf(config, attrs)
      .map(({ key }) => key)
      .join(' '),
  ).toBe(keys)
})

// The number 0 is text to `cellText`, so that row is filled. One candidate in `suggestions` fills
// a row too, even without any text.
it.each([
  [labResultTableConfig, { value: ' ' }, true],
  [labResultTableConfig, { value: 0 }, false],
  [plainTableConfig, { customFields: { a: '', b: 'x' } }, false],
  [medicationTableConfig, { suggestions: [{}] }, false],
])('tells an empty row from a filled one (%#)', (config, row, empty) =>
  expect(isRowEmpty(config, row)).toBe(empty),
)

// What follows the last digit is cut before the two values are compared: "240 fasting" is still
// "240" and keeps its status, while "140 mg/dL" becomes "140" and loses it. "Negative" has no
// digit and is compared whole.
it.each([
  ['240', '240 fasting', 'High'],
  ['240', '140 mg/dL', ''],
  ['Positive', 'Negative', ''],
])('a result of %s that was "High" and becomes %s has the status "%s"', (value, typed, status) => {
  const column = labResultTableConfig.columns.find(({ key }) => key === 'value')!
  const row = { value, out_of_range: 'High' }
  const cleared = withoutMeasuredDay(labResultTableConfig, column, row, typed)
  expect({ ...row, ...cleared }).toMatchObject({ out_of_range: status })
})

it('has no two vitals with one name or code', () => {
  // Names and codes share one list, so a code that equals another vital's name would fail as well.
  const ids = vitalCatalogue.flatMap(({ name, code }) => [name, code])
  expect(ids.filter((id, index) => ids.indexOf(id) !== index)).toEqual([])
})

it('accepts only usable suggestions', () => {
  const source = {
    drug_name: 'A',
    dosage: ' 1 tablet ',
    frequency: '',
    strength: 5,
    notes: ['x'],
    route: null,
    other: 'x',
  }
  expect(suggestedValuesOf(medicationTableConfig, source)).toEqual({ dosage: '1 tablet', strength: '5' })
  // The blank id is dropped, "known" is already in a row, and " new " equals "new" once trimmed,
  // so the first of the two stays.
  const suggested = ['', 'known', 'new', ' new '].map((medication_id) => ({ medication_id }))
  expect(dedupeMedications(suggested, [{ attrs: { medication_id: 'known' } }])).toEqual([
    { medication_id: 'new' },
  ])
})

it('suggests no medicine that the table has without an id', () => {
  const rows = ['Metformin 500 mg', 'aspirin', ''].map((drug_name) => ({
    attrs: { drug_name, medication_id: '' },
  }))
  // Both sides lose case, spaces and words such as "Tablet", so the first one becomes
  // "metformin500mg", as in the row. The combination gives a longer key and stays. Each needs an
  // id, because `dedupeMedications` drops those without one.
  const suggested = [
    'Metformin 500 mg Tablet',
    'Aspirin',
    'Metformin 1000 mg Tablet',
    'Metformin 500 mg + Glimepiride 1 mg',
  ].map((drug_name) => ({ drug_name, medication_id: drug_name }))
  expect(dedupeMedications(suggested, rows).map(({ drug_name }) => drug_name)).toEqual([
    'Metformin 1000 mg Tablet',
    'Metformin 500 mg + Glimepiride 1 mg',
  ])
})
