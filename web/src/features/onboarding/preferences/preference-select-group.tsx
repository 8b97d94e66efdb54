/*
 * Shows one numbered question of the preferences, with suggestions as pills and the other options
 * in a searchable dropdown. The parent owns the selection: a click leads to toggle, which works
 * out a new list and passes it to onChange. Pills and dropdown divide the options between them, so
 * one that is picked in the dropdown moves to the pills.
 */
import { X } from 'lucide-react'
import { Button } from '@/core/ui'
import type { OnboardingOption } from '../flow'
import { NumberBadge } from '../screen-parts'
import { OptionSearchDropdown } from './option-search-dropdown'
import type { Suggestion } from './preference-options'

const has = (list: readonly { id: string }[], id: string) => list.some((entry) => entry.id === id)

/** The selection with the option appended, unless it is full or has that id already. */
export const withOption = (selected: OnboardingOption[], option: OnboardingOption, max: number) =>
  selected.length >= max || has(selected, option.id) ? selected : [...selected, option]

interface PreferenceSelectGroupProps {
  number: number
  title: string
  max: number
  suggested: Suggestion[]
  allOptions: readonly OnboardingOption[]
  selected: OnboardingOption[]
  /**
   * Receives the whole new selection, in the order chosen, not just the change.
   */
  onChange: (selected: OnboardingOption[]) => void
  searchPlaceholder: string
  emptyMessage: string
  /** Opens the input for a custom option. */
  onSelectOther?: () => void
}

export function PreferenceSelectGroup({
  number,
  title,
  max,
  suggested,
  allOptions,
  selected,
  onChange,
  ...dropdown
}: PreferenceSelectGroupProps) {
  const isFull = selected.length >= max
  // Suggestions come first and keep their places. Selected options that aren't among them follow,
  // so that they can be seen and removed.
  const pills = [
    ...suggested,
    ...selected.filter(({ id }) => !has(suggested, id)).map(({ id, name }) => ({ id, label: name })),
  ]

  function toggle(id: string) {
    // Removal comes before the lookup, so it also works for a custom option that isn't in
    // allOptions, and when the selection is full.
    if (has(selected, id)) return onChange(selected.filter((option) => option.id !== id))
    const option = allOptions.find((candidate) => candidate.id === id)
    // An unknown id changes nothing. With a max of 2 and two selected, withOption returns the same
    // list.
    if (option) onChange(withOption(selected, option, max))
  }

  return (
    <section aria-label={title}>
      <div className="mb-3 flex items-center gap-2">
        <NumberBadge number={number} />
        <h2 className="text-base font-semibold">{title}</h2>
        <span className="text-xs text-ink-soft">(select upto {max})</span>
      </div>
      <div className="flex flex-wrap gap-2">
        {pills.map(({ id, label }) => (
          <SelectablePill
            key={id}
            label={label}
            selected={has(selected, id)}
            disabled={isFull}
            onToggle={() => toggle(id)}
          />
        ))}
        <OptionSearchDropdown
          {...dropdown}
          disabled={isFull}
          options={allOptions.filter(({ id }) => !has(pills, id))}
          onAdd={({ id }) => toggle(id)}
        />
      </div>
    </section>
  )
}

/**
 * A full selection disables only the unselected pills, because a selected one must stay clickable
 * to make room.
 */
function SelectablePill(pill: { label: string; selected: boolean; disabled: boolean; onToggle: () => void }) {
  return (
    <Button
      variant={pill.selected ? 'primary' : 'outline'}
      aria-pressed={pill.selected}
      disabled={pill.disabled && !pill.selected}
      className="max-w-full gap-1.5 rounded-full"
      onClick={pill.onToggle}
    >
      <span className="truncate">{pill.label}</span>
      {pill.selected && <X className="size-3.5" />}
    </Button>
  )
}
