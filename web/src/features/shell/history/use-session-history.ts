import { useEffect, useMemo, useState } from 'react'
import { createStore, useStore } from 'zustand'
import { pointerRest } from '@/core/input'
import { onPageReturn } from '@/core/page-return'
import { sessionOf, useAppStore, type SessionPatient } from '@/core/store'
import { useWhenOnline } from '@/features/queue'
import { hasPendingCancel } from '@/features/recording/engine'
import { isRangeSet, isSameRange, type DayRange } from './date-range'
import { fetchTransactionHistory, linkedPatientOf, type PastSessionItem } from './transaction-history'

interface HistoryState {
  allSessions: PastSessionItem[]
  /** How far into the server's list the loaded slices reach. Duplicates make it exceed the number of sessions. */
  offset: number
  /** How many pages are shown beyond the first. */
  currentPage: number
  hasMore: boolean
  loading: boolean
  loadingMore: boolean
  error: string | null
  dateRange: DayRange
  searchQuery: string
}

/** What looks through the list by itself reads this many sessions at most. A date range reaches older ones. */
export const SEARCHED_SESSIONS = 300

const DEFAULT_SIZES = { initialBatchSize: 10, loadMoreBatchSize: 10, pageSize: 10 }

function createHistory({ initialBatchSize, loadMoreBatchSize, pageSize }: typeof DEFAULT_SIZES) {
  const state = createStore<HistoryState>(() => ({
    allSessions: [],
    offset: 0,
    currentPage: 0,
    hasMore: true,
    loading: true,
    loadingMore: false,
    error: null,
    dateRange: {},
    searchQuery: '',
  }))
  const { getState: get, setState: set } = state
  let generation = 0
  let hasReloadFailed = false
  const lastPageOf = (sessions: PastSessionItem[]) => Math.max(0, Math.ceil(sessions.length / pageSize) - 1)

  /** Offset 0 replaces the list. The old entries stay until then, so that a refresh doesn't flash. */
  async function loadSlice(isReload: boolean): Promise<void> {
    const asked = isReload ? ++generation : generation
    const batchSize = isReload ? initialBatchSize : loadMoreBatchSize
    set({ loading: isReload, loadingMore: !isReload, error: null })
    const listed = get().allSessions
    const slice = await fetchTransactionHistory(isReload ? 0 : get().offset, batchSize, get().dateRange)
    // As for the newest below, also when a new session has replaced the current one
    if (isReload && listed.length) await pointerRest()
    if (asked !== generation) return
    // A session that was deleted meanwhile would come back
    if (isReload && get().allSessions !== listed) return loadSlice(true)
    hasReloadFailed = isReload && 'error' in slice
    if ('error' in slice) return set({ error: slice.error, loading: false, loadingMore: false })

    const { allSessions, offset } = isReload ? { allSessions: [], offset: 0 } : get()
    const added = new Map(slice.entries.map((entry) => [entry.txn_id, entry]))
    for (const { txn_id } of allSessions) added.delete(txn_id)
    // The service lists a discarded session until the cancel has reached it.
    for (const txn_id of added.keys()) if (hasPendingCancel(txn_id)) added.delete(txn_id)
    const loaded = [...allSessions, ...added.values()]
    set({
      allSessions: loaded,
      currentPage: isReload ? 0 : Math.min(get().currentPage + 1, lastPageOf(loaded)),
      offset: offset + slice.receivedCount,
      hasMore: slice.receivedCount >= batchSize,
      loading: false,
      loadingMore: false,
    })
  }
  const reload = () => void loadSlice(true)

  /** Adds what another computer has recorded. The older sessions stay, so that the list doesn't move under the doctor. */
  async function loadNewest(): Promise<void> {
    const asked = generation
    const listed = get().allSessions
    const slice = await fetchTransactionHistory(0, initialBatchSize, get().dateRange)
    // The pointer may be on its way to a row, and another would come under the click
    await pointerRest()
    if (asked !== generation || get().loading || 'error' in slice) return
    const { allSessions, offset } = get()
    // A session that was deleted meanwhile would come back
    if (allSessions !== listed) return loadNewest()
    const newest = slice.entries.filter(({ txn_id }) => !hasPendingCancel(txn_id))
    const lastListed = allSessions.findLastIndex(({ txn_id }) => newest.some((one) => one.txn_id === txn_id))
    if (lastListed < 0) return reload()
    const sessions = [...newest, ...allSessions.slice(lastListed + 1)]
    set({ allSessions: sessions, offset: offset + sessions.length - allSessions.length })
  }

  const actions = {
    reload,
    loadNewest,
    goToNextPage: () => {
      const { allSessions, currentPage, hasMore, loading, loadingMore } = get()
      if (currentPage < lastPageOf(allSessions)) set({ currentPage: currentPage + 1 })
      else if (hasMore && !loading && !loadingMore) void loadSlice(false)
    },
    goToPrevPage: () => set({ currentPage: Math.max(0, get().currentPage - 1) }),
    /** Retries the request that failed, if one did. */
    retry: () => {
      if (get().error) void loadSlice(hasReloadFailed)
    },
    refreshSessions: () => {
      set({ searchQuery: '' })
      return loadSlice(true)
    },
    removeSession: (txnId: string) => {
      const { allSessions, offset, currentPage } = get()
      const rest = allSessions.filter(({ txn_id }) => txn_id !== txnId)
      set({
        allSessions: rest,
        offset: offset - (allSessions.length - rest.length),
        currentPage: Math.min(currentPage, lastPageOf(rest)),
      })
    },
    setSearchQuery: (searchQuery: string) => set({ searchQuery }),
    setDateRange: (dateRange: DayRange) => {
      if (isSameRange(dateRange, get().dateRange)) return
      set({ dateRange, allSessions: [], offset: 0, currentPage: 0 })
      reload()
    },
  }
  return { state, actions }
}

export function isFoundBy(searchText: string, patient: SessionPatient | null | undefined): boolean {
  const name = useAppStore.getState().patientsByOid[patient?.oid ?? '']?.username || patient?.username || ''
  return name.toLowerCase().includes(searchText.trim().toLowerCase())
}

export type SessionHistory = ReturnType<typeof useSessionHistory>

/** The doctor's past sessions, a slice at a time. */
export function useSessionHistory(options: Partial<typeof DEFAULT_SIZES> = {}) {
  const sizes = { ...DEFAULT_SIZES, ...options }
  const [{ state, actions }] = useState(() => createHistory(sizes))
  const history = useStore(state)
  useWhenOnline(actions.retry)

  useEffect(() => {
    const { setRefreshPastSessionsCallback } = useAppStore.getState()
    setRefreshPastSessionsCallback(actions.reload)
    actions.reload()
    // The session that stops being the current one must show up among the past ones.
    const unsubscribe = useAppStore.subscribe(({ newSessionId }, before) => {
      if (before.newSessionId && newSessionId !== before.newSessionId) actions.reload()
    })
    const stopWatching = onPageReturn(() => void actions.loadNewest(), true)
    return () => {
      stopWatching()
      unsubscribe()
      setRefreshPastSessionsCallback(null)
    }
  }, [actions])

  const query = history.searchQuery.trim()
  const { allSessions, currentPage } = history
  const filteredSessions = useMemo(
    () =>
      query
        ? allSessions.filter((item) => isFoundBy(query, linkedPatientOf(item, sessionOf(item.txn_id))))
        : allSessions,
    [allSessions, query],
  )
  const totalNum = allSessions.length
  const endNum = Math.min((currentPage + 1) * sizes.pageSize, totalNum)
  const shownPages = useMemo(() => allSessions.slice(0, endNum), [allSessions, endNum])
  return {
    ...history,
    ...actions,
    sessions: query ? filteredSessions : shownPages,
    filteredSessions,
    searchResultsCount: filteredSessions.length,
    totalPages: Math.ceil(totalNum / sizes.pageSize),
    paginationInfo: { startNum: totalNum && currentPage * sizes.pageSize + 1, endNum, totalNum },
    isSearching: query !== '',
    isDateFiltered: isRangeSet(history.dateRange),
    hasPrevPage: !query && currentPage > 0,
    hasNextPage:
      (endNum < totalNum || history.hasMore) &&
      (!query || totalNum < SEARCHED_SESSIONS) &&
      !history.loading &&
      !history.error,
  }
}
