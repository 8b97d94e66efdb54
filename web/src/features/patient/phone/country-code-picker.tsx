/*
 * Shows the chosen country's flag and dial code on a button that opens a searchable list. The
 * parent owns the choice: it passes the code in as value and receives a new one through onChange.
 * Only the open state and the search text are kept here. searchCountries decides which countries
 * appear and in what order, while cmdk handles the highlight and the keyboard.
 */
import { Command } from 'cmdk'
import * as flags from 'country-flag-icons/string/3x2'
import { ChevronDown } from 'lucide-react'
import { useId, useState } from 'react'
import { Button, cn, CommandSearch, Popover, PopoverContent, PopoverTrigger } from '@/core/ui'
import { countryByIso2, searchCountries } from './countries'

interface CountryCodePickerProps {
  /** Two lower-case letters. */
  value: string
  onChange: (iso2: string) => void
  disabled?: boolean | undefined
}

export function CountryCodePicker({ value, onChange, disabled }: CountryCodePickerProps) {
  const [isOpen, setIsOpen] = useState(false)
  // Links the button's aria-controls to the popover, and stays unique when several pickers are on
  // a page.
  const listId = useId()
  // An unknown code shows as India, the first picker country, without onChange being called, so
  // the parent still holds the unknown code.
  const chosen = countryByIso2(value)
  const choose = (iso2: string) => {
    onChange(iso2)
    setIsOpen(false)
  }
  return (
    <Popover open={isOpen} onOpenChange={setIsOpen}>
      <PopoverTrigger asChild>
        <Button
          variant="outline"
          role="combobox"
          aria-expanded={isOpen}
          aria-controls={listId}
          aria-label="Country code"
          disabled={disabled}
          className="gap-1.5 border-line-strong px-2.5 font-normal tabular-nums shadow-none"
        >
          <Flag iso2={chosen.iso2} />+{chosen.dialCode}
          <ChevronDown aria-hidden className="size-3.5 text-ink-faint" />
        </Button>
      </PopoverTrigger>
      <PopoverContent id={listId} aria-label="Countries" align="start" className="w-72 p-0">
        <CountryList chosen={chosen.iso2} onChoose={choose} />
      </PopoverContent>
    </Popover>
  )
}

function CountryList({ chosen, onChoose }: { chosen: string; onChoose: (iso2: string) => void }) {
  const [query, setQuery] = useState('')
  // cmdk's own filter must stay off: it would match the typed text against each item's value,
  // which is the two-letter code, and could reorder the list, whose first entry is meant to be the
  // best match. defaultValue starts the highlight on the current country.
  return (
    <Command label="Search countries" shouldFilter={false} defaultValue={chosen}>
      <CommandSearch value={query} onValueChange={setQuery} placeholder="Search country" />
      <Command.List className="max-h-52 overflow-y-auto p-1">
        <Command.Empty className="px-2 py-4 text-center text-ink-soft">No country found</Command.Empty>
        {searchCountries(query).map(({ iso2, name, dialCode }) => (
          <Command.Item
            key={iso2}
            value={iso2}
            onSelect={() => onChoose(iso2)}
            className={cn(
              'flex h-8 items-center gap-2 rounded-sm px-2 select-none data-[selected=true]:bg-ink/10',
              iso2 === chosen && 'font-medium text-foreground-primary-default',
            )}
          >
            <Flag iso2={iso2} />
            <span className="flex-1 truncate">{name}</span>
            <span className="text-ink-soft tabular-nums">+{dialCode}</span>
          </Command.Item>
        ))}
      </Command.List>
    </Command>
  )
}

/** Bundled images: Windows has no flag emoji, and the phone library would load its flags from the network. */
function Flag({ iso2 }: { iso2: string }) {
  // The flag module names its exports in upper case, so "in" is looked up as "IN". The cast allows
  // a key known only at run time.
  const svg = (flags as Record<string, unknown>)[iso2.toUpperCase()]
  const look = 'h-3 w-4.5 shrink-0 rounded-[2px] bg-hover ring-1 ring-line'
  // A country without a flag gets an empty box of the same size, which keeps the names aligned.
  if (typeof svg !== 'string') return <span className={look} />
  // Without the encoding, a "#" in an SVG colour would start a URL fragment and cut the image
  // short.
  return <img alt="" src={`data:image/svg+xml,${encodeURIComponent(svg)}`} className={look} />
}
