import { Command } from 'cmdk'
import { ChevronDown } from 'lucide-react'
import { useState } from 'react'
import { cn } from './cn'
import { CommandOption } from './command-option'
import { CommandSearch } from './command-search'
import { controlLook } from './control'
import { Popover, PopoverContent, PopoverTrigger } from './popover'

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
  const [search, setSearch] = useState('')
  const chosen = options.find((option) => option.id === value)
  const found = options.filter((option) => option.name.toLowerCase().includes(search.toLowerCase()))

  const changeOpen = (isOpen: boolean) => {
    setOpen(isOpen)
    setSearch('')
  }
  const choose = (optionId: string) => {
    onSelectionChange(optionId)
    changeOpen(false)
  }

  return (
    <Popover open={open} onOpenChange={changeOpen}>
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
        <Command shouldFilter={false} label={placeholder} {...(value && { defaultValue: value })}>
          <CommandSearch value={search} onValueChange={setSearch} placeholder={searchPlaceholder} />
          {found.length === 0 && <p className="px-3 py-5 text-center text-ink-soft">{emptyMessage}</p>}
          <Command.List
            className="max-h-40 overflow-y-auto overscroll-contain p-1"
            hidden={found.length === 0}
          >
            {found.map((option) => (
              <CommandOption
                key={option.id}
                value={option.id}
                isSelected={option === chosen}
                onSelect={() => choose(option.id)}
              >
                {option.name}
              </CommandOption>
            ))}
          </Command.List>
        </Command>
      </PopoverContent>
    </Popover>
  )
}
