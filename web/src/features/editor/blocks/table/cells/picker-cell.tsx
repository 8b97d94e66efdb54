/*
 * Renders a text field whose suggestions come from an asynchronous search, and which also accepts
 * the text as typed. Typing reports the text at once through `onChange`; while the list is open,
 * the trimmed value drives a debounced search, whose result is offered only as long as it belongs
 * to the current query. A choice goes through `choose`, which closes the list, reports the option
 * and may move focus along the row. Closing also clears the loaded result, so the next opening
 * searches again.
 */
import { MapPin, Stethoscope } from 'lucide-react'
import { useId, useRef, useState, type KeyboardEvent } from 'react'
import { pointerRest } from '@/core/input'
import type { PickerContext, PickerOption, PickerResult, PickerSpec } from '@/features/note/blocks'
import { AttributeInput } from '../../../node-views/attribute-field'
import { OptionListPopup, usePressOutsideList, type OptionListItem } from '../../../popups'
import { FIELDS, isComposing } from '../../shared/form-block'
import { arrowStep, wrapAround } from '../../shared/list-keys'
import {
  comboboxAttributes,
  fieldAttributes,
  SEARCH_DELAY_MS,
  useDebouncedSearch,
  type CellFieldProps,
} from './cell-field'

interface PickerCellProps extends CellFieldProps {
  picker: PickerSpec
  getContext: () => PickerContext
  /**
   * Called for a found option only. Keeping the typed text needs no call, as `onChange` has
   * already reported it.
   */
  onSelect: (option: PickerOption) => void
}

const icons = { doctor: Stethoscope, place: MapPin }

/** The next blank field of the row, else simply the next. */
function focusNextField(input: HTMLInputElement | null): void {
  const fields = [...(input?.closest('.scribe-table-row')?.querySelectorAll<HTMLInputElement>(FIELDS) ?? [])]
  // Without an input the list is empty and nothing is focused. An input that is not among the
  // fields gives -1 + 1 = 0, so the search starts at the first one.
  const later = fields.slice(fields.indexOf(input!) + 1)
  const next = later.find((field) => !field.value.trim()) ?? later[0]
  next?.focus()
}

/** "ENT" is also found in "Dentistry", which comes first. Without a better match it is the typed text, the last row. */
function meantOption(text: string, options: readonly PickerOption[]): number {
  const wanted = text.toLowerCase()
  const labels = options.map(({ label }) => label.toLowerCase())
  const exact = labels.indexOf(wanted)
  // The added spaces tie the match to the start of a word: " ent" is in " ent surgeon" but not in
  // " dentistry". A blank text matches the first option, by its leading space alone.
  const byWord = labels.findIndex((label) => ` ${label}`.includes(` ${wanted}`))
  // An exact label wins over a word start. With three options and neither match the result is 3,
  // the index of the typed row that `items` puts after them.
  return [exact, byWord, options.length].find((index) => index >= 0)!
}

export function PickerCell(props: PickerCellProps) {
  const { picker, disabled } = props
  const listId = useId()
  const fieldRef = useRef<HTMLDivElement>(null)
  const inputRef = useRef<HTMLInputElement>(null)
  const [open, setOpen] = useState(false)
  const [loaded, setLoaded] = useState<PickerResult & { query: string }>()
  const [highlight, setHighlight] = useState(0)
  /** The doctor typed or moved the highlight. Until then, Tab only passes through. */
  const [engaged, setEngaged] = useState(false)
  const query = props.value.trim()

  // A closed list passes `undefined`, which stops the search. A blank query on an open list does
  // search, and without the typing delay.
  useDebouncedSearch(open ? query : undefined, query ? SEARCH_DELAY_MS : 0, async (text, signal) => {
    const result = await picker.search(text, props.getContext(), signal)
    // The options take the place of "Add ... as typed"
    if (text) await pointerRest()
    // The query may have changed, or the list closed, during either wait. Going on would bring
    // back a result that `close` has cleared, or move the highlight for an old query.
    if (signal.aborted) return
    setLoaded({ ...result, query: text })
    setHighlight(meantOption(text, result.options))
  })

  // The options of an earlier query are not offered: a quick Tab would pick the first of the wrong list
  const options = loaded?.query === query ? loaded.options : []
  const Icon = picker.icon && icons[picker.icon]
  const items: OptionListItem[] = [
    ...options.map(({ id, label, body }, index) => ({
      key: `${id || label}:${index}`,
      label,
      body,
      icon: Icon && <Icon />,
    })),
    ...(query ? [{ key: 'typed', label: query, typed: true }] : []),
  ]
  // Any query that is not blank adds the typed row, so the hint can appear only for a blank one
  // that has no options.
  const emptyHint = items.length ? undefined : picker.emptyHint
  const shown = open && (items.length > 0 || !!emptyHint)

  function close() {
    setOpen(false)
    setLoaded(undefined)
    setHighlight(0)
    setEngaged(false)
  }
  usePressOutsideList(open, () => fieldRef.current?.parentElement, close)

  // `undefined` stands for the typed row, whose index lies past the end of `options`: the list
  // closes and the text stays as it is.
  function choose(option: PickerOption | undefined) {
    close()
    if (option) props.onSelect(option)
    // Waits for a frame, so that fields filled by this selection can already hold their values
    // when the next blank one is looked for.
    if (option?.fill) requestAnimationFrame(() => focusNextField(inputRef.current))
  }

  function onKeyDown(event: KeyboardEvent) {
    if (isComposing(event)) return
    const step = arrowStep(event.key)
    if (step) {
      event.preventDefault()
      if (!open) setOpen(true)
      else if (items.length) {
        setHighlight(wrapAround(highlight + step, items.length))
        setEngaged(true)
      }
    } else if (event.key === 'Enter' || event.key === 'Tab') {
      // Enter on typed text takes the highlighted row even if the doctor has only focused the
      // cell. Tab does so only after typing or an arrow key.
      const meant = engaged || (event.key === 'Enter' && query !== '')
      const option = meant ? options[highlight] : undefined
      // Tab is held back only when `choose` will move the focus itself. Otherwise the browser
      // moves it as usual.
      if (event.key === 'Enter' || option?.fill) event.preventDefault()
      choose(option)
    } else if (event.key === 'Escape') close()
  }

  return (
    <div ref={fieldRef} className="scribe-cell-field">
      {Icon && !disabled && <Icon className="scribe-cell-icon" />}
      <AttributeInput
        ref={inputRef}
        {...fieldAttributes(props)}
        {...comboboxAttributes(listId, shown, highlight)}
        value={props.value}
        onValueChange={(text) => {
          props.onChange(text)
          setOpen(true)
          setHighlight(0)
          // Emptying the cell must not pick the first option
          setEngaged(text.trim() !== '')
        }}
        onFocus={() => setOpen(true)}
        onClick={() => setOpen(true)}
        onBlur={close}
        onKeyDown={onKeyDown}
      />
      {shown && (
        <OptionListPopup
          id={listId}
          anchorRef={fieldRef}
          width={picker.width}
          items={items}
          index={highlight}
          heading={options.length ? loaded?.heading : undefined}
          emptyText={emptyHint}
          footer={picker.footer}
          onSelect={(index) => choose(options[index])}
          onDismiss={close}
        />
      )}
    </div>
  )
}
