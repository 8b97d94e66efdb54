/*
 * Lets the doctor search a list of options in a popover and pick one, or go on to enter a custom
 * one. A normal choice is reported immediately and closes the panel. The custom path only notes
 * what to do next, closes the panel, and leaves finishClosing to run it. The caller is responsible
 * for leaving out options that are already taken.
 */
import { Command } from 'cmdk'
import { ChevronsUpDown, Plus, Search } from 'lucide-react'
import { useId, useRef, useState } from 'react'
import { Button, CommandSearch, Popover, PopoverContent, PopoverTrigger } from '@/core/ui'
import type { OnboardingOption } from '../flow'

interface OptionSearchDropdownProps {
  options: OnboardingOption[]
  onAdd: (option: OnboardingOption) => void
  searchPlaceholder: string
  emptyMessage: string
  disabled: boolean
  onSelectOther?: () => void
}

const ITEM = 'flex h-8 cursor-default items-center gap-2 rounded-sm px-2 aria-selected:bg-ink/10'

export function OptionSearchDropdown({
  options,
  onAdd,
  searchPlaceholder,
  emptyMessage,
  disabled,
  onSelectOther,
}: OptionSearchDropdownProps) {
  const panelId = useId()
  const [open, setOpen] = useState(false)
  const [search, setSearch] = useState('')
  /** Opens a dialog once the panel has closed, which would take the focus from it. */
  const afterClosing = useRef<(() => void) | null>(null)
  // Matches anywhere in the name and ignores case, so "card" finds "Cardiology", and an empty
  // search finds everything. The Command's own filter is switched off in favour of this one.
  const found = options.filter(({ name }) => name.toLowerCase().includes(search.toLowerCase()))

  function choose(option: OnboardingOption) {
    // Without a handler for custom input, an option with the id "other" is added like the rest.
    if (option.id === 'other' && onSelectOther) return chooseOther()
    // At once: "Next", or another choice, may follow before the panel has closed
    onAdd(option)
    setOpen(false)
  }

  // Only remembers the callback. Calling it here would open the dialog while the panel is still
  // closing.
  function chooseOther() {
    afterClosing.current = onSelectOther ?? null
    setOpen(false)
  }

  function finishClosing() {
    // Runs however the panel was closed, so the next opening starts with the full list. Clearing
    // the search earlier would make the list change while it is still visible.
    setSearch('')
    afterClosing.current?.()
    // Forgotten after use; otherwise the next ordinary choice would open the dialog again.
    afterClosing.current = null
  }

  return (
    <Popover open={open} onOpenChange={setOpen}>
      <PopoverTrigger asChild>
        <Button
          variant="outline"
          role="combobox"
          aria-expanded={open}
          aria-controls={panelId}
          aria-label="Select from dropdown"
          disabled={disabled}
          className="w-full font-normal text-ink-faint"
        >
          <Search />
          Select from dropdown
          <ChevronsUpDown className="ml-auto" />
        </Button>
      </PopoverTrigger>
      <PopoverContent
        id={panelId}
        aria-label={searchPlaceholder}
        align="start"
        sideOffset={4}
        // Without fading out, in which time the new pill would move it.
        className="w-(--radix-popover-trigger-width) p-0 data-[state=closed]:animate-none"
        onCloseAutoFocus={finishClosing}
      >
        <Command
          shouldFilter={false}
          label={searchPlaceholder}
          className="flex max-h-[min(16rem,var(--radix-popover-content-available-height))] flex-col"
        >
          <CommandSearch value={search} onValueChange={setSearch} placeholder={searchPlaceholder} />
          <Command.List className="min-h-0 scroll-pb-11 overflow-y-auto overscroll-contain">
            <div className="p-1">
              {!found.length && <p className="py-3 text-center text-ink-soft">{emptyMessage}</p>}
              {found.map((option) => (
                <Command.Item
                  key={option.id}
                  value={option.id}
                  className={ITEM}
                  onSelect={() => choose(option)}
                >
                  <span className="truncate">{option.name}</span>
                </Command.Item>
              ))}
            </div>
            {onSelectOther && (
              <div className="sticky bottom-0 rounded-b-lg border-t bg-raised p-1 font-medium">
                <Command.Item className={ITEM} onSelect={chooseOther}>
                  <Plus aria-hidden className="size-4" />
                  Add custom
                </Command.Item>
              </div>
            )}
          </Command.List>
        </Command>
      </PopoverContent>
    </Popover>
  )
}
