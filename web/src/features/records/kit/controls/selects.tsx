/*
 * Provides three pickers built from the same field button and floating list: a plain one, one with
 * a search, and one for several values. Each takes its value from the caller and reports changes
 * through `onChange`, keeping only the open state and the search text. The single pickers close on
 * a choice, while the multiple one stays open for more.
 */
import { Plus, Search, X } from 'lucide-react'
import type { ReactNode } from 'react'
import { counted } from '@common/counted.ts'
import { Badge, Popover } from '@/core/ui'
import {
  FieldButton,
  FloatingList,
  ListButton,
  OptionList,
  useFloatingList,
  type ListOption,
} from './floating-list'
import { matchesQuery, SearchInput } from './search-input'

/**
 * Undefined for a value without an option, which makes the field show its placeholder.
 */
const labelOf = (options: readonly ListOption[], value: string | null | undefined) =>
  options.find((option) => option.value === value)?.label

interface PresetSelectProps {
  value: string
  options: readonly ListOption[]
  onChange: (value: string) => void
  /** Highlights a choice that is not the default. */
  active?: boolean
  placeholder?: string
  id?: string
}

/**
 * The remaining props go to the field button unchanged. Choosing the current option again still
 * calls `onChange` with it.
 */
export function PresetSelect({ value, options, onChange, ...field }: PresetSelectProps) {
  const { open, onOpenChange } = useFloatingList()
  function choose(chosen: string) {
    onChange(chosen)
    onOpenChange(false)
  }
  return (
    <Popover open={open} onOpenChange={onOpenChange}>
      <FieldButton text={labelOf(options, value)} {...field} />
      <FloatingList maxHeight={240}>
        <OptionList options={options} chosen={[value]} onChoose={choose} />
      </FloatingList>
    </Popover>
  )
}

interface SearchSelectProps {
  value: string | null | undefined
  options: readonly ListOption[]
  /** Null when the chosen option is chosen again. */
  onChange: (value: string | null) => void
  placeholder?: string
  searchPlaceholder?: string
  /**
   * Stays below the list even when no option matches.
   */
  footer?: ReactNode
}

export function SearchSelect(props: SearchSelectProps) {
  const { value, options, onChange, placeholder = 'Search or select', searchPlaceholder, footer } = props
  const { open, onOpenChange, query, setQuery } = useFloatingList()
  function choose(chosen: string) {
    // With "Scan" as the value, choosing "Scan" reports null and choosing "Invoice" reports
    // "Invoice".
    onChange(chosen === value ? null : chosen)
    onOpenChange(false)
  }
  return (
    <Popover open={open} onOpenChange={onOpenChange}>
      <FieldButton text={labelOf(options, value)} placeholder={placeholder} active={Boolean(value)} />
      <FloatingList maxHeight={280}>
        <SearchInput value={query} onChange={setQuery} placeholder={searchPlaceholder} />
        <OptionList
          options={options.filter(({ label }) => matchesQuery(label, query))}
          chosen={[value]}
          onChoose={choose}
          emptyText="No matches"
        />
        {footer && <div className="border-t pt-1">{footer}</div>}
      </FloatingList>
    </Popover>
  )
}

interface MultiSelectProps {
  /**
   * Kept in the order of choosing, which is also the order of the badges.
   */
  value: readonly string[]
  options: readonly string[]
  onChange: (value: string[]) => void
  placeholder?: string
  searchPlaceholder?: string
  /** Lets the search text be added as a new value, when `validate` accepts it. */
  allowCreate?: boolean
  /**
   * Receives the trimmed text; without it any new text is accepted.
   */
  validate?: (text: string) => boolean
  max?: number
  /**
   * Singular, as it is counted for the field's text: "1 tag selected", "2 tags selected".
   */
  noun?: string
}

export function MultiSelect({
  value,
  options,
  onChange,
  placeholder = 'Select',
  searchPlaceholder,
  allowCreate = false,
  validate,
  max = Infinity,
  noun = 'tag',
}: MultiSelectProps) {
  const { open, onOpenChange, query, setQuery } = useFloatingList()
  // Also true when the caller passes more values than the maximum; they are kept, but none can be
  // added.
  const isFull = value.length >= max
  const typed = query.trim()
  // Compared with the options and the chosen values alike, so with "chest" chosen, "Chest" can't
  // be created. An option is picked from the list instead of being added a second time.
  const isKnown = [...options, ...value].some((text) => text.toLowerCase() === typed.toLowerCase())
  const canCreate = allowCreate && typed !== '' && !isKnown && !isFull && (validate?.(typed) ?? true)

  // Compares exactly, unlike the check above, and passes on a new array, leaving the caller's
  // untouched.
  const toggle = (text: string) =>
    onChange(value.includes(text) ? value.filter((other) => other !== text) : [...value, text])
  function create() {
    // The Add button is only shown when creation is allowed, but Enter calls this at any time.
    if (!canCreate) return
    // The text is known to be new at this point, so toggling can only add it.
    toggle(typed)
    // Emptying the search brings the whole list back for the next choice.
    setQuery('')
  }

  // At the maximum, chosen options stay enabled so that they can be taken off again. A created
  // value is not in `options`, so its badge is the way to remove it. The empty text gives way to
  // the Add button when the typed text can be created.
  return (
    <div>
      <Popover open={open} onOpenChange={onOpenChange}>
        <FieldButton
          text={value.length > 0 ? `${counted(value.length, noun)} selected` : undefined}
          placeholder={placeholder}
          active={value.length > 0}
          leading={<Search aria-hidden />}
        />
        <FloatingList maxHeight={260}>
          <SearchInput value={query} onChange={setQuery} onEnter={create} placeholder={searchPlaceholder} />
          <OptionList
            multiple
            options={options
              .filter((text) => matchesQuery(text, query))
              .map((text) => ({ value: text, label: text }))}
            chosen={value}
            onChoose={toggle}
            isFull={isFull}
            emptyText={canCreate ? undefined : 'No data'}
          />
          {canCreate && (
            <ListButton className="text-foreground-primary-default" onClick={create}>
              <Plus aria-hidden />
              <span className="truncate">Add “{typed}”</span>
            </ListButton>
          )}
        </FloatingList>
      </Popover>
      <div className="mt-2 flex flex-wrap gap-1 empty:hidden">
        {value.map((text) => (
          <Badge key={text} tone="primary" className="max-w-full">
            <span className="truncate">{text}</span>
            <button type="button" aria-label={`Remove ${text}`} onClick={() => toggle(text)}>
              <X aria-hidden />
            </button>
          </Badge>
        ))}
      </div>
    </div>
  )
}
