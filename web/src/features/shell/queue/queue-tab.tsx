/*
 * Lays out the queue tab of the sidebar: the clinic and doctor pickers, the search bar with its
 * date and filter popovers, a line about the day shown, and the list of appointments. It keeps no
 * state itself. The data and the handlers that change it arrive together in `queue`, while the
 * search text belongs to the caller, so a keystroke goes up through `onSearch` and comes back down
 * to both the search bar and the list.
 */
import { CalendarDays } from 'lucide-react'
import { Button, dateFormat } from '@/core/ui'
import { QueueFilterPopover } from '../controls/filter-popover'
import { ListMessage } from '../controls/list-parts'
import { SidebarSearchBar } from '../controls/sidebar-search-bar'
import { ToolPopover } from '../controls/tool-popover'
import { ClinicDoctorPickers } from './clinic-doctor-pickers'
import { QueueDatePicker } from './queue-date-picker'
import { QueueList } from './queue-list'
import type { SelectedQueue } from './use-selected-queue'

interface QueueTabProps {
  queue: SelectedQueue
  /**
   * Handed on to `QueueList` beside the appointments, which are not filtered by it here.
   */
  searchQuery: string
  onSearch: (text: string) => void
}

/**
 * Made once for all renders. It gives texts such as "Dec 27, 2026".
 */
const dayText = dateFormat('en-US', { month: 'short', day: 'numeric', year: 'numeric' })

export function QueueTab({ queue, searchQuery, onSearch }: QueueTabProps) {
  return (
    <>
      <ClinicDoctorPickers />
      <SidebarSearchBar
        value={searchQuery}
        onChange={onSearch}
        placeholder="Search queue"
        onRefresh={queue.refresh}
      >
        <ToolPopover label="View queue for other dates" icon={<CalendarDays />} isActive={!queue.isToday}>
          {(close) => (
            <QueueDatePicker
              selectedDate={queue.day}
              onDateChange={(day) => {
                // Picking a day also ends the picking: the popover stays open until `close` is
                // called, so both calls belong in this handler.
                queue.changeDay(day)
                close()
              }}
            />
          )}
        </ToolPopover>
        <QueueFilterPopover
          label="Choose queues"
          filterGroups={queue.filterGroups}
          isFilterActive={queue.isFilterActive}
          onToggleFilterGroup={queue.toggleQueue}
        />
      </SidebarSearchBar>
      {queue.isToday ? (
        <p className="-mb-1 px-3.5 text-xs font-medium text-ink-faint">Today's queue</p>
      ) : (
        <div className="mx-3 rounded-md bg-warning-soft px-2 py-1.5 text-xs text-warning-strong">
          <p>Viewing queue for {dayText(queue.day)}</p>
          {queue.hidesEndedVisits && <p>Ended visits are hidden. Use the filter to see them.</p>}
          <Button variant="link" size="sm" onClick={queue.showToday}>
            Show today's queue
          </Button>
        </div>
      )}
      {queue.isUnsupported ? (
        <ListMessage>This queue isn't supported here. Pick another queue to see appointments.</ListMessage>
      ) : (
        <QueueList
          appointments={queue.appointments}
          loading={queue.loading}
          error={queue.error}
          isDoctorSelected={queue.isDoctorSelected}
          searchQuery={searchQuery}
          onRetry={() => void queue.refresh()}
        />
      )}
    </>
  )
}
