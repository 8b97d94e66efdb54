import { useMemo } from 'react'
import { useRecordsStore, useSdk } from '../../kit'
import { buildSidebarRows, searchCollectionGroups, splitCollectionItems } from './rows'

/** All rows that pass the filter and the search. The count includes the records inside care contexts. */
export function useSidebarRows() {
  const { labelOf } = useSdk()
  const groups = useRecordsStore(({ collection }) => collection.groups)
  const search = useRecordsStore(({ filters }) => filters.search.trim())
  return useMemo(() => {
    const found = searchCollectionGroups(groups, search, labelOf)
    const matchingRecordCount = splitCollectionItems(found).records.length
    return { rows: buildSidebarRows(found, labelOf), matchingRecordCount, search }
  }, [groups, search, labelOf])
}
