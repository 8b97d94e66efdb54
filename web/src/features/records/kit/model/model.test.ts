/*
 * The model's pure functions are checked here without rendering: dates and sizes as a table of
 * actual and expected text, then type labels, then the defaults for sparse records and care
 * contexts. Days are built and printed in local time, so the table holds in different time zones.
 */
import { expect, it, vi } from 'vitest'
import { customRangeLabel, formatRecordDate, parseDateText, presetToRange, toDateText } from './dates'
import { formatFileSize } from './files'
import { makeTypeLabelResolver, toCaseView, toRecordView } from './view-models'

const day = (text: string) => parseDateText(text)!

it.each([
  [formatRecordDate(day('2024-06-05')), '05 June 24'],
  [formatRecordDate(0), ''],
  [toDateText(presetToRange('last6m', day('2025-08-31')).from), '2025-03-03'],
  [toDateText(presetToRange('last30', day('2025-03-01')).from), '2025-01-30'],
  [toDateText(presetToRange('anytime').from), ''],
  [toDateText(parseDateText('2025-03')), ''],
  [customRangeLabel(null, day('2024-09-01')), 'Until 01 Sept 24'],
  [customRangeLabel(null, null), 'Custom range'],
  [[1023, 1024, 1_572_864].map(formatFileSize).join(), '1023 B,1.0 KB,1.5 MB'],
])('formats %j as %j', (actual, expected) => expect(actual).toBe(expected))

it("labels a type from the business's list, then the built-in one, and reports an unknown type", () => {
  const onUnknown = vi.fn()
  const labelOf = makeTypeLabelResolver([{ id: 'lr', display_name: 'Labs' }], onUnknown)
  // "constructor" would be found on a plain object through its prototype, so it proves that the
  // lookup sees only real entries.
  const codes = ['lr', 'ps', 'ds', 'constructor']
  expect(codes.map(labelOf)).toEqual(['Labs', 'Prescription', 'Discharge Summary', 'Untitled'])
  expect(onUnknown.mock.calls).toEqual([['constructor']])
})

it('fills in what a record or care context lacks', () => {
  // Upload dates are in seconds, so 5 becomes 5000.
  expect(toRecordView({ document_id: 'a', upload_date: 5 })).toMatchObject({
    createdAtEpoch: 5000,
    title: 'Untitled',
  })
  expect(toRecordView({ document_id: 'a' })).toMatchObject({ createdAtEpoch: 0, updatedAtEpoch: 0 })
  // A zero time counts as missing, which for the occurrence is null rather than 0.
  expect(toCaseView({ id: 'c', item: { occurred_at: 0 } })).toMatchObject({
    name: 'Untitled case',
    occurredAtEpoch: null,
  })
})
