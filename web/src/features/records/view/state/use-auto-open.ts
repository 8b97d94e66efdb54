import { useEffect, useEffectEvent, useRef } from 'react'
import { useRecordsStore, useSdk } from '../../kit'
import { buildSidebarRows, type SidebarRow } from '../sidebar/rows'

/** Calls `open` with the sidebar's first row, once, as soon as there is one. */
export function useAutoOpen(open: (first: SidebarRow) => void): void {
  const { store, labelOf } = useSdk()
  const isReady = useRecordsStore(
    ({ records, collection: { groups, status } }) =>
      records.ids.length > 0 && groups.length > 0 && status !== 'idle' && status !== 'loading',
  )
  const hasOpened = useRef(false)
  const openFirst = useEffectEvent(() => {
    const [first] = buildSidebarRows(store.getState().collection.groups, labelOf)
    if (first) open(first)
  })
  useEffect(() => {
    if (!isReady || hasOpened.current) return
    hasOpened.current = true
    openFirst()
  }, [isReady])
}
