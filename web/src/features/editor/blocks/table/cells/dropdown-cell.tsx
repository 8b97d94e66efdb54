import { ChevronDown } from 'lucide-react'
import { useEffect, useId, useRef, useState, useSyncExternalStore, type KeyboardEvent } from 'react'
import { cn } from '@/core/ui'
import type { TableColumn } from '@/features/note/blocks'
import { onOneLine } from '../../../node-views/attribute-field'
import { OptionListPopup, usePressOutsideList, type OptionListItem } from '../../../popups'
import { isComposing } from '../../shared/form-block'
import { comboboxAttributes, fieldAttributes, type CellFieldProps } from './cell-field'

interface DropdownCellProps extends CellFieldProps {
  column: TableColumn
  options: readonly string[]
  optionsKey: string
}

/**
 * While the doctor types, the field shows their text and the document already holds its canonical form. So nothing is
 * lost when the cell unmounts or the page closes, by which time the editor may be gone.
 */
interface Draft {
  text: string
  written: string
  /** The text that Escape restores. */
  before: string
}

const noSubscription = () => () => {}

export function DropdownCell(props: DropdownCellProps) {
  const { value, disabled, options, optionsKey, onChange } = props
  const { optionsFn, optionsSource, normalizeValue } = props.column
  const listId = useId()
  const fieldRef = useRef<HTMLDivElement>(null)
  const inputRef = useRef<HTMLTextAreaElement>(null)
  const [open, setOpen] = useState(false)
  const [highlight, setHighlight] = useState(-1)
  /** What was listed when the highlight was moved. */
  const [listed, setListed] = useState<OptionListItem[]>([])
  const [draft, setDraft] = useState<Draft>()

  // An undo, or a change by Ask AI, replaces the draft
  const [lastValue, setLastValue] = useState(value)
  if (value !== lastValue) {
    setLastValue(value)
    if (value !== draft?.written) setDraft(undefined)
  }

  useEffect(() => {
    if (optionsKey && !disabled) optionsSource?.prime(optionsKey)
  }, [optionsSource, optionsKey, disabled])
  const liveSource = open ? optionsSource : undefined
  useSyncExternalStore(liveSource?.subscribe ?? noSubscription, () => liveSource?.getVersion())

  function itemsFor(typed: string) {
    const wanted = typed.toLowerCase()
    const groups = optionsFn?.(typed, optionsKey) ?? [
      { label: null, options: options.filter((option) => option.toLowerCase().includes(wanted)) },
    ]
    return groups.flatMap(({ label: group, options }) =>
      options.map((label) => ({ key: `${group ?? ''}:${label}`, label, group, selected: label === value })),
    )
  }
  // The options may be loaded between an arrow key and Enter, which would take another one
  const items = !open || disabled ? [] : highlight >= 0 ? listed : itemsFor(draft?.text ?? '')
  const canonical = (text: string) => normalizeValue?.(text, optionsKey) ?? text

  function moveHighlight(index: number) {
    setHighlight(index)
    setListed(items)
  }

  /** Closes the list. Without `text`, commits what was typed. */
  function finish(text = draft && canonical(draft.text)) {
    if (text !== undefined && text !== value) onChange(text)
    setDraft(undefined)
    setHighlight(-1)
    setOpen(false)
  }
  usePressOutsideList(open, () => fieldRef.current?.parentElement, finish)

  function onKeyDown(event: KeyboardEvent) {
    if (isComposing(event)) return
    const { key } = event
    if (key === 'Enter' || key === 'ArrowDown' || (key === 'ArrowUp' && items.length)) event.preventDefault()
    if (key === 'ArrowDown' && !open) setOpen(true)
    else if (key === 'ArrowDown') moveHighlight(Math.min(items.length - 1, highlight + 1))
    else if (key === 'ArrowUp') moveHighlight(Math.max(-1, highlight - 1))
    else if (key === 'Enter' || key === 'Tab') finish(items[highlight]?.label)
    else if (key === 'Escape') finish(draft?.before)
  }

  return (
    <div ref={fieldRef} className="scribe-cell-field">
      {/* Has room for the canonical form: its second line would otherwise appear at the press that leaves the field, and
          move what is pressed */}
      <div className="scribe-cell-draft" data-written={draft?.written}>
        <textarea
          ref={inputRef}
          rows={1}
          {...fieldAttributes(props)}
          {...comboboxAttributes(listId, items.length > 0, highlight)}
          value={draft?.text ?? value}
          onChange={({ target }) => {
            const text = onOneLine(target.value)
            const written = canonical(text)
            setDraft({ text, written, before: draft?.before ?? value })
            setHighlight(-1)
            setOpen(true)
            onChange(written)
          }}
          onFocus={({ currentTarget }) => {
            setOpen(true)
            // Selects the text, as an input does on Tab
            if (!draft) currentTarget.select()
          }}
          onClick={() => setOpen(true)}
          onBlur={() => document.hasFocus() && finish()}
          onKeyDown={onKeyDown}
        />
      </div>
      {!disabled && (
        <button
          type="button"
          tabIndex={-1}
          aria-label={`${props.label} options`}

          onClick={() => {
            if (!open) {
              setOpen(true)
              return inputRef.current?.focus()
            }
            finish()
            inputRef.current?.blur()
          }}
        >
          <ChevronDown className={cn('scribe-cell-icon', open && 'rotate-180')} />
        </button>
      )}
      {items.length > 0 && (
        <OptionListPopup
          id={listId}
          anchorRef={fieldRef}
          stableWidth
          items={items}
          index={highlight}
          onSelect={(index) => finish(items[index]?.label)}
          onDismiss={() => finish()}
        />
      )}
    </div>
  )
}
