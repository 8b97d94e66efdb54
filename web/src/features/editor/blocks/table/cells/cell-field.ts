import { useEffect, useEffectEvent } from 'react'

export interface CellFieldProps {
  /** The column's label. */
  label: string
  value: string
  disabled: boolean
  onChange: (text: string) => void
}

export const SEARCH_DELAY_MS = 250

/** The attributes shared by every cell's input or textarea. */
export const fieldAttributes = ({ label, disabled }: CellFieldProps) => ({
  'aria-label': label || 'Cell',
  placeholder: disabled ? undefined : label,
  className: 'scribe-cell-input',
  spellCheck: false,
  disabled,
})

export const comboboxAttributes = (listId: string, shown: boolean, highlight: number) => ({
  role: 'combobox',
  'aria-expanded': shown,
  'aria-controls': shown ? listId : undefined,
  'aria-activedescendant': shown && highlight >= 0 ? `${listId}-${highlight}` : undefined,
})

/** Runs `search` once the query has been unchanged for `delayMs`. A new or empty query aborts it. */
export function useDebouncedSearch(
  query: string | undefined,
  delayMs: number,
  search: (query: string, signal: AbortSignal) => Promise<void>,
): void {
  const run = useEffectEvent(search)
  useEffect(() => {
    if (query === undefined) return
    const request = new AbortController()
    // A search that fails leaves the list as it was
    const timer = setTimeout(() => void run(query, request.signal).catch(() => {}), delayMs)
    return () => {
      clearTimeout(timer)
      request.abort()
    }
  }, [query, delayMs])
}
