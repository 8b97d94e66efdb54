/*
 * Draws the search box in its two states: a button that opens the picker, and a text input once it
 * is open. It holds no state, and hands text and keys to the parent. The ids defined here tie the
 * input to the results list, which is rendered elsewhere.
 */
import { Search, X } from 'lucide-react'
import type { KeyboardEvent } from 'react'
import { Button, Hint, Spinner } from '@/core/ui'

interface PatientSearchBoxProps {
  isSearchOpen: boolean
  /**
   * Set as `aria-disabled` only, so the button still receives clicks and the parent can respond to
   * them.
   */
  disabled: boolean
  /** A patient who has been chosen, and is being linked. */
  linkingName: string | undefined
  searchValue: string
  isSearching: boolean
  activeIndex: number
  onToggle: () => void
  onClose: () => void
  onSearchChange: (text: string) => void
  onSearchKeyDown: (event: KeyboardEvent) => void
}

export const RESULTS_ID = 'patient-search-results'
/**
 * Index 2 gives "patient-search-results-2". The input and the rows must both use this, or screen
 * readers lose the active row.
 */
export const optionId = (index: number) => `${RESULTS_ID}-${index}`

const box = 'flex h-9 w-80 max-w-full items-center gap-2 rounded-md border bg-surface pr-1.5 pl-3'
/**
 * Defined once outside the component: React would call a new function after every render, and the
 * input would take the focus again each time. React may pass null on unmount.
 */
const focusOnMount = (input: HTMLInputElement | null) => input?.focus()

export function PatientSearchBox(props: PatientSearchBoxProps) {
  const icon = <Search aria-hidden className="size-4 shrink-0 text-ink-faint" />
  // Opening replaces the button by a newly mounted input, which is what triggers `focusOnMount`.
  if (!props.isSearchOpen)
    return (
      <Hint side="bottom" text="Search by name or mobile number, or add a new patient">
        <button
          type="button"
          aria-disabled={props.disabled}
          onClick={props.onToggle}
          className={`${box} border-line-strong text-ink-soft transition-colors hover:border-ink-faint aria-disabled:cursor-not-allowed! aria-disabled:opacity-50`}
        >
          {props.linkingName ? <Spinner className="text-ink-faint" /> : icon}
          <span className="flex-1 truncate text-left">
            {props.linkingName ? `Linking ${props.linkingName}…` : 'Search or add patient'}
          </span>
          <kbd
            aria-hidden
            className="w-5 rounded-sm border bg-sunken font-sans text-xs leading-5 max-md:hidden"
          >
            /
          </kbd>
        </button>
      </Hint>
    )
  // The focus stays in the input while `aria-activedescendant` names the active row. It is left
  // out during a search, when no row is marked active.
  return (
    <div className={`${box} border-primary ring-1 ring-primary`}>
      {icon}
      <input
        ref={focusOnMount}
        role="combobox"
        aria-label="Search patients"
        aria-expanded
        aria-controls={RESULTS_ID}
        aria-activedescendant={props.isSearching ? undefined : optionId(props.activeIndex)}
        placeholder="Search by name, mobile or UHID"
        autoComplete="off"
        spellCheck={false}
        value={props.searchValue}
        onChange={(event) => props.onSearchChange(event.target.value)}
        onKeyDown={props.onSearchKeyDown}
        className="min-w-0 flex-1 bg-transparent outline-none"
      />
      {props.isSearching && (
        <output aria-label="Searching">
          <Spinner className="text-ink-faint" />
        </output>
      )}
      <Button variant="quiet" size="icon-sm" aria-label="Clear and close" onClick={props.onClose}>
        <X />
      </Button>
    </div>
  )
}
