/*
 * Shows the candidates for a cell as a wrapping row of toggle buttons. `pillItems` reads the id,
 * label and body of each raw option by the attribute names in the spec, and `PillsCell` reports a
 * press as a selection, or as a deselection if that pill is already selected.
 */
import { cellText, recordOrEmpty, type NodeAttrs, type PillsSpec } from '@/features/note/blocks'

/** The candidates that note generation found for a cell. */
export interface PillSuggestionList {
  spec: PillsSpec
  options: readonly unknown[]
  selectedId: string
  onSelect: (option: NodeAttrs) => void
}

export function pillItems({ spec, options, selectedId }: PillSuggestionList) {
  return options.map(recordOrEmpty).map((option, index) => {
    const id = cellText(option[spec.optionIdKey])
    const label = cellText(option[spec.optionLabelKey])
    const body = cellText(option[spec.optionSubtitleKey])
    // The index keeps the keys of duplicate options apart. An option without an id never counts as
    // selected, or all such options would look pressed while nothing is selected.
    return { key: `${id || label}:${index}`, label, body, selected: id !== '' && id === selectedId, option }
  })
}

export function PillsCell({
  list,
  disabled,
  onDeselect,
}: {
  list: PillSuggestionList
  disabled: boolean
  onDeselect: () => void
}) {
  return (
    <div className="flex flex-wrap gap-1 p-1.5 empty:hidden">
      {pillItems(list).map(({ key, label, selected, option }) => (
        <button
          key={key}
          type="button"
          title={label}
          aria-pressed={selected}
          disabled={disabled}
          className="max-w-52 truncate rounded-full border px-2 text-xs leading-5 aria-pressed:border-primary aria-pressed:bg-background-primary-subtle"
          onClick={() => (selected ? onDeselect() : list.onSelect(option))}
        >
          {label}
        </button>
      ))}
    </div>
  )
}
