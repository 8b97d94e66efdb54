import { PanelLeftClose, PanelLeftOpen, RotateCw } from 'lucide-react'
import { useState } from 'react'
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
  isRefreshing: boolean
  onRefresh: () => void
}

export function RecordsSidebar({ isRefreshing, onRefresh, ...selection }: RecordsSidebarProps) {
  const { rows, matchingRecordCount, search } = useSidebarRows()
  const appliedFilter = useRecordsStore(({ filters }) => filterKey(filters))
  const [isCollapsed, setCollapsed] = useState(false)
  const [isSearchFocused, setSearchFocused] = useState(false)
  const note = search ? counted(rows.length, 'result') : isSearchFocused && 'Search by care context name'

  return (
    <nav
      aria-label="Records"
      className={cn('flex min-h-0 shrink-0 flex-col border-r', !isCollapsed && 'w-72 @max-2xl/records:w-56')}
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
          <SidebarList rows={rows} search={search} query={search + appliedFilter} {...selection} />
        )}
      </div>
    </nav>
  )
}
