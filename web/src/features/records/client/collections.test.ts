// @vitest-environment node
import { expect, it, onTestFinished, vi } from 'vitest'
import { ravi, setUpRecords } from './client.testing'
import { buildCollectionItems, toEpochMs } from './repository/collections'
import { groupCollectionByMonth } from './repository/groups'
import type { CaseRecord, MedicalRecord } from './types'

/**
 * Counts months from 1 and returns local midnight in epoch seconds, so day(3, 1) is 1 March in
 * whichever zone the tests run.
 */
const day = (month: number, date: number) => new Date(2025, month - 1, date).getTime() / 1000

/**
 * lab-a has its date in milliseconds and lab-b in seconds, yet both mean 1 March. They are listed
 * in reverse order of id, so a tie left in input order would fail the expectations below.
 */
const records: MedicalRecord[] = [
  { document_id: 'undated', document_type: 'op' },
  { document_id: 'lab-b', document_type: 'lr', cases: ['stay'], metadata: { document_date: day(3, 1) } },
  { document_id: 'lab-a', document_type: 'lr', cases: ['stay'], upload_date: day(3, 1) * 1000 },
  {
    document_id: 'scan',
    u_at: 9,
    metadata: { document_date: day(1, 5), title: 'CHEST X-ray', tags: ['a', 'b'] },
  },
]
/**
 * "stay" was created on 1 January but occurred on 28 February, which tells the two sort orders
 * apart.
 */
const cases: CaseRecord[] = [
  { id: 'stay', item: { type: 'IP', created_at: day(1, 1), occurred_at: day(2, 28) } },
  { id: 'visit', item: { type: 'OP', created_at: day(4, 1) } },
  { id: 'deleted', status: 'D' },
]

// Undated items come last in either direction, and both date bounds are inclusive. A care context
// passes a document type filter through its records, so "lr" keeps "stay" and drops "visit";
// filtering by caseId returns the records without the care context itself.
it.each<[Parameters<typeof buildCollectionItems>[2], string]>([
  [{}, 'visit lab-a lab-b stay scan undated'],
  [{ order: 'asc' }, 'scan stay lab-a lab-b visit undated'],
  [{ sortBy: 'createdAt', limit: 3 }, 'visit lab-a stay'],
  [{ filter: { documentType: ['lr'] } }, 'lab-a lab-b stay'],
  [{ filter: { caseId: 'stay' } }, 'lab-a lab-b'],
  [{ filter: { itemTypes: ['case'], caseType: 'op' } }, 'visit'],
  [{ filter: { dateFrom: day(2, 28), dateTo: day(3, 1) } }, 'lab-a lab-b stay'],
  [{ filter: { search: 'chest', tags: ['a', 'b'], updatedAfter: 8 } }, 'scan'],
])('arranges the timeline by %j', (options, expected) => {
  const items = buildCollectionItems(records, cases, options)
  expect(items.map((item) => item.id).join(' ')).toBe(expected)
})

it('keeps the day of a record that is dated at midnight UTC', () => {
  // Midnight UTC on 5 March is 19:00 on 4 March in New York, so taking the local date of that
  // instant would lose a day.
  vi.stubEnv('TZ', 'America/New_York')
  onTestFinished(() => void vi.unstubAllEnvs())
  expect(toEpochMs(Date.UTC(2026, 2, 5) / 1000)).toBe(new Date(2026, 2, 5).getTime())
})

it('lists the matching records of a care context, and groups by local month', () => {
  const filtered = buildCollectionItems(records, cases, { filter: { documentType: ['lr'] } })
  // The matches keep the input order, not that of the timeline.
  expect(filtered.at(-1)).toMatchObject({ matchedRecordIds: ['lab-b', 'lab-a'] })
  const groups = groupCollectionByMonth(buildCollectionItems(records, cases, {}))
  expect(groups.map(({ key, items }) => `${key}: ${items.length}`)).toEqual([
    '2025-04: 1',
    '2025-03: 2',
    '2025-02: 1',
    '2025-01: 1',
    'unknown: 1',
  ])
})

it('returns the cached groups first, and makes no request for a local regrouping', async () => {
  const { client, services } = await setUpRecords()
  const onStale = vi.fn()
  const groups = await client.groupCollectionItems({ ...ravi, onStale })
  // One call with one empty list: nothing is cached yet.
  expect(onStale.mock.calls).toEqual([[[]]])
  expect(groups.flatMap((group) => group.items)).toHaveLength(13)

  const before = services.log.length
  expect(await client.groupCollectionItems({ ...ravi, localOnly: true })).toHaveLength(groups.length)
  const byType = await client.groupDocuments({ ...ravi, groupBy: 'documentType' })
  expect(byType.find((group) => group.label === 'LR')?.records).toHaveLength(5)
  expect(services.log).toHaveLength(before)
})
