import { useMemo, useState } from 'react'
import type { FilterGroup } from '../controls/filter-popover'
import { sessionStatusDisplay } from '../controls/session-status'
import type { PastSessionItem } from './transaction-history'

const GROUPS = [
  { key: 'in_progress', label: 'In Progress', statuses: ['in-progress'] },
  { key: 'published', label: 'Completed', statuses: ['success'] },
  { key: 'error', label: 'Error', statuses: ['system_failure', 'request_failure', 'cancelled'] },
]
const ALL_KEYS = GROUPS.map(({ key }) => key)

export type SortDirection = 'asc' | 'desc'
export type SessionFilters = ReturnType<typeof useSessionFilters>

const withStatus = (sessions: PastSessionItem[], statuses: string[]) =>
  sessions.filter(({ processing_status }) => statuses.includes(processing_status))

/** The status filter and the order of the loaded sessions. */
export function useSessionFilters(sessions: PastSessionItem[]) {
  const [ticked, setTicked] = useState(ALL_KEYS)
  const [sortOrder, toggleSortOrder] = useState<SortDirection>('desc')
  const isFilterActive = ticked.length < GROUPS.length

  const derived = useMemo(() => {
    const shownStatuses = GROUPS.flatMap(({ key, statuses }) => (ticked.includes(key) ? statuses : []))
    const kept = isFilterActive ? withStatus(sessions, shownStatuses) : sessions
    return {
      filteredSessions: sortOrder === 'asc' ? kept.toReversed() : kept,
      filterGroupsWithCounts: GROUPS.map(({ key, label, statuses }): FilterGroup => ({
        key,
        label,
        icon: sessionStatusDisplay({ processingStatus: statuses[0]! }).icon,
        count: withStatus(sessions, statuses).length,
        checked: ticked.includes(key),
      })),
    }
  }, [sessions, ticked, isFilterActive, sortOrder])

  return {
    ...derived,
    isFilterActive,
    matchesNothing: ticked.length === 0,
    sortOrder,
    toggleSortOrder,
    toggleFilterGroup: (key: string) =>
      setTicked(ticked.includes(key) ? ticked.filter((other) => other !== key) : [...ticked, key]),
    clearFilters: () => setTicked(ALL_KEYS),
  }
}
