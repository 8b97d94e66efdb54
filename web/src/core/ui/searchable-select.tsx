/*
 * Shows the chosen option's name on a button that opens a popover with the searchable list. The
 * caller owns the value, and only the open state is kept here. A pick travels from the list
 * through `choose` to `onSelectionChange` as an id, and the new name appears once the caller
 * passes that id back as `value`.
 */
import { ChevronDown } from 'lucide-react'
import { useState } from 'react'
import { cn } from './cn'
import { controlLook } from './control'
import { Popover, PopoverContent, PopoverTrigger } from './popover'
import { SearchableOptions } from './searchable-options'

interface SearchableSelectProps {
  value: string | undefined
  options: readonly { id: string; name: string }[]
  onSelectionChange: (id: string) => void
  placeholder?: string
  searchPlaceholder?: string
  emptyMessage?: string
  disabled?: boolean
  id?: string
  className?: string
}

/** A searchable select for a long list of options. */
export function SearchableSelect({
  value,
  options,
  onSelectionChange,
  placeholder = 'Select option',
  searchPlaceholder = 'Search...',
  emptyMessage = 'No options available.',
  disabled,
  id,
  className,
}: SearchableSelectProps) {
  const [open, setOpen] = useState(false)
  // Undefined when nothing is chosen or when `value` isn't among the options; the button then
  // shows the faint placeholder. The tick in the list compares by identity with this object, so if
  // two options share an id, only the first is ticked.
  const chosen = options.find((option) => option.id === value)
  // Also runs when the current option is picked again. The popover is controlled, so it has to be
  // closed here.
  const choose = ({ id: chosenId }: { id: string }) => {
    onSelectionChange(chosenId)
    setOpen(false)
  }

  return (
    <Popover open={open} onOpenChange={setOpen}>
      <PopoverTrigger
        id={id}
        disabled={disabled}
        className={cn(controlLook, 'flex h-9 items-center justify-between gap-2 text-left', className)}
      >
        <span className={cn('truncate', !chosen && 'text-ink-faint')}>{chosen?.name ?? placeholder}</span>
        <ChevronDown aria-hidden className="size-4 shrink-0 text-ink-faint" />
      </PopoverTrigger>
      <PopoverContent
        aria-label={placeholder}
        align="start"
        className="w-(--radix-popover-trigger-width) min-w-60 p-0"
      >
        <SearchableOptions
          options={options}
          label={placeholder}
          searchPlaceholder={searchPlaceholder}
          emptyMessage={emptyMessage}
          defaultValue={value}
          isSelected={(option) => option === chosen}
          onSelect={choose}
          className="max-h-40"
        />
      </PopoverContent>
    </Popover>
  )
}
