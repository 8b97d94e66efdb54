/*
 * Offers a popover form for the date and type filters, and marks its button while such a filter is
 * applied. The form edits a local draft, which toDraft makes from the store's filters and
 * toFilters turns back into filters. Only apply writes to the store, and it then closes the
 * popover through onApplied. Until then the list and the chips keep showing the old filters.
 */
import { ListFilter } from 'lucide-react'
import { memo, useState } from 'react'
import {
  Button,
  cn,
  Popover,
  PopoverClose,
  PopoverContent,
  PopoverTrigger,
  RadioGroup,
  RadioItem,
} from '@/core/ui'
import {
  DATE_PRESETS,
  DateField,
  endOfDay,
  IconButton,
  parseDateText,
  POPOVER_FILTER_DEFAULTS,
  presetToRange,
  toDateText,
  Typography,
  useRecordsStore,
  useSdk,
  type DatePreset,
  type PopoverFilters,
} from '../../kit'
import { hasPopoverFilters } from '../state/filters'
import { TypeMultiSelect } from './type-multi-select'

interface Draft {
  /**
   * The two days count only under "custom". They stay in the draft when another preset is picked,
   * so going back to "custom" brings them back.
   */
  preset: DatePreset
  /** "YYYY-MM-DD", or empty. */
  from: string
  to: string
  types: readonly string[]
}

/**
 * Also the state that "Clear all" puts in the form; the store keeps its filters until "Apply".
 */
const DATE_FILTER_DRAFT_DEFAULTS: Draft = { preset: 'anytime', from: '', to: '', types: [] }

function toDraft({
  documentDatePreset: preset,
  documentDateFrom,
  documentDateTo,
  types,
}: PopoverFilters): Draft {
  // The stored range of a named preset is dropped here, because toFilters works it out again from
  // the preset.
  if (preset !== 'custom') return { ...DATE_FILTER_DRAFT_DEFAULTS, preset, types }
  return { preset, types, from: toDateText(documentDateFrom), to: toDateText(documentDateTo) }
}

function toFilters({ preset, types, ...days }: Draft): PopoverFilters {
  // Stays empty when the text gives no date, and the && below then leaves the range without an
  // end.
  const lastDay = parseDateText(days.to)
  // A custom range includes its last day: "2025-03-01" to "2025-03-01" ends at the end of March 1,
  // so records from later that day still pass.
  const { from, to } =
    preset === 'custom'
      ? { from: parseDateText(days.from), to: lastDay && endOfDay(lastDay) }
      : presetToRange(preset)
  // The defaults come first, so the draft's own fields replace them.
  return {
    ...POPOVER_FILTER_DEFAULTS,
    documentDatePreset: preset,
    documentDateFrom: from,
    documentDateTo: to,
    types,
  }
}

/** The filter button. Changes in its popover take effect only on "Apply". */
export const FilterPopover = memo(function FilterPopover() {
  // Controlled here so that a successful "Apply" can close the popover from inside the form.
  const [isOpen, setOpen] = useState(false)
  const isApplied = useRecordsStore(({ filters }) => hasPopoverFilters(filters))
  return (
    <Popover open={isOpen} onOpenChange={setOpen}>
      <PopoverTrigger asChild>
        <IconButton
          variant="ghost"
          size="sm"
          label="Filter"
          aria-pressed={isOpen}
          className={cn(isApplied && 'bg-primary/10 text-foreground-primary-default')}
          icon={
            <>
              <ListFilter />
              {isApplied && <span className="absolute top-0.5 right-0.5 size-1.5 rounded-full bg-primary" />}
            </>
          }
        />
      </PopoverTrigger>
      <PopoverContent aria-label="Filter" align="start" className="w-72 space-y-3">
        <FilterForm onApplied={() => setOpen(false)} />
      </PopoverContent>
    </Popover>
  )
})

function FilterForm({ onApplied }: { onApplied: () => void }) {
  const { store, documentTypes } = useSdk()
  // Read once, when the form mounts, and without subscribing, so a later change in the store does
  // not overwrite what the user is editing.
  const [draft, setDraft] = useState(() => toDraft(store.getState().filters))
  // Merges into the draft of the current render, so one event should pass all its changes in a
  // single call.
  const change = (fields: Partial<Draft>) => setDraft({ ...draft, ...fields })
  function apply() {
    store.getState().filters.applyPopoverFilters(toFilters(draft))
    onApplied()
  }
  return (
    <>
      <div className="flex items-center justify-between">
        <h3 className="font-semibold">Filter</h3>
        <Button variant="link" size="sm" onClick={() => setDraft(DATE_FILTER_DRAFT_DEFAULTS)}>
          Clear all
        </Button>
      </div>
      <div className="space-y-1.5">
        <Typography variant="eyebrow">Date</Typography>
        <RadioGroup
          name="mr-sv-date-preset"
          aria-label="Date"
          className="grid grid-cols-2 gap-1.5"
          value={draft.preset}
          onValueChange={(preset) => change({ preset: preset as DatePreset })}
        >
          {DATE_PRESETS.map(({ value, label }) => (
            <RadioItem key={value} value={value}>
              {label}
            </RadioItem>
          ))}
        </RadioGroup>
      </div>
      {draft.preset === 'custom' && (
        <div className="grid grid-flow-col grid-cols-2 grid-rows-[auto_auto] gap-x-2 gap-y-1">
          <Typography variant="label">From</Typography>
          <DateField label="From" value={draft.from} max={draft.to} onChange={(from) => change({ from })} />
          <Typography variant="label">To</Typography>
          <DateField label="To" value={draft.to} min={draft.from} onChange={(to) => change({ to })} />
        </div>
      )}
      <div className="space-y-1.5">
        <Typography variant="eyebrow">Type</Typography>
        <TypeMultiSelect
          options={documentTypes}
          value={draft.types}
          onChange={(types) => change({ types })}
        />
      </div>
      <div className="flex justify-end gap-2">
        <PopoverClose asChild>
          <Button variant="outline" size="sm">
            Cancel
          </Button>
        </PopoverClose>
        <Button size="sm" onClick={apply}>
          Apply
        </Button>
      </div>
    </>
  )
}
