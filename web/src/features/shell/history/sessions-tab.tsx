/*
 * Puts together the sessions tab: the new-session button, search with its date, status and sort
 * tools, and the list itself. The history hook supplies loaded sessions and paging, and the filter
 * hook narrows and orders them. This component decides whether another page may be asked for, and
 * asks by itself while a search or filter has found nothing. Changing the sort order remounts the
 * list.
 */
import { ArrowDown, ArrowUp, ArrowUpDown, Plus } from 'lucide-react'
import { useEffect, useState } from 'react'
import { AnalyticsEventType } from '@/core/enums'
import { recordingSession, useAppStore } from '@/core/store'
import { ButtonWrapper } from '@/core/ui'
import { createSession, isRecordingEndable } from '@/features/recording/engine'
import { QueueFilterPopover } from '../controls/filter-popover'
import { SidebarSearchBar } from '../controls/sidebar-search-bar'
import { ToolChoice, ToolPopover } from '../controls/tool-popover'
import { trackSidebarClick, useOpenPage } from '../sidebar/open-page'
import { PastSessionList } from './past-session-list'
import { DateRangeChip, SessionDateFilter } from './session-date-filter'
import type { SessionFilters, SortDirection } from './use-session-filters'
import { SEARCHED_SESSIONS, type SessionHistory } from './use-session-history'

export function SessionsTab({ history, filters }: { history: SessionHistory; filters: SessionFilters }) {
  const { loadingMore, goToNextPage } = history
  const isOldestFirst = filters.sortOrder === 'asc'
  // Older sessions come in above then, so that a list at its end stays there, and goes on loading
  const isReadFarEnough = isOldestFirst && history.allSessions.length >= SEARCHED_SESSIONS
  // Paging stops when no status is ticked, as no further slice could match. In ascending order it
  // also stops once 300 sessions are loaded, even if the server has more.
  const hasNextPage = history.hasNextPage && !filters.matchesNothing && !isReadFarEnough
  // "No sessions found" would be wrong while older ones may still match.
  const isNarrowed = filters.isFilterActive || history.isSearching
  // An empty result asks for more only while a search or status filter is on. One match is enough
  // to stop, and so is the end of paging.
  const needsMore = hasNextPage && isNarrowed && filters.filteredSessions.length === 0
  // There is no dependency list on purpose: a slice without a match leaves needsMore true, yet the
  // next one must still be requested. The check runs after each render and waits while a slice is
  // loading. A failed request ends the loop, because the history then reports no next page.
  useEffect(() => {
    if (needsMore && !loadingMore) goToNextPage()
  })

  return (
    <>
      <NewSessionButton onClick={() => history.setSearchQuery('')} />
      <SidebarSearchBar
        value={history.searchQuery}
        onChange={history.setSearchQuery}
        placeholder="Search sessions"
        onRefresh={history.refreshSessions}
      >
        <SessionDateFilter dateRange={history.dateRange} onDateRangeChange={history.setDateRange} />
        <QueueFilterPopover
          label="Filter sessions by status"
          filterGroups={filters.filterGroupsWithCounts}
          isFilterActive={filters.isFilterActive}
          onToggleFilterGroup={filters.toggleFilterGroup}
          onClearFilters={filters.clearFilters}
        />
        <SortPopover sortOrder={filters.sortOrder} onSortOrderChange={filters.toggleSortOrder} />
      </SidebarSearchBar>
      {history.isDateFiltered && (
        <DateRangeChip dateRange={history.dateRange} onDateRangeChange={history.setDateRange} />
      )}
      <PastSessionList
        // Each order begins at its top
        key={filters.sortOrder}
        history={history}
        sessions={filters.filteredSessions}
        hasNextPage={hasNextPage}
        isStatusFiltered={filters.isFilterActive}
        isOldestFirst={isOldestFirst}
      />
    </>
  )
}

function NewSessionButton({ onClick }: { onClick: () => void }) {
  const openPage = useOpenPage()
  const [isCreating, setIsCreating] = useState(false)
  // A recording that can still be ended disables the button, so a new session can't be started
  // over it.
  const isLive = useAppStore((state) => isRecordingEndable(recordingSession(state)))
  // The button shows as loading until at least one input language is known.
  const preferencesKnown = useAppStore((state) => state.userLevelPreferences.input_languages.length > 0)
  // Order matters here. The search is cleared and auto-start switched off before the session is
  // created, and creation is started before the page opens but awaited only afterwards.
  const begin = async () => {
    setIsCreating(true)
    trackSidebarClick(AnalyticsEventType.NEW_SESSION)
    onClick()
    useAppStore.getState().setAutoStartRecording(false)
    const creation = createSession({ force: true })
    // The next patient need not wait for the service.
    openPage('/new-session')
    await creation
    setIsCreating(false)
  }
  return (
    <ButtonWrapper
      variant="outline"
      className="mx-3"
      disabled={isLive}
      isLoading={isCreating || !preferencesKnown}
      onClick={() => void begin()}
    >
      <Plus />
      New Session
    </ButtonWrapper>
  )
}

/**
 * The literal types let each order be passed on as a sort direction without a cast.
 */
const SORT_OPTIONS = [
  { order: 'asc', label: 'Time (Ascending)', Icon: ArrowUp },
  { order: 'desc', label: 'Time (Descending)', Icon: ArrowDown },
] as const

/**
 * Ascending counts as active because descending is the default, so the icon marks a departure from
 * it. The popover stays under its own control: choosing an order doesn't call for it to close.
 */
function SortPopover(props: { sortOrder: SortDirection; onSortOrderChange: (order: SortDirection) => void }) {
  return (
    <ToolPopover
      label="Sort sessions"
      icon={<ArrowUpDown />}
      isActive={props.sortOrder === 'asc'}
      className="w-52"
    >
      {() =>
        SORT_OPTIONS.map(({ order, label, Icon }) => (
          <ToolChoice
            key={order}
            isChosen={order === props.sortOrder}
            onClick={() => props.onSortOrderChange(order)}
          >
            <Icon aria-hidden />
            {label}
          </ToolChoice>
        ))
      }
    </ToolPopover>
  )
}
