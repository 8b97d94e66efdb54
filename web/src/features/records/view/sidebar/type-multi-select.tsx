/*
 * Lets the user filter by several document types, with the parent owning the chosen codes and a
 * shared hook holding the open state and the query.
 */
import { Popover } from '@/core/ui'
import {
  FieldButton,
  FloatingList,
  matchesQuery,
  OptionList,
  SearchInput,
  toggled,
  useFloatingList,
  type RecordDocumentType,
} from '../../kit'

interface TypeMultiSelectProps {
  options: readonly RecordDocumentType[]
  /** Type codes. None means all. */
  value: readonly string[]
  onChange: (types: string[]) => void
}

/**
 * Stands for no choice: choosing it reports an empty array instead of a code.
 */
const ALL = { value: '', label: 'All' }

export function TypeMultiSelect({ options, value, onChange }: TypeMultiSelectProps) {
  const { open, onOpenChange, query, setQuery } = useFloatingList()
  // A code that isn't among the options is shown as the code itself.
  const names = value.map((code) => options.find(({ id }) => id === code)?.display_name ?? code)
  // Two names are joined with a comma, three become "3 types", and none gives the label of the All
  // row.
  const text = names.length > 2 ? `${names.length} types` : names.join(', ') || ALL.label
  const found = options
    .filter(({ display_name }) => matchesQuery(display_name, query))
    .map(({ id, display_name }) => ({ value: id, label: display_name }))
  return (
    <Popover open={open} onOpenChange={onOpenChange}>
      <FieldButton aria-label={`Type: ${text}`} text={text} />
      <FloatingList maxHeight={260}>
        <SearchInput value={query} onChange={setQuery} placeholder="Search types" />
        <OptionList
          multiple
          options={[ALL, ...found]}
          chosen={value.length > 0 ? value : [ALL.value]}
          onChoose={(code) => onChange(code === ALL.value ? [] : [...toggled(new Set(value), code)])}
        />
      </FloatingList>
    </Popover>
  )
}
