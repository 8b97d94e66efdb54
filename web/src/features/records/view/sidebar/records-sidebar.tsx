/*
 * Lays out the records sidebar: search, filter and refresh controls on top, then a hint line, the
 * filter chips and the rows. useSidebarRows supplies the rows, the count and the search text, and
 * the selection props pass through to SidebarList. The sidebar keeps only its own collapsed and
 * focus state. Choosing something in the list also folds the sidebar away in the narrow layout,
 * where it would cover the record.
 */
import { PanelLeftClose, PanelLeftOpen, RotateCw } from 'lucide-react'
import { useCallback, useState } from 'react'
import { counted } from '@common/counted.ts'
import { cn } from '@/core/ui'
import { IconButton, Typography, useRecordsStore } from '../../kit'
import { filterKey } from '../state/filters'
import { FilterChipsBar } from './filter-chips-bar'
import { FilterPopover } from './filter-popover'
import { NoRows } from './no-rows'
import { SidebarList, type SidebarSelection } from './sidebar-list'
import { SidebarSearchInput } from './sidebar-search-input'
import { useSidebarRows } from './use-sidebar-rows'

interface RecordsSidebarProps extends SidebarSelection {
  /** There is no room for a record beside the list. The list opens over the record, until one is chosen. */
  isNarrow: boolean
  /**
   * While true, the refresh icon spins and clicks do nothing. The button is not disabled, so it
   * can keep the keyboard focus.
   */
  isRefreshing: boolean
  onRefresh: () => void
}

export function RecordsSidebar({ isNarrow, isRefreshing, onRefresh, ...selection }: RecordsSidebarProps) {
  const { rows, matchingRecordCount, search } = useSidebarRows()
  // Joined to the search text to form the list's query, so a change of either one starts the list
  // again from the top.
  const appliedFilter = useRecordsStore(({ filters }) => filterKey(filters))
  // Each layout has its own collapsed state: beside the record the list starts open, over it
  // closed. Changing the width therefore does not lose the choice made for the other layout.
  const [isCollapsedBeside, setCollapsedBeside] = useState(false)
  const [isCollapsedOver, setCollapsedOver] = useState(true)
  const [isCollapsed, setCollapsed] = isNarrow
    ? [isCollapsedOver, setCollapsedOver]
    : [isCollapsedBeside, setCollapsedBeside]
  const [isSearchFocused, setSearchFocused] = useState(false)
  // Taken out because the rest object is new on each render; as a dependency it would renew
  // selectCase every time and defeat the memoized rows.
  const { onSelectCase } = selection
  // Called for a record too
  const selectCase = useCallback(
    (caseId: string | null) => {
      // Harmless in the wide layout, which does not read this state.
      setCollapsedOver(true)
      onSelectCase(caseId)
    },
    [onSelectCase],
  )
  // Counts rows, so a care context is one result however many records it has; the chips bar gets
  // the record count instead. With neither a search nor focus the value is false, and the line
  // stays blank.
  const note = search ? counted(rows.length, 'result') : isSearchFocused && 'Search by care context name'

  return (
    <nav
      aria-label="Records"
      className={cn(
        'flex min-h-0 shrink-0 flex-col border-r',
        !isCollapsed && (isNarrow ? 'w-[100cqw]' : 'w-72 @max-2xl/records:w-56'),
      )}
    >
      <div className="flex items-center gap-0.5 p-2">
        {!isCollapsed && (
          <>
            <SidebarSearchInput onFocusChange={setSearchFocused} />
            <FilterPopover />
            <IconButton
              variant="ghost"
              size="sm"
              label="Refresh records"
              icon={<RotateCw className={cn(isRefreshing && 'animate-spin')} />}
              aria-busy={isRefreshing}
              onClick={isRefreshing ? undefined : onRefresh}
            />
          </>
        )}
        <IconButton
          variant="ghost"
          size="sm"
          label={isCollapsed ? 'Expand sidebar' : 'Collapse sidebar'}
          icon={isCollapsed ? <PanelLeftOpen /> : <PanelLeftClose />}
          aria-expanded={!isCollapsed}
          onClick={() => setCollapsed(!isCollapsed)}
        />
      </div>
      <div hidden={isCollapsed} className="flex min-h-0 flex-1 flex-col">
        {/* Its space is reserved, or the rows would move under the pointer as the search box loses the focus. */}
        <Typography variant="hint" role="status" className="-mt-1 h-4 px-3">
          {note}
        </Typography>
        <FilterChipsBar count={matchingRecordCount} />
        {rows.length === 0 ? (
          <NoRows search={search} />
        ) : (
          <SidebarList
            rows={rows}
            search={search}
            query={search + appliedFilter}
            {...selection}
            onSelectCase={selectCase}
          />
        )}
      </div>
    </nav>
  )
}
