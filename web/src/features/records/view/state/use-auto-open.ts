import { useEffect, useEffectEvent, useRef } from 'react'
import { useRecordsStore, useSdk } from '../../kit'
import { buildSidebarRows, type SidebarRow } from '../sidebar/rows'

const hasRecords = (row: SidebarRow) => row.kind === 'record' || row.recordCount > 0

/**
 * Calls `open` with the sidebar's first row as soon as there is one, unless that has no records. Does so again if the
 * service has a newer one than the cache: the report with which the patient comes back from the laboratory. At once, also
 * while the pointer moves: it may be on its way to the button that copies the record.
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
    // Above the new report there may be today's visit, which has no records yet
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
