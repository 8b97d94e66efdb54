/*
 * Draws a searchable list of options inside a cmdk Command. The typed text is kept in local state,
 * and each render filters `options` by name and asks the caller's predicates which items are
 * ticked or disabled. Picking an item hands the whole option to `onSelect`; the selection itself
 * belongs to the caller, so the tick moves only when new props arrive.
 */
import { Command } from 'cmdk'
import { Check } from 'lucide-react'
import { useState } from 'react'
import { cn } from './cn'
import { CommandSearch } from './command-search'
import { menuItem } from './overlay'

interface SearchableOptionsProps<T> {
  options: readonly T[]
  label: string
  searchPlaceholder: string
  emptyMessage: string
  /** The id of the option that is highlighted first. */
  defaultValue?: string | undefined
  isSelected: (option: T) => boolean
  isDisabled?: (option: T) => boolean
  onSelect: (option: T) => void
  className: string
}

/** The list of a select, below its search. Goes into the select's popover. */
export function SearchableOptions<T extends { id: string; name: string }>({
  options,
  label,
  searchPlaceholder,
  emptyMessage,
  defaultValue,
  isSelected,
  isDisabled = () => false,
  onSelect,
  className,
}: SearchableOptionsProps<T>) {
  // Belongs to this mount, so a caller that unmounts the list gets an empty search the next time.
  const [search, setSearch] = useState('')
  // The only filter, as cmdk's own is switched off below. Keeps the order of `options`; an empty
  // search matches everything, and "HIN" finds "Hindi". Spaces count, as the text isn't trimmed.
  const found = options.filter((option) => option.name.toLowerCase().includes(search.toLowerCase()))
  return (
    <Command shouldFilter={false} label={label} {...(defaultValue && { defaultValue })}>
      <CommandSearch value={search} onValueChange={setSearch} placeholder={searchPlaceholder} />
      {found.length === 0 && (
        <p role="status" className="px-3 py-5 text-center text-ink-soft">
          {emptyMessage}
        </p>
      )}
      <Command.List
        className={cn('overflow-y-auto overscroll-contain p-1', className)}
        hidden={found.length === 0}
      >
        {found.map((option) => (
          <Command.Item
            key={option.id}
            value={option.id}
            disabled={isDisabled(option)}
            onSelect={() => onSelect(option)}
            className={cn(menuItem, 'pr-8 aria-selected:bg-ink/10')}
          >
            {option.name}
            {isSelected(option) && <Check aria-label="Selected" className="absolute right-2 text-primary" />}
          </Command.Item>
        ))}
      </Command.List>
    </Command>
  )
}
