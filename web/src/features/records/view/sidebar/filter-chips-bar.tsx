/*
 * Shows the applied popover filters as removable chips, beside the record count and a button that
 * clears them. The filters and the actions that change them come from the same store slice, so
 * removing a chip updates the store, and the bar then renders again from the new state. Nothing is
 * drawn while no popover filter is set.
 */
import { X } from 'lucide-react'
import { memo } from 'react'
import { counted } from '@common/counted.ts'
import { Badge, Button } from '@/core/ui'
import { customRangeLabel, presetLabel, Typography, useRecordsStore, useSdk } from '../../kit'
import { hasDateFilter, hasPopoverFilters } from '../state/filters'

/** The applied filters, with the number of records that pass them. */
export const FilterChipsBar = memo(function FilterChipsBar({ count }: { count: number }) {
  const { labelOf } = useSdk()
  const filters = useRecordsStore((state) => state.filters)
  // This return must stay below the hooks, since React needs them to run in the same order on
  // every render.
  if (!hasPopoverFilters(filters)) return null
  // Each chip passes only the fields it changes. The date chip resets both ends and the preset
  // together, so that no range is left behind under "anytime"; a type chip passes the list without
  // its own type.
  const { types, documentDatePreset: preset, documentDateFrom, documentDateTo, applyPopoverFilters } = filters
  return (
    <div className="flex flex-wrap items-center gap-1.5 px-3 pb-2">
      {hasDateFilter(filters) && (
        <Chip
          label={
            preset === 'custom' ? customRangeLabel(documentDateFrom, documentDateTo) : presetLabel(preset)
          }
          onRemove={() =>
            applyPopoverFilters({
              documentDateFrom: null,
              documentDateTo: null,
              documentDatePreset: 'anytime',
            })
          }
        />
      )}
      {types.map((type) => (
        <Chip
          key={type}
          label={labelOf(type)}
          onRemove={() => applyPopoverFilters({ types: types.filter((other) => other !== type) })}
        />
      ))}
      <span className="ml-auto flex items-center gap-2">
        <Typography variant="hint">{counted(count, 'record')}</Typography>
        <Button variant="link" size="sm" onClick={filters.clearPopoverFilters}>
          Clear
        </Button>
      </span>
    </div>
  )
})

/**
 * The label also goes into the button's accessible name, because the icon has no text to tell one
 * remove button from another.
 */
const Chip = ({ label, onRemove }: { label: string; onRemove: () => void }) => (
  <Badge tone="primary" className="h-6 max-w-full pr-0">
    <span className="truncate">{label}</span>
    <button
      type="button"
      aria-label={`Remove ${label}`}
      className="grid size-5 place-items-center"
      onClick={onRemove}
    >
      <X />
    </button>
  </Badge>
)
