import { useMemo } from 'react'
import { useRecordsStore, useSdk } from '../../kit'
import { buildSidebarRows, searchCollectionGroups, splitCollectionItems } from './rows'

/** All rows that pass the filter and the search. The count includes the records inside care contexts. */
export function useSidebarRows() {
  const { labelOf } = useSdk()
  const groups = useRecordsStore(({ collection }) => collection.groups)
  const records = useRecordsStore(({ records: { byId } }) => byId)
  const search = useRecordsStore(({ filters }) => filters.search.trim())
  return useMemo(() => {
    const found = searchCollectionGroups(groups, search, labelOf)
    const matchingRecordCount = splitCollectionItems(found).records.length
    const totals = new Map<string, number>()
    for (const { cases } of records.values())
      for (const id of new Set(cases)) totals.set(id, (totals.get(id) ?? 0) + 1)
    // The found groups lack the records that don't match.
    const rows = buildSidebarRows(found, labelOf).map((row) =>
      row.kind === 'case' ? { ...row, recordCount: Math.max(row.recordCount, totals.get(row.id) ?? 0) } : row,
    )
    return { rows, matchingRecordCount, search }
  }, [groups, records, search, labelOf])
}
