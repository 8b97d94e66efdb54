/*
 * Edits the search text held in the records store's filters, so what is typed reaches the sidebar
 * through the store, while focus is reported to the parent by callback.
 */
import { Search, X } from 'lucide-react'
import { memo } from 'react'
import { Button, Input } from '@/core/ui'
import { useRecordsStore } from '../../kit'

export const SidebarSearchInput = memo(function SidebarSearchInput(props: {
  onFocusChange: (isFocused: boolean) => void
}) {
  const { search, setSearch } = useRecordsStore(({ filters }) => filters)
  return (
    <div className="relative mr-1 flex min-w-0 flex-1 items-center">
      <Search aria-hidden className="pointer-events-none absolute left-2.5 size-3.5 text-ink-faint" />
      <Input
        aria-label="Search records"
        placeholder="Search"
        className="h-8 px-8"
        value={search}
        onChange={(event) => setSearch(event.target.value)}
        onFocus={() => props.onFocusChange(true)}
        onBlur={() => props.onFocusChange(false)}
        onKeyDown={(event) => {
          // Keys typed here stay out of React key handlers on the elements around the field, so
          // editing text can't also trigger those. Escape clears the search without reaching them
          // either.
          event.stopPropagation()
          if (event.key === 'Escape') setSearch('')
        }}
      />
      {search && (
        <Button
          variant="quiet"
          size="icon-sm"
          aria-label="Clear search text"
          className="absolute right-1 size-6"
          onClick={() => setSearch('')}
        >
          <X className="size-3.5" />
        </Button>
      )}
    </div>
  )
})
