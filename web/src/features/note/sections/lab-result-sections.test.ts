/*
 * Checks how copied lab results are merged into a note. A result can add a row, fill a row that
 * has no value yet, extend a row's trend, or raise a conflict that waits on the row, and a merge
 * that brings nothing new must return the very same blocks. The tests call mergeLabResults on
 * small notes, often twice in a row, and compare the counts it reports with the attributes of the
 * resulting rows.
 */
import type { JSONContent } from '@tiptap/core'
import { expect, it } from 'vitest'
import { resolveConflict } from '../blocks'
import {
  insertBeforeLabResultTable,
  labResultsMarkdown,
  mergeLabResults,
  type LabResultInput,
} from './lab-result-sections'
import { newSectionOf } from './new-sections'

const paragraph = { type: 'paragraph' }
const hb: LabResultInput = { name: 'Hb', value: '12', unit: 'g/dL', vitalId: 'hb', date: '2 May' }
const older = { value: '11', unit: 'g/dL', date: '1 Apr' }
/**
 * Reads the first table of the last block, so the lab section has to come last in the note.
 */
const rowsOf = (blocks: JSONContent[]) => blocks.at(-1)!.content![0]!.content!.map(({ attrs }) => attrs)
/**
 * Shared by many tests, so a merge that changed its input would upset the others.
 */
const withHb = mergeLabResults([paragraph], [hb]).content

it('appends a lab section to a note that has none', () => {
  const { content, ...counts } = mergeLabResults([paragraph], [{ ...hb, status: 'low', readings: [older] }])
  expect(counts).toEqual({ added: 1, trendUpdated: 0, conflicts: [] })
  expect(content[1]).toMatchObject({
    attrs: { kind: 'LAB_RESULTS', order: 1 },
    content: [{ attrs: { hiddenColumns: ['reference_range', 'out_of_range'] } }],
  })
  expect(rowsOf(content)).toMatchObject([{ out_of_range: 'Low', trend: [{ value: '12' }, older] }])
})

// The same result without an id is given twice and makes two rows, since an equal name is no
// match. There are two rows and not three because the first takes the place of the blank one.
it('replaces a blank last row, and never matches by name', () => {
  const uncoded = { ...hb, vitalId: '' }
  const merged = mergeLabResults([newSectionOf('LAB_RESULTS')('labs', 0)], [uncoded, uncoded])
  expect(rowsOf(merged.content)).toMatchObject([{ test_name: 'Hb' }, { test_name: 'Hb' }])
})

// The second result shares its id with the first but differs in unit or in name. Copying both
// again in reverse order must find each its own row, and toBe demands the same array, not merely
// an equal one.
it.each([{ value: '4.2', unit: '10^9/L' }, { name: 'Hb after transfusion' }])(
  'keeps two results of one test that are copied together, and knows both at the next copy',
  (change) => {
    const other = { ...hb, ...change }
    const { content } = mergeLabResults(withHb, [hb, other])
    const { name, value } = other
    expect(rowsOf(content)).toMatchObject([
      { value: '12' },
      { test_name: name, value, pendingConflict: null },
    ])
    expect(mergeLabResults(content, [other, hb]).content).toBe(content)
  },
)

it('offers another value to the result that is most like it, if several are of one test', () => {
  const others = [
    { ...hb, value: '4.2', unit: '10^9/L' },
    { ...hb, name: 'Hb after transfusion', value: '13' },
  ]
  const { content } = mergeLabResults(withHb, [hb, ...others])
  for (const [index, one] of others.entries()) {
    // One candidate shares its unit with its row, the other its name, and that decides where the
    // conflict lands. Row 0 is the plain Hb result, hence index + 1.
    const merged = mergeLabResults(content, [{ ...one, value: '9' }])
    expect(rowsOf(merged.content)[index + 1]).toMatchObject({ pendingConflict: { value: '9' } })
  }
})

// Spaces around a value are no difference, and neither is a history entry that repeats the current
// result.
it('returns the same blocks when nothing is new', () => {
  expect(
    mergeLabResults(withHb, [
      { ...hb, value: ' 12 ' },
      { ...hb, source: 'history' },
    ]).content,
  ).toBe(withHb)
})

it.each<[string, Partial<LabResultInput>, trend: string[], conflict: string | undefined]>([
  ['another value is a conflict', { value: '13', nalvoId: 'unknown' }, ['12'], '13'],
  ['another unit is a conflict', { unit: 'mmol/L' }, ['12'], '12'],
  [
    'only new readings join the trend',
    { readings: [{ ...older, value: '12', date: '2 May' }, older] },
    ['12', '11'],
    undefined,
  ],
  [
    'the same value on another day is new',
    { readings: [{ ...older, value: '12' }] },
    ['12', '12'],
    undefined,
  ],
  ['history never contests the value', { ...older, source: 'history' }, ['12', '11'], undefined],
])('%s', (_, change, trend, conflict) => {
  const before = JSON.stringify(withHb)
  const merged = mergeLabResults(withHb, [{ ...hb, ...change }])
  // A trend includes the row's own value, so a single entry means nothing was added; with two
  // entries, one row was updated.
  expect(merged).toMatchObject({
    added: 0,
    trendUpdated: trend.length - 1,
    conflicts: conflict ? ['Hb'] : [],
  })
  expect(rowsOf(merged.content)).toMatchObject([
    {
      value: '12',
      trend: trend.map((value) => ({ value })),
      pendingConflict: conflict ? { value: conflict } : null,
    },
  ])
  expect(JSON.stringify(withHb)).toBe(before)
})

// Both rows name a test but have no value, so they are filled rather than contested, and each
// counts as added. The first is found by its ids and takes over the copied name; the second is
// filled although the endings of the two vitalIds differ.
it('fills in rows that only name their test', () => {
  const coded = { ...hb, nalvoId: 'lab-hb' }
  const uncoded = { name: 'Urine protein', value: '1+', unit: '', vitalId: 'Urine protein-7' }
  const { content: form } = mergeLabResults(
    [],
    [
      { ...coded, name: 'Haemoglobin', value: '', date: '' },
      { ...uncoded, value: '', vitalId: 'Urine protein-3' },
    ],
  )
  const copied = [{ ...coded, status: 'low' as const, readings: [older] }, uncoded]
  const { content, ...counts } = mergeLabResults(form, copied)
  expect(counts).toEqual({ added: 2, trendUpdated: 0, conflicts: [] })
  expect(rowsOf(content)).toMatchObject([
    {
      test_name: 'Hb',
      value: '12',
      out_of_range: 'Low',
      customFields: { date: '2 May' },
      trend: [{ value: '12' }, { value: '11' }],
      pendingConflict: null,
    },
    { test_name: 'Urine protein', value: '1+' },
  ])
})

// "20 Jun 26" and "20 June 2026" are the same day with the same value, so one entry remains, in
// the spelling that came first. The newest day leads, and "2 May", which has no year, ends up
// last.
it('orders the trend by day, and knows a day that is written in another way', () => {
  const readings = [
    { ...older, date: '20 Jun 26' },
    { ...older, value: '10', date: '3 September 2026' },
    { ...older, date: '20 June 2026' },
  ]
  const [row] = rowsOf(mergeLabResults(withHb, [{ ...hb, readings }]).content)
  expect(row!.trend).toMatchObject([{ value: '10' }, { value: '11', date: '20 Jun 26' }, { date: '2 May' }])
})

it('shows the day of a copied result, also after it replaced another', () => {
  const [table] = mergeLabResults(withHb, [{ ...hb, value: '13', date: '9 Jun' }]).content[1]!.content!
  expect(table!.attrs!.columns).toEqual([{ key: 'date', label: 'Date' }])
  const row = table!.content![0]!.attrs!
  // While the conflict is open the row shows the day of its old value; replacing the value has to
  // bring its day along.
  const days = [row, resolveConflict(row, 'replace')].map(({ customFields }) => customFields as unknown)
  expect(days).toEqual([{ date: '2 May' }, { date: '9 Jun' }])
})

// An equal value on a later day is no conflict: the row moves to the new day and the earlier one
// stays in the trend. Copying the June result again then changes nothing.
it('gives an equal result the day on which it was last measured', () => {
  const [june, september] = ['11 June 26', '24 Sept 26'].map((date) => ({ ...hb, date }))
  const { content, ...counts } = mergeLabResults(mergeLabResults([], [june!]).content, [september!])
  expect(counts).toEqual({ added: 0, trendUpdated: 1, conflicts: [] })
  expect(rowsOf(content)).toMatchObject([
    {
      date: '24 Sept 26',
      customFields: { date: '24 Sept 26' },
      trend: [{ date: '24 Sept 26' }, { date: '11 June 26' }],
    },
  ])
  expect(mergeLabResults(content, [june!]).content).toBe(content)

  // Copied with a prescription's sections, the newer one has a row of its own
  const table = content[0]!.content![0]!
  const rows = [june!, september!].map(
    (one) => mergeLabResults([], [one]).content[0]!.content![0]!.content![0]!,
  )
  // Two rows hold the same test with the same value on different days, and the September result
  // must recognise its own row instead of updating the June one.
  const both = [{ ...table, content: rows }]
  expect(mergeLabResults(both, [september!]).content).toBe(both)
})

// The note with a lab section has one paragraph before it, so the rule lands at index 1; without
// such a section it goes behind both paragraphs, at index 2.
it('inserts a block before the lab section, or at the end without one', () => {
  const rule = { type: 'horizontalRule' }
  expect(insertBeforeLabResultTable(withHb, rule).indexOf(rule)).toBe(1)
  expect(insertBeforeLabResultTable([paragraph, paragraph], rule).indexOf(rule)).toBe(2)
})

// The day is added in parentheses when there is one, and a blank line separates the results.
it('writes a dash for a result without a value', () => {
  expect(labResultsMarkdown([hb, { name: 'ESR', value: '', unit: '' }])).toBe(
    '**Hb**: 12 g/dL (2 May)\n\n**ESR**: —',
  )
})
