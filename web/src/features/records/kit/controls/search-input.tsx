/*
 * Draws a search box whose text is held by the caller, and provides the text match that goes with
 * it.
 */
import { Search } from 'lucide-react'
import { memo } from 'react'
import { cn, Input } from '@/core/ui'

interface SearchInputProps {
  value: string
  onChange: (text: string) => void
  onEnter?: () => void
  placeholder?: string
  iconSize?: number
  className?: string
  autoFocus?: boolean
}

/** Its key presses don't reach the controls around it. */
export const SearchInput = memo(function SearchInput({
  value,
  onChange,
  onEnter,
  placeholder = 'Search…',
  iconSize = 14,
  className,
  autoFocus,
}: SearchInputProps) {
  return (
    <div className={cn('relative flex shrink-0 items-center', className)}>
      <Search aria-hidden size={iconSize} className="pointer-events-none absolute left-2.5 text-ink-faint" />
      <Input
        value={value}
        placeholder={placeholder}
        aria-label={placeholder}
        autoFocus={autoFocus}
        className="h-8 pl-8"
        onChange={(event) => onChange(event.target.value)}
        onKeyDown={(event) => {
          event.stopPropagation()
          // Enter that confirms a composition, as in Japanese input, belongs to the input method
          // and must not submit.
          if (event.key === 'Enter' && !event.nativeEvent.isComposing) onEnter?.()
        }}
      />
    </div>
  )
})

/**
 * Ignores case and outer spaces, so " SC" matches "Scan". An empty query matches every text, which
 * shows the full list.
 */
export const matchesQuery = (text: string, query: string) =>
  text.toLowerCase().includes(query.trim().toLowerCase())
