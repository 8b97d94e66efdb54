/*
 * Checks the path from loosely shaped report and trend data to the rows and text that are copied.
 * Report entries pass through parseSmartReport and toSmartTable into table rows, while trend
 * entries pass through trendToCells into cells. Both kinds of cell then meet in the copying
 * functions, where units, dates and repeats have to agree. The trend fixture is shared by the
 * tests below it and is only read.
 */
import { expect, it } from 'vitest'
import { gridRowsToCopiedVitalsWithReadings, singleReadingsText, trendToCells } from './readings'
import { parseSmartReport, toSmartTable } from './smart-report'

// The flag is tried first, and the range counts only when the flag gives unknown. "Within range"
// makes 99 normal despite 1-2, whereas "Abnormal" leaves the choice to "< 5", so 7 is high.
it.each([
  // flag, value, range, status
  ['H', '1', '', 'high'],
  ['HH', '9', '', 'high'],
  ['abnormal_low', '1', '', 'low'],
  ['Below normal', '1', '', 'low'],
  ['Within range', '99', '1-2', 'normal'],
  ['Abnormal', '7', '< 5', 'high'],
  ['Sub-normal', '1', '2-3', 'low'],
  ['Not normal', '7', '', 'unknown'],
  ['Outside normal range', '1', '2-3', 'low'],
  ['Yellow', 'Yellow', '', 'unknown'],
  ['Low risk', '0.5', '', 'unknown'],
  ['Follow up', '3', '1 to 5', 'normal'],
  ['', '118/95', '90-120', 'unknown'],
  ['', '1:160', '< 40', 'unknown'],
  ['', '2,50,000', '1.5 - 4.5 lakhs/cumm', 'unknown'],
  ['', '<5', '1-10', 'unknown'],
  ['', '>300', '< 30', 'high'],
  ['', '> 60', '> 90', 'unknown'],
  ['', '<0.01', '0.4 - 4.0', 'low'],
  ['', '1,250', '1,000 - 1,500', 'normal'],
  ['', '12.5 mg/dL', '13–17', 'low'],
  ['', '200', 'Up to 200', 'normal'],
  ['', '39.9', 'above 40', 'low'],
  ['', '-3', '-2 - 2', 'low'],
  ['', '0.5', '.3-1.2', 'normal'],
  ['', '180', 'Desirable: <200, Borderline: 200-239', 'unknown'],
  ['', '6.0', 'Normal: <5.7, Prediabetes: 5.7-6.4, Diabetes: >=6.5', 'unknown'],
  ['', '15', 'Male: 13-17 Female: 12-15', 'unknown'],
  ['', '30', 'Deficient: < 20', 'unknown'],
  ['', '4.5', 'Adults (18-60 yrs): 0.4 - 4.0', 'high'],
  ['', '2', '> 18 years: 0.4 - 4.0', 'normal'],
  ['', '2', 'Age 18-60: 0.4 - 4.0', 'normal'],
  ['', '3', '0,4 - 4,0', 'unknown'],
  ['', '5.2', '4.0-11.0 x 10^3/uL', 'normal'],
])('classifies the flag %j with the value %j and the range %j as %s', (flag, value, range, status) => {
  expect(parseSmartReport({ verified: [{ name: 'x', flag, value, range }] })[0]!.status).toBe(status)
})

it('reads loosely named fields, and gives every reading an id of its own', () => {
  const vitals = parseSmartReport({
    verified: [
      { test: 'Hb', result: 10.5, ref_range: '12-16', previous: [{ val: 9, when: 'May' }, 3, {}] },
      {},
      null,
    ],
    unverified: [{ value: 'Trace' }, { code: 'bp', name: 'Systolic' }, { code: 'bp', name: 'Diastolic' }],
  })
  // Positions run across both lists and include the dropped {} and null, so "Trace" at index 3
  // becomes vital-3. The second bp finds its id taken and falls back to its name and position 5.
  expect(vitals.map(({ id, name }) => `${id} ${name}`)).toEqual([
    'Hb-0 Hb',
    'vital-3 Unknown',
    'bp Systolic',
    'Diastolic-5 Diastolic',
  ])
  // 10.5 becomes text and lies below 12. In the history, 3 is no object and {} has no value, so
  // one earlier reading remains.
  expect(vitals[0]).toMatchObject({ value: '10.5', status: 'low', history: [{ value: '9', label: 'May' }] })
})

const trend = {
  unit: 'mmol/L',
  vitals_info: [
    { date: 1, val: 4 },
    { date: 4, val: 7, display_time: "5 Sep'24", range: { high: 5.5, display_text: '< 5.5' } },
    { date: 2, val: null, val_string: ' >14 ', range: { display_text: '4 - 5.6' } },
    { date: 3, val: 0, display_result: 'Low' },
  ],
}

it('takes the newest readings of a trend, whatever its order', () => {
  // The dates run 4, 3, 2. A val of 0 is a reading, not a blank, and ">14" can be called high
  // because whatever exceeds 14 also exceeds 5.6.
  expect(trendToCells(trend, 'mg/dL', 3)).toMatchObject([
    { value: '7', unit: 'mmol/L', date: '5 Sep 24', status: 'high' },
    { value: '0', status: 'low' },
    { value: '>14', status: 'high' },
  ])
  // The sign survives only in the text, so it is put back before the number; the second slot is
  // padded.
  expect(trendToCells({ vitals_info: [{ val: 0.01, val_string: '<0.01' }] }, '', 2)).toMatchObject([
    { value: '<0.01' },
    null,
  ])
  expect(trendToCells(undefined, '', 2)).toEqual([null, null])
})

it('copies each reading once and in its own unit', () => {
  // A repeat has the same nalvo_id, lower-cased name, value and unit. The range is not compared,
  // so the second sugar is dropped although it has none.
  const verified = [
    { name: 'Sugar', value: 7, unit: 'mmol/L', range: '< 5.5' },
    { name: 'sugar ', value: 7, unit: 'mmol/L' },
    { name: 'Neutrophils', value: 60, unit: '%' },
    { name: 'Fasting glucose', value: 110, nalvo_id: 'glucose' },
    { name: 'Glucose after food', value: 110, nalvo_id: 'glucose' },
    { name: 'Neutrophils', value: 4.2, unit: '10^9/L' },
    { name: 'Not measured yet', unit: 'mg/dL', range: '70-100' },
    { name: 'Nothing' },
  ]
  const { rows } = toSmartTable(parseSmartReport({ verified }), {
    recordId: 'r',
    date: '05 Sept 24',
    dateEpoch: 1,
  })
  expect(singleReadingsText(rows).split('\n')).toEqual([
    'Sugar: 7 mmol/L (05 Sept 24) (Ref: < 5.5)',
    'Neutrophils: 60 % (05 Sept 24)',
    'Fasting glucose: 110  (05 Sept 24)',
    'Glucose after food: 110  (05 Sept 24)',
    'Neutrophils: 4.2 10^9/L (05 Sept 24)',
  ])

  // The pattern also matches "Nothing", which gets no trend cells below and must therefore yield
  // no copied row.
  const trended = rows.filter(({ name }) => /Sugar|Not/.test(name))
  for (const row of trended.slice(0, 2)) row.cells.push(...trendToCells(trend, row.unit, 2))
  // Sugar holds 7 from 05 Sept 24, 7 from 5 Sep 24 and then 0. The first two fall on one day, so 7
  // is copied once.
  expect(gridRowsToCopiedVitalsWithReadings(trended)).toMatchObject([
    { name: 'Sugar', value: '7', readings: [{ value: '0' }] },
    { name: 'Not measured yet', value: '7', unit: 'mmol/L', refRange: '< 5.5' },
  ])
  const latest = trended.map((row) => ({ ...row, cells: trendToCells(trend, row.unit, 1) }))
  expect(singleReadingsText(latest)).toContain('Not measured yet: 7 mmol/L')
})
