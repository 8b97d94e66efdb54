/*
 * Puts a search icon inside a text input whose text the caller holds. The left padding keeps what
 * is typed clear of the icon.
 */
import { Search } from 'lucide-react'
import { cn } from './cn'
import { Input } from './input'

interface SearchFieldProps {
  /** Also its accessible name. */
  placeholder: string
  value: string
  /**
   * Gets the text itself, not the event, on each change.
   */
  onChange: (text: string) => void
  className?: string
}

export function SearchField({ placeholder, value, onChange, className }: SearchFieldProps) {
  return (
    <div className={cn('relative', className)}>
      <Search aria-hidden className="absolute top-2.5 left-3 size-4 text-ink-faint" />
      <Input
        aria-label={placeholder}
        placeholder={placeholder}
        className="pl-9"
        value={value}
        onChange={(event) => onChange(event.target.value)}
      />
    </div>
  )
}
