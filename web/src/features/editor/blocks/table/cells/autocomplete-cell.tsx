/*
 * Renders a table cell's text field with a list under it that offers either ready suggestions or
 * the results of a debounced search. The text belongs to the parent: typing reports it through
 * `onChange`, and the `value` that comes back decides what is searched. A search result is kept
 * with the text it was found for, so a stale one is only filtered until the next arrives. Keys
 * move one highlight over whichever list is showing, and choosing, leaving the field or pressing
 * outside resets the list.
 */
import { Search } from 'lucide-react'
import { useId, useRef, useState, type KeyboardEvent } from 'react'
import { pointerRest } from '@/core/input'
import { SparkleIcon, Spinner } from '@/core/ui'
import { signedInDoctorId, type ColumnSearch, type SearchResult } from '@/features/note/catalogue'
import { AttributeTextarea } from '../../../node-views/attribute-field'
import { NO_RESULTS_TEXT, OptionListPopup, usePressOutsideList } from '../../../popups'
import { isComposing } from '../../shared/form-block'
import { arrowStep } from '../../shared/list-keys'
import {
  comboboxAttributes,
  fieldAttributes,
  SEARCH_DELAY_MS,
  useDebouncedSearch,
  type CellFieldProps,
} from './cell-field'
import { HeardInSession } from './heard-in-session'
import { pillItems, type PillSuggestionList } from './pills-cell'

interface AutocompleteCellProps extends CellFieldProps {
  searchFn: ColumnSearch | undefined
  notCodified?: boolean | undefined
  heardInSessionText?: string | undefined
  subtitle?: string | undefined
  suggestions?: PillSuggestionList | undefined
  /**
   * Receives search results only; a chosen suggestion goes to the `onSelect` of `suggestions`
   * instead.
   */
  onSelect: (result: SearchResult) => void
}

/** What remains listed until the search for the new text returns, so that a quick Enter takes nothing else. */
function stillFound(results: SearchResult[], text: string): SearchResult[] {
  // Each typed word must begin a word of the name or subtitle, in any order. The space put before
  // the label lets its first word match too: "500 para" keeps "Paracetamol 500 mg", while "cet"
  // drops it.
  const words = text.toLowerCase().split(/\s+/)
  return results.filter(({ name, subtitle }) => {
    const label = ` ${name} ${subtitle ?? ''}`.toLowerCase()
    return words.every((word) => label.includes(` ${word}`))
  })
}

export function AutocompleteCell(props: AutocompleteCellProps) {
  const { value, disabled, suggestions, subtitle } = props
  const listId = useId()
  const fieldRef = useRef<HTMLDivElement>(null)
  const inputRef = useRef<HTMLTextAreaElement>(null)
  const [open, setOpen] = useState(false)
  // Switches the list from suggestions to search. Closing the list doesn't reset it; only the
  // button below the field does.
  const [typed, setTyped] = useState(false)
  // An index into `items`, or -1 while the doctor is still in the text and nothing would be
  // accepted.
  const [highlight, setHighlight] = useState(-1)
  /** A key has moved the highlight into the list. */
  const [choosing, setChoosing] = useState(false)
  /** The latest search that has returned. */
  const [search, setSearch] = useState<{ text: string; found: SearchResult[] }>()
  const [searching, setSearching] = useState(false)

  const suggestionCount = suggestions?.options.length ?? 0
  const pills = suggestions && suggestionCount && !typed ? pillItems(suggestions) : undefined
  const query = value.trim()
  const searches = open && !disabled && !pills && query !== ''

  // The list stays as it is while the doctor chooses from it
  useDebouncedSearch(searches && !choosing ? query : undefined, SEARCH_DELAY_MS, async (text, signal) => {
    setSearching(true)
    // An aborted search returns early below, so the abort itself has to stop the spinner.
    signal.addEventListener('abort', () => setSearching(false))
    const found = (await props.searchFn?.(text, signedInDoctorId(), signal)) ?? []
    // The list would open or change under a moving pointer
    await pointerRest()
    // Checked after both waits, since newer text or a closed list may have ended this search
    // during either.
    if (signal.aborted) return
    setSearching(false)
    setSearch({ text, found })
    // The old index could point at a different entry in the new results.
    setHighlight(-1)
  })

  const isUpToDate = search?.text === query
  const results = isUpToDate ? search.found : stillFound(search?.found ?? [], query)
  const items =
    pills ??
    results.map(({ id, name, subtitle }, index) => ({
      key: `${id}:${index}`,
      label: name,
      body: subtitle,
      selected: name === value,
    }))
  // Suggestions show at once. A search shows its list once it has started, or while an earlier
  // result remains, even if no item is left, so that the empty text can appear.
  const shown = (open && !disabled && !!pills) || (searches && (searching || !!search))

  function close() {
    setOpen(false)
    setHighlight(-1)
    setChoosing(false)
    setSearch(undefined)
  }
  // The owner is the field's parent, so a press on the note or the suggestions button beneath the
  // field doesn't close the list.
  usePressOutsideList(open, () => fieldRef.current?.parentElement, close)

  // `items` is built from `pills` or `results` in the same order, so one index serves both.
  function choose(index: number) {
    if (pills) suggestions?.onSelect(pills[index]!.option)
    else props.onSelect(results[index]!)
    close()
  }

  function onKeyDown(event: KeyboardEvent) {
    if (isComposing(event)) return
    // With nothing highlighted, Enter shows what the next one will accept
    const step = event.key === 'Enter' && highlight < 0 ? 1 : arrowStep(event.key)
    if (step && shown && items.length) {
      event.preventDefault()
      // Stops at both ends instead of wrapping. With three items, Down on 2 stays at 2, and Up on
      // 0 gives -1, which is the field again.
      const next = Math.max(-1, Math.min(items.length - 1, highlight + step))
      setHighlight(next)
      // Back in the field, the search goes on
      setChoosing(next >= 0)
    } else if (event.key === 'Enter') {
      // Enter would otherwise put a line break into the textarea.
      event.preventDefault()
      // Without the `repeat` check, holding Enter would highlight the first item and accept it
      // straight away.
      if (shown && items[highlight] && !event.repeat) choose(highlight)
    } else if (event.key === 'Tab' || event.key === 'Escape') {
      // `shown` and `searches` keep this render's values after the call, so the test below still
      // sees the list as it was when the key was pressed.
      close()
      // The first Escape only closes the list, even before it is shown
      if (event.key === 'Escape' && !shown && !searches) inputRef.current?.blur()
    }
  }

  return (
    <>
      <div ref={fieldRef} className="scribe-cell-field">
        {!disabled &&
          (searching ? <Spinner className="scribe-cell-icon" /> : <Search className="scribe-cell-icon" />)}
        <div className="relative min-w-0 flex-1" data-not-codified={props.notCodified ? '' : undefined}>
          {props.notCodified && (
            <div aria-hidden className="not-codified-mirror">
              <span className="not-codified">{value}</span>
            </div>
          )}
          <AttributeTextarea
            ref={inputRef}
            {...fieldAttributes(props)}
            {...comboboxAttributes(listId, shown, highlight)}
            {...(suggestionCount > 0 && !disabled && { placeholder: 'Start typing to search' })}
            value={value}
            onValueChange={(text) => {
              props.onChange(text)
              setTyped(true)
              setOpen(true)
              setHighlight(-1)
              setChoosing(false)
            }}
            onFocus={() => setOpen(true)}
            onClick={() => setOpen(true)}
            onBlur={() => document.hasFocus() && close()}
            onKeyDown={onKeyDown}
          />
        </div>
        {!disabled && props.heardInSessionText?.trim() && (
          <HeardInSession text={props.heardInSessionText.trim()} />
        )}
      </div>
      {subtitle && (
        <div data-no-print data-indented={!disabled || undefined} className="scribe-cell-note text-ink-soft">
          {subtitle}
        </div>
      )}
      {suggestionCount > 0 && !disabled && (
        <button
          type="button"
          // Focusing the field lists the suggestions too, so the keyboard needs no extra stop
          tabIndex={-1}
          data-indented
          className="scribe-cell-note flex items-center gap-1 text-foreground-primary-default hover:underline"
          onClick={() => {
            // Brings the suggestions back even if the field already has text.
            setTyped(false)
            setHighlight(-1)
            // Needed when the field already has the focus, as `focus()` then fires no event to
            // open the list.
            setOpen(true)
            inputRef.current?.focus()
          }}
        >
          <SparkleIcon className="size-2.5" />
          {`${suggestionCount} other suggestion${suggestionCount > 1 ? 's' : ''}`}
        </button>
      )}
      {shown && (
        <OptionListPopup
          id={listId}
          anchorRef={fieldRef}
          stableWidth
          items={items}
          index={highlight}
          heading={pills && (suggestions?.spec.heading ?? 'Suggested medicines')}
          headingIcon={<SparkleIcon className="text-primary" />}
          emptyText={isUpToDate ? NO_RESULTS_TEXT : 'Searching…'}
          onSelect={choose}
          onDismiss={close}
        />
      )}
    </>
  )
}
