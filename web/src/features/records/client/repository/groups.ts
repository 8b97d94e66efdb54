/*
 * Arranges records or timeline items under headings, by calendar period or by document type. Both
 * exported listings fetch their members first and pass them to groupInOrder, by way of
 * groupByPeriod for dates. Nothing is sorted here: the order of groups and of their members is
 * that of the fetched list.
 */
import { localDayText } from '@common/local-day.ts'
import type { MedicalRecord, PatientScope } from '../types'
import { listCollectionItems, toEpochMs, type CollectionItem, type CollectionOptions } from './collections'
import { listLocalDocuments } from './record-lists'
import type { RecordsRepository } from './repository'

interface Heading {
  key: string
  label: string
}

export interface CollectionGroup extends Heading {
  items: CollectionItem[]
}

export interface RecordGroup extends Heading {
  records: MedicalRecord[]
}

type Period = 'day' | 'month' | 'year'

interface GroupDocumentsOptions extends PatientScope {
  groupBy: 'documentType' | 'date'
  dateFormat?: Period
  dateField?: 'documentDate' | 'createdAt'
  sortBy?: 'updatedAt' | 'createdAt'
  filter?: { fileType?: string; caseId?: string; documentType?: string }
}

const UNKNOWN = 'unknown'

/**
 * keyLength cuts the local day text to the period: 2024-03-09 is kept whole for a day, and becomes
 * 2024-03 for a month and 2024 for a year.
 */
const periods: Record<Period, { keyLength: number; format: Intl.DateTimeFormatOptions }> = {
  day: { keyLength: 10, format: { day: 'numeric', month: 'short', year: 'numeric' } },
  month: { keyLength: 7, format: { month: 'long', year: 'numeric' } },
  year: { keyLength: 4, format: { year: 'numeric' } },
}

/**
 * Groups in the order of their first members. Labels are computed once per group: formatting dates is slow.
 */
function groupInOrder<T>(members: T[], keyOf: (member: T) => string, labelOf: (first: T) => string) {
  // A Map iterates in insertion order, which is what keeps groups in the order of their first
  // members.
  const groups = new Map<string, Heading & { members: T[] }>()
  for (const member of members) {
    const key = keyOf(member)
    if (!groups.has(key)) groups.set(key, { key, label: labelOf(member), members: [] })
    groups.get(key)!.members.push(member)
  }
  return [...groups.values()]
}

/** Key and label both follow the local calendar, so that no group holds two months. */
function groupByPeriod<T>(members: T[], period: Period, timeOf: (member: T) => number | null) {
  const { keyLength, format } = periods[period]
  const formatter = new Intl.DateTimeFormat(undefined, format)
  return groupInOrder(
    members,
    (member) => {
      // Members without a time share one key, so they form a single group instead of failing in
      // the date conversion.
      const time = timeOf(member)
      return time === null ? UNKNOWN : localDayText(new Date(time)).slice(0, keyLength)
    },
    (member) => {
      const time = timeOf(member)
      return time === null ? 'Unknown date' : formatter.format(time)
    },
  )
}

export const groupCollectionByMonth = (items: CollectionItem[]): CollectionGroup[] =>
  groupByPeriod(items, 'month', (item) => item.date).map(({ members, ...heading }) => ({
    ...heading,
    items: members,
  }))

export async function groupCollectionItems(
  repo: RecordsRepository,
  { onStale, ...options }: CollectionOptions<CollectionGroup[]>,
): Promise<CollectionGroup[]> {
  // onStale is taken out of the options because it expects groups. It is wrapped only when
  // present, so an absent callback stays absent.
  const items = await listCollectionItems(repo, {
    ...options,
    onStale: onStale && ((stale) => onStale(groupCollectionByMonth(stale))),
  })
  return groupCollectionByMonth(items)
}

/** The cached records by type or by date. */
export async function groupDocuments(
  repo: RecordsRepository,
  { groupBy, dateFormat = 'month', dateField = 'documentDate', ...listing }: GroupDocumentsOptions,
): Promise<RecordGroup[]> {
  // Reads the cache only, so grouping makes no request and shows what the last sync stored.
  const records = await listLocalDocuments(repo, listing)
  // A missing or empty type falls into the unknown group, whose label becomes "UNKNOWN".
  const typeOf = (record: MedicalRecord) => record.document_type || UNKNOWN
  const groups =
    groupBy === 'documentType'
      ? groupInOrder(records, typeOf, (record) => typeOf(record).toUpperCase())
      : groupByPeriod(records, dateFormat, (record) =>
          toEpochMs(dateField === 'documentDate' ? record.metadata?.document_date : record.upload_date),
        )
  return groups.map(({ members, ...heading }) => ({ ...heading, records: members }))
}
