/*
 * Renders a popover with a checkbox for each filter group and, if wanted, a button that clears
 * them. It keeps no selection of its own: it reports the key of a toggled group, and the owner
 * passes the new state back in.
 */
import { ListFilter } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button, Checkbox } from '@/core/ui'
import { ToolPopover, toolRow } from './tool-popover'

export interface FilterGroup {
  /**
   * Identifies the group for React and in onToggleFilterGroup, so it must be unique within the
   * list.
   */
  key: string
  label: string
  checked: boolean
  icon?: ReactNode
  /**
   * Zero is shown as 0; without a count, the place stays empty.
   */
  count?: number
}

interface QueueFilterPopoverProps {
  label: string
  filterGroups: FilterGroup[]
  /**
   * Not derived from the checkboxes: the owner decides which selection counts as filtered.
   */
  isFilterActive: boolean
  onToggleFilterGroup: (key: string) => void
  onClearFilters?: () => void
}

/** Selects the queues, or the session statuses, that a list shows. */
export function QueueFilterPopover(props: QueueFilterPopoverProps) {
  // Without groups there is no button either, rather than one that opens an empty popover.
  if (props.filterGroups.length === 0) return null
  return (
    <ToolPopover label={props.label} icon={<ListFilter />} isActive={props.isFilterActive} className="w-52">
      {() => (
        <>
          <div className="max-h-64 overflow-y-auto">
            {props.filterGroups.map(({ key, label, checked, icon, count }) => (
              <label key={key} className={toolRow}>
                <Checkbox checked={checked} onCheckedChange={() => props.onToggleFilterGroup(key)} />
                {icon}
                <span className="flex-1 truncate">{label}</span>
                <span className="text-xs text-ink-soft tabular-nums">{count}</span>
              </label>
            ))}
          </div>
          {props.onClearFilters && (
            <div className="-mx-1 mt-1 border-t px-1 pt-1">
              <Button variant="quiet" size="sm" className="w-full" onClick={props.onClearFilters}>
                Clear filters
              </Button>
            </div>
          )}
        </>
      )}
    </ToolPopover>
  )
}
