/*
 * Filters the loaded sessions by status group and puts them in the chosen order. It works on
 * whatever has been loaded and requests nothing itself. The ticked groups and the order are local
 * state, and the list, the counts and the checkboxes are derived from them together. Sessions that
 * the store knows to be finished count as successful, whatever the list said when it was fetched.
 */
import { useMemo, useState } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { useAppStore } from '@/core/store'
import type { FilterGroup } from '../controls/filter-popover'
import { sessionStatusDisplay } from '../controls/session-status'
import type { PastSessionItem } from './transaction-history'

/**
 * The first status of a group also picks its icon, so no group may be empty and the order within
 * it matters.
 */
const GROUPS = [
  { key: 'in_progress', label: 'In Progress', statuses: ['in-progress'] },
  { key: 'published', label: 'Completed', statuses: ['success'] },
  { key: 'error', label: 'Error', statuses: ['system_failure', 'request_failure', 'cancelled'] },
]
const ALL_KEYS = GROUPS.map(({ key }) => key)

export type SortDirection = 'asc' | 'desc'
export type SessionFilters = ReturnType<typeof useSessionFilters>

/** The status filter and the order of the loaded sessions. */
export function useSessionFilters(sessions: PastSessionItem[]) {
  const [ticked, setTicked] = useState(ALL_KEYS)
  const [sortOrder, toggleSortOrder] = useState<SortDirection>('desc')
  // Comparing lengths works because a key is never ticked twice: the toggle removes one that is
  // present.
  const isFilterActive = ticked.length < GROUPS.length
  // The list may have been loaded while the service still worked on them
  const finishedIds = useAppStore(
    useShallow(({ sessionV2ContentById: known }) =>
      Object.keys(known).filter((id) => known[id]!.phase === 'output'),
    ),
  )

  // The finished ids are compared by content, so unrelated store changes keep the same array and
  // don't repeat this work. Counts cover all the sessions passed in, not just those in ticked
  // groups.
  const derived = useMemo(() => {
    const withStatus = (statuses: string[]) =>
      sessions.filter(({ txn_id, processing_status }) =>
        statuses.includes(finishedIds.includes(txn_id) ? 'success' : processing_status),
      )
    const shownStatuses = GROUPS.flatMap(({ key, statuses }) => (ticked.includes(key) ? statuses : []))
    // With all groups ticked the list passes through whole, including statuses that belong to no
    // group. Unticking one group hides those too. The ascending order is made on a copy, which
    // leaves the caller's array as it was.
    const kept = isFilterActive ? withStatus(shownStatuses) : sessions
    return {
      filteredSessions: sortOrder === 'asc' ? kept.toReversed() : kept,
      filterGroupsWithCounts: GROUPS.map(({ key, label, statuses }): FilterGroup => ({
        key,
        label,
        icon: sessionStatusDisplay({ processingStatus: statuses[0]! }).icon,
        count: withStatus(statuses).length,
        checked: ticked.includes(key),
      })),
    }
  }, [sessions, finishedIds, ticked, isFilterActive, sortOrder])

  return {
    ...derived,
    isFilterActive,
    matchesNothing: ticked.length === 0,
    sortOrder,
    toggleSortOrder,
    // Unticking the last group is allowed and leaves an empty list, which matchesNothing reports
    // so that paging can stop.
    toggleFilterGroup: (key: string) =>
      setTicked(ticked.includes(key) ? ticked.filter((other) => other !== key) : [...ticked, key]),
    clearFilters: () => setTicked(ALL_KEYS),
  }
}
