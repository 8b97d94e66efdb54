// Converts the store's collection to the sidebar's rows.
import { dateFormat } from '@/core/ui'
import type { CollectionGroup, CollectionItem } from '../../client'

type LabelOf = (typeCode: string) => string
type RecordItem = Extract<CollectionItem, { type: 'record' }>
type CaseItem = Extract<CollectionItem, { type: 'case' }>

interface RowFields {
  /**
   * A record id or a care context id, depending on the kind.
   */
  id: string
  /** Epoch milliseconds. */
  date: number | null
  /** Epoch seconds, of the last record. */
  uploadedAt: number
  title: string
  /** A record's document type, or a care context's visit type. */
  typeCode: string
}

/**
 * The kind tells the two shapes apart. A matchCount is set only for a care context that a search
 * found through its records, not by its name.
 */
export type SidebarRow =
  | (RowFields & { kind: 'record'; isSmart: boolean; source: string | undefined })
  | (RowFields & { kind: 'case'; recordCount: number; matchCount: number | undefined })

export interface MonthGroup {
  key: string
  label: string
  rows: SidebarRow[]
}

export function splitCollectionItems(groups: readonly CollectionGroup[]) {
  const items = groups.flatMap((group) => group.items)
  return {
    records: items.filter((item) => item.type === 'record'),
    cases: items.filter((item) => item.type === 'case'),
  }
}

/**
 * Uses || so that an empty title also falls through to the display name.
 */
const caseName = (item: CaseItem) => item.title || item.data.item?.display_name || ''
const casesOf = (record: RecordItem) => record.data.cases ?? []
/**
 * A record without an upload date counts as 0, and so comes last among records of the same date.
 */
const uploadTimeOf = ({ data }: Pick<RecordItem, 'data'>) => data.upload_date ?? 0

/**
 * Indexes records by care context id. A record in several contexts appears under each of them, and
 * the Set keeps an id listed twice from adding it twice. Ids without a matching care context get
 * an entry too.
 */
function byCase(records: RecordItem[]): Map<string, RecordItem[]> {
  const members = new Map<string, RecordItem[]>()
  for (const record of records)
    for (const caseId of new Set(casesOf(record))) {
      if (!members.has(caseId)) members.set(caseId, [])
      members.get(caseId)!.push(record)
    }
  return members
}

/** A care context found by its name keeps all its records; one found through some of its records keeps those. */
export function searchCollectionGroups(
  groups: readonly CollectionGroup[],
  search: string,
  labelOf: LabelOf,
): readonly CollectionGroup[] {
  const query = search.trim().toLowerCase()
  // A blank search returns the same array, not a copy.
  if (!query) return groups
  const matches = (...texts: string[]) => texts.some((text) => text.toLowerCase().includes(query))
  const { records, cases } = splitCollectionItems(groups)
  // Searches the title, the type label and the tags, so a record can be found by the name of its
  // type even when it has no title.
  const foundRecords = records.filter(({ data: { metadata, document_type = '' } }) =>
    matches(metadata?.title ?? '', labelOf(document_type), ...(metadata?.tags ?? [])),
  )
  const foundCases = cases.filter((item) => matches(caseName(item)))
  // Holds the item objects themselves, so keep can look them up without mixing up record ids and
  // care context ids.
  const found = new Set<CollectionItem>([...foundRecords, ...foundCases])
  const foundCaseIds = new Set(foundCases.map(({ id }) => id))
  const foundByCase = byCase(foundRecords)

  function keep(item: CollectionItem): CollectionItem[] {
    if (found.has(item)) return [item]
    // A record that does not match stays if one of its contexts matched by name. For "knee", every
    // record in Knee is kept, whatever its own text says.
    if (item.type === 'record') return casesOf(item).some((id) => foundCaseIds.has(id)) ? [item] : []
    const matchedRecordIds = foundByCase.get(item.id)?.map(({ id }) => id)
    // Copies the item, so the store's collection is not changed. A context with no matching record
    // is dropped.
    return matchedRecordIds ? [{ ...item, matchedRecordIds }] : []
  }
  return groups
    .map((group) => ({ ...group, items: group.items.flatMap(keep) }))
    .filter(({ items }) => items.length > 0)
}

/** The newest first, the undated last. Reports often have a day only, and there may be a second one on the same day. */
function compareItemsByDate(a: RowFields, b: RowFields): number {
  // Also catches two undated rows, for which the subtraction below would give NaN. The id settles
  // what is left, which keeps the order stable between renders.
  if (a.date === b.date) return b.uploadedAt - a.uploadedAt || (a.id < b.id ? -1 : 1)
  // A missing date becomes -Infinity: with a undated and b dated the result is Infinity, so b
  // comes first.
  return (b.date ?? -Infinity) - (a.date ?? -Infinity)
}

/** One row for each care context, and one for each record that belongs to none of them. */
export function buildSidebarRows(groups: readonly CollectionGroup[], labelOf: LabelOf): SidebarRow[] {
  const { records, cases } = splitCollectionItems(groups)
  const members = byCase(records)
  // Only contexts in the given groups count. After a search these are the ones kept, which decides
  // below whether a record stands alone.
  const caseIds = new Set(cases.map(({ id }) => id))

  const caseRows = cases.map((item): SidebarRow => {
    const own = members.get(item.id) ?? []
    // flatMap drops null dates, because an empty array adds nothing.
    const dates = own.flatMap(({ date }) => date ?? [])
    // The newest member dates the row: records of March 3 and March 9 place it at March 9. Without
    // dated members the context's own date is used, and the leading 0 keeps uploadedAt from being
    // -Infinity when there are none.
    return {
      kind: 'case',
      id: item.id,
      date: dates.length > 0 ? Math.max(...dates) : item.date,
      uploadedAt: Math.max(0, ...own.map(uploadTimeOf)),
      title: caseName(item) || 'Untitled case',
      typeCode: item.data.item?.type ?? '',
      recordCount: own.length,
      matchCount: item.matchedRecordIds?.length,
    }
  })
  // A record that names only contexts absent from the groups still gets a row of its own, or it
  // would vanish from the sidebar.
  const recordRows = records
    .filter((record) => !casesOf(record).some((id) => caseIds.has(id)))
    .map(({ id, date, data }): SidebarRow => {
      const { document_type: typeCode = '', is_smart: isSmart = false, source } = data
      const uploadedAt = uploadTimeOf({ data })
      return { kind: 'record', id, date, uploadedAt, title: labelOf(typeCode), typeCode, isSmart, source }
    })
  return [...caseRows, ...recordRows].sort(compareItemsByDate)
}

const monthFormat = dateFormat('en-US', { month: 'long', year: 'numeric' })

/**
 * Expects rows already sorted. The Map keeps insertion order, so months appear in the order of
 * their first row, and the undated group ends up last.
 */
export function groupRowsByMonth(rows: readonly SidebarRow[]): MonthGroup[] {
  const months = new Map<string, MonthGroup>()
  for (const row of rows) {
    // Tests for null, since 0 is a valid time.
    const date = row.date === null ? null : new Date(row.date)
    // Uses the local time zone. getMonth counts from 0, so March 2025 gives "2025-3".
    const key = date ? `${date.getFullYear()}-${date.getMonth() + 1}` : 'unknown'
    if (!months.has(key))
      months.set(key, {
        key,
        label: date ? monthFormat(date).toUpperCase() : 'UNKNOWN DATE',
        rows: [],
      })
    months.get(key)!.rows.push(row)
  }
  return [...months.values()]
}
