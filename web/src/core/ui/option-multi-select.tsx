/*
 * Shows a selection as removable badges over a button that opens a searchable list. The caller
 * owns the selection: a pick or a removal sends it a new array, and nothing is stored here. Saved
 * entries are first matched by id to the current options, and the badges, the limit and the arrays
 * sent back all use that refreshed list.
 */
import { ChevronDown, X } from 'lucide-react'
import { cn } from './cn'
import { controlLook } from './control'
import { Popover, PopoverAnchor, PopoverContent, PopoverTrigger } from './popover'
import { SearchableOptions } from './searchable-options'

interface MultiSelectOption {
  id: string
  name: string
}

interface OptionMultiSelectProps<T extends MultiSelectOption> {
  options: readonly T[]
  selected: readonly T[]
  /** Called with the whole new selection. */
  onSelectionChange: (selected: T[]) => void
  placeholder?: string
  maxSelections?: number
  emptyMessage?: string
  disabled?: boolean
  searchPlaceholder?: string
  id?: string
}

/** A searchable multi-select. */
export function OptionMultiSelect<T extends MultiSelectOption>({
  options,
  selected: saved,
  onSelectionChange,
  placeholder = 'Select items...',
  maxSelections = Infinity,
  emptyMessage = 'No options available.',
  disabled = false,
  searchPlaceholder = 'Search...',
  id,
}: OptionMultiSelectProps<T>) {
  // An option may have been renamed since it was selected.
  const selected = saved.map((one) => options.find((option) => option.id === one.id) ?? one)
  // Compares ids, because a saved entry and its option may be different objects.
  const isSelected = (option: T) => selected.some((one) => one.id === option.id)
  // A saved selection may already exceed the limit, hence the >=. With a limit of 2 and three
  // saved, two must be removed before another can be added.
  const isFull = selected.length >= maxSelections
  const remove = (option: T) => onSelectionChange(selected.filter((one) => one.id !== option.id))
  // Removal is tried first, so a full selection can still be reduced. The list follows the same
  // rule and disables only the options that are not selected.
  const toggle = (option: T) => {
    if (isSelected(option)) remove(option)
    else if (!isFull) onSelectionChange([...selected, option])
  }

  // The badge layer ignores the pointer, so a click between the badges reaches the trigger behind
  // it, and only the remove buttons take clicks back. The layer also stays in the normal flow: as
  // badges wrap it grows, and the absolutely positioned trigger fills the same box.
  return (
    <Popover>
      <PopoverAnchor asChild>
        <div className="relative">
          {/* The trigger is behind the badges, because their remove buttons can't be nested in it. */}
          <PopoverTrigger
            id={id}
            disabled={disabled}
            aria-label={selected.map((option) => option.name).join(', ') || placeholder}
            className={cn(controlLook, 'absolute inset-0')}
          />
          <div className="pointer-events-none relative flex min-h-9 flex-wrap items-center gap-1 py-1 pr-9 pl-1.75">
            {selected.length === 0 && <span className="px-1.5 text-ink-faint">{placeholder}</span>}
            {selected.map((option) => (
              <span
                key={option.id}
                className="inline-flex h-6 max-w-full items-center gap-0.5 rounded-sm border bg-sunken pl-2 text-xs font-medium last:mr-0"
              >
                <span className="truncate">{option.name}</span>
                {disabled ? (
                  <span className="w-1.5 shrink-0" />
                ) : (
                  <button
                    type="button"
                    aria-label={`Remove ${option.name}`}
                    className="pointer-events-auto grid size-5 shrink-0 place-items-center rounded-xs text-ink-faint hover:text-ink"
                    onClick={() => remove(option)}
                  >
                    <X className="size-3" />
                  </button>
                )}
              </span>
            ))}
            <ChevronDown aria-hidden className="absolute right-3 size-4 text-ink-faint" />
          </div>
        </div>
      </PopoverAnchor>
      <PopoverContent
        aria-label={placeholder}
        align="start"
        className="w-(--radix-popover-trigger-width) min-w-56 p-0"
      >
        <SearchableOptions
          options={options}
          label={placeholder}
          searchPlaceholder={searchPlaceholder}
          emptyMessage={emptyMessage}
          isSelected={isSelected}
          isDisabled={(option) => isFull && !isSelected(option)}
          onSelect={toggle}
          className="max-h-60"
        />
      </PopoverContent>
    </Popover>
  )
}
