import { useEffect, useEffectEvent, useRef } from 'react'
import { useRecordsStore, useSdk } from '../../kit'
import { buildSidebarRows, type SidebarRow } from '../sidebar/rows'

const hasRecords = (row: SidebarRow) => row.kind === 'record' || row.recordCount > 0

/**
 * Calls `open` with the sidebar's first row as soon as there is one, unless that has no records, and again if the service
 * has a newer one than the cache. Doesn't wait for the pointer to rest: it may be on its way to the record.
 */
export function useAutoOpen(open: (first: SidebarRow) => void): void {
  const { labelOf, linkedPatientIds } = useSdk()
  const groups = useRecordsStore(({ collection }) => collection.groups)
  const status = useRecordsStore(({ records, collection }) =>
    records.ids.length > 0 && groups.length > 0 ? collection.status : 'idle',
  )
  const openedId = useRef<string>(undefined)
  const isDone = useRef(false)
  const openFirst = useEffectEvent((shown: typeof groups) => {
    const rows = buildSidebarRows(shown, labelOf)
    // Above a new record there may be a care context without records
    const first = openedId.current ? rows.find(hasRecords) : rows[0]
    if (!first || !hasRecords(first) || first.id === openedId.current) return
    openedId.current = first.id
    open(first)
  })
  useEffect(() => {
    isDone.current = false
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- known later than the patient's own records, they may have the newest
  }, [linkedPatientIds])
  useEffect(() => {
    if (isDone.current || status === 'idle' || status === 'loading') return
    isDone.current = status !== 'stale'
    openFirst(groups)
  }, [status, groups])
}
