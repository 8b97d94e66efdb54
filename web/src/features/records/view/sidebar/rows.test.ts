/*
 * Checks how records and care contexts become sidebar rows: their order, their months and what a
 * search keeps. The tests share one fixture and run it through the functions in the order
 * searchCollectionGroups, buildSidebarRows, groupRowsByMonth.
 */
import { expect, it } from 'vitest'
import { makeTypeLabelResolver } from '../../kit'
import { careContext, grouped, record } from '../view.testing'
import { buildSidebarRows, groupRowsByMonth, searchCollectionGroups } from './rows'

const labelOf = makeTypeLabelResolver()
/**
 * "both" sits in two care contexts, "orphan" names one that is not in the collection, and "Empty"
 * has no records.
 */
const groups = grouped(
  [
    record('both', 3, { cases: ['Knee', 'Lab follow-up'], document_type: 'sc', metadata: { tags: ['MRI'] } }),
    record('knee', 9, { cases: ['Knee'], document_type: 'ps' }),
    record('orphan', 5, { cases: ['deleted'], document_type: 'iv', metadata: { title: 'Bill' } }),
    record('undated', 1, { upload_date: undefined }),
  ],
  ['Knee', 'Lab follow-up', 'Empty'].map(careContext),
)

it('lists care contexts under their newest record’s month, and only loose records on their own', () => {
  const months = groupRowsByMonth(buildSidebarRows(groups, labelOf))
  // "orphan" (5) falls between Knee, whose newest record is 9, and Lab follow-up, whose only one
  // is 3. "Empty" is placed by its own date.
  expect(months.map(({ label, rows }) => [label, ...rows.map(({ id }) => id)])).toEqual([
    ['MARCH 2025', 'Knee', 'orphan', 'Lab follow-up'],
    ['SEPTEMBER 2020', 'Empty'],
    ['UNKNOWN DATE', 'undated'],
  ])
})

it('lists the later of two reports of one day first', () => {
  const metadata = { document_date: 1_700_000_000 }
  const rows = buildSidebarRows(
    grouped([record('a', 3, { metadata }), record('b', 4, { metadata })]),
    labelOf,
  )
  // The dates are equal, so the upload time decides.
  expect(rows.map(({ id }) => id)).toEqual(['b', 'a'])
})

it.each([
  [' KNEE ', [{ id: 'Knee', recordCount: 2, matchCount: undefined }]],
  ['lab', [{ id: 'Lab follow-up', recordCount: 1 }, { id: 'undated' }]],
  [
    'mri',
    [
      { id: 'Knee', recordCount: 1, matchCount: 1 },
      { id: 'Lab follow-up', matchCount: 1 },
    ],
  ],
  ['bill', [{ id: 'orphan', title: 'Invoice' }]],
  ['nothing', []],
])('finds "%s"', (search, rows) => {
  // A name match leaves matchCount undefined, while "mri" finds one record and so both of its
  // contexts. "bill" matches the record's title, yet the row shows its type label.
  expect(buildSidebarRows(searchCollectionGroups(groups, search, labelOf), labelOf)).toMatchObject(rows)
})
