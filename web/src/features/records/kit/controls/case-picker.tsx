/*
 * Lets the user choose a care context from a searchable list or create one in a short form, and
 * reports the choice by its id, or null when it is cleared. The dropdown holds the list and the
 * form in one popover and switches between them; the inline mode shows only a button or the form.
 * The list comes from the patient's store, and a newly created care context is reported just as a
 * chosen one is.
 */
import { Plus, Search, X } from 'lucide-react'
import { useRef, useState } from 'react'
import { Button, Input, Popover, PopoverTrigger } from '@/core/ui'
import { useRecordsStore } from '../binding/sdk-context'
import { useCases } from '../binding/use-cases'
import { parseDateText, todayIsoDate } from '../model/dates'
import { VISIT_TYPES } from '../model/tables'
import { FieldButton, FloatingList, ListButton, OptionList, useFloatingList } from './floating-list'
import { matchesQuery, SearchInput } from './search-input'
import { PresetSelect } from './selects'

interface CasePickerProps {
  selected: string | null | undefined
  onChange: (caseId: string | null) => void
  /** "inline" only creates; it has no list. */
  mode?: 'dropdown' | 'inline'
  submitLabel?: string
  /** While nothing is selected, a small button with this text replaces the field. */
  triggerLabel?: string
  /**
   * Opens the form at once. The dropdown applies this at every opening, the inline mode only when
   * it is mounted.
   */
  defaultCreating?: boolean
  id?: string
}

/** Chooses one of the patient's care contexts, or creates one on the spot. */
export function CasePicker({ mode = 'dropdown', ...props }: CasePickerProps) {
  // Needed for more than `createCase`: the hook also loads the cases that the dropdown reads from
  // the store.
  const { createCase } = useCases()
  const Picker = mode === 'inline' ? InlinePicker : DropdownPicker
  return <Picker {...props} createCase={createCase} />
}

interface PickerProps extends Omit<CasePickerProps, 'mode'> {
  createCase: ReturnType<typeof useCases>['createCase']
}

/**
 * Closing the form, whether by cancelling or after a successful save, brings the button back.
 */
function InlinePicker({ defaultCreating = false, ...props }: PickerProps) {
  const [isCreating, setCreating] = useState(defaultCreating)
  if (!isCreating) return <NewCaseButton onClick={() => setCreating(true)} />
  return <NewCaseForm {...props} onClose={() => setCreating(false)} />
}

const EDGE = 8
const ROOM_NEEDED = 200

/**
 * Prefers the space below, and goes above only when less than 200 pixels are left below and there
 * is more room above. In a window 800 pixels high, a button from 650 to 690 has 102 below and 642
 * above, so the list opens at the top.
 */
function sideWithRoom(anchor: HTMLElement): 'top' | 'bottom' {
  const { top, bottom } = anchor.getBoundingClientRect()
  const below = window.innerHeight - bottom - EDGE
  return below >= ROOM_NEEDED || below >= top - EDGE ? 'bottom' : 'top'
}

function DropdownPicker({ selected, triggerLabel, defaultCreating = false, id, ...props }: PickerProps) {
  // Selects the slice itself and takes it apart afterwards, because a selector that built a new
  // object would look changed every time.
  const { ids, byId } = useRecordsStore((state) => state.cases)
  const { open, onOpenChange, query, setQuery } = useFloatingList()
  const [isCreating, setCreating] = useState(defaultCreating)
  const [side, setSide] = useState<'top' | 'bottom'>('bottom')
  // Goes to whichever of the two triggers is shown.
  const anchor = useRef<HTMLButtonElement>(null)
  // Once something is selected, the full field takes over, as it can show the name and the button
  // that clears it.
  const isSmallButton = Boolean(triggerLabel) && !selected

  function setOpen(isOpen: boolean) {
    if (isOpen) {
      // Measured at each opening, since the page may have scrolled. One of the triggers is always
      // rendered, so the anchor exists.
      setSide(sideWithRoom(anchor.current!))
      // A form that was left open last time doesn't come back, unless the picker is meant to start
      // with it.
      setCreating(defaultCreating)
    }
    onOpenChange(isOpen)
  }
  // Serves both the list and the form, so creating a care context also closes the popover.
  function choose(caseId: string | null) {
    props.onChange(caseId)
    setOpen(false)
  }
  // Keeps the store's order. An id without an entry in the map is left out.
  const options = ids
    .flatMap((caseId) => byId.get(caseId) ?? [])
    .filter(({ name }) => matchesQuery(name, query))
    .map((one) => ({ value: one.id, label: one.name }))

  return (
    <Popover open={open} onOpenChange={setOpen}>
      {isSmallButton ? (
        <PopoverTrigger asChild>
          <Button ref={anchor} id={id} variant="outline" size="sm">
            <Plus aria-hidden />
            {triggerLabel}
          </Button>
        </PopoverTrigger>
      ) : (
        <div className="relative">
          <FieldButton
            ref={anchor}
            id={id}
            text={byId.get(selected ?? '')?.name}
            placeholder="Select case…"
            leading={<Search aria-hidden />}
            trailing={selected ? <span className="w-4" /> : undefined}
          />
          {selected && (
            <Button
              variant="quiet"
              size="icon-sm"
              aria-label="Clear care context"
              className="absolute top-1 right-1.5"
              onClick={() => props.onChange(null)}
            >
              <X />
            </Button>
          )}
        </div>
      )}
      <FloatingList
        maxHeight={320}
        side={side}
        className="min-w-64 overflow-y-auto"
        onKeyDown={(event) => event.stopPropagation()}
        onEscapeKeyDown={(event) => {
          // In the list, Escape keeps its normal effect and closes the popover.
          if (!isCreating) return
          // The first Escape leaves the form, the next the menu.
          event.preventDefault()
          setCreating(false)
        }}
      >
        {isCreating ? (
          <NewCaseForm {...props} onChange={choose} onClose={() => setCreating(false)} />
        ) : (
          <>
            {!isSmallButton && (
              <SearchInput value={query} onChange={setQuery} placeholder="Search cases…" autoFocus />
            )}
            <OptionList options={options} chosen={[selected]} onChoose={choose} emptyText="No cases found" />
            <div className="border-t pt-1">
              <NewCaseButton onClick={() => setCreating(true)} />
            </div>
          </>
        )}
      </FloatingList>
    </Popover>
  )
}

const NewCaseButton = ({ onClick }: { onClick: () => void }) => (
  <ListButton className="font-medium text-foreground-primary-default" onClick={onClick}>
    <Plus aria-hidden />
    New care context
  </ListButton>
)

/**
 * Also the value against which the select below is marked as active.
 */
const DEFAULT_VISIT_TYPE = 'OP'

type NewCaseFormProps = Pick<PickerProps, 'createCase' | 'onChange' | 'submitLabel'> & { onClose: () => void }

function NewCaseForm({ createCase, onChange, onClose, submitLabel = 'Create and Add' }: NewCaseFormProps) {
  const [name, setName] = useState('')
  const [type, setType] = useState(DEFAULT_VISIT_TYPE)
  // Passing the function itself computes the date only once, when the form is mounted. A form that
  // is opened again starts with the current day.
  const [date, setDate] = useState(todayIsoDate)
  const [isSaving, setSaving] = useState(false)

  async function save() {
    const day = parseDateText(date)
    // Disables the submit button, and with it submitting by Enter, so that a second press can't
    // create a second care context.
    setSaving(true)
    try {
      // Milliseconds become whole seconds: 1704067200000 gives 1704067200. Without a readable
      // date, the care context is created without one.
      const occurred_at = day === null ? undefined : Math.floor(day / 1000)
      // The id is reported only after the creation has succeeded. If it fails, neither this
      // callback nor `onClose` runs.
      onChange(await createCase({ display_name: name.trim(), type, occurred_at }))
      onClose()
    } catch (error) {
      // The form stays as it was typed.
      console.error('Creating the care context failed:', error)
    } finally {
      // Runs after a failure too, so that the user can try again.
      setSaving(false)
    }
  }

  return (
    <form
      className="grid gap-2 p-2"
      onSubmit={(event) => {
        // Without this, the browser would submit the form itself and reload the page.
        event.preventDefault()
        // The promise can be dropped, because `save` catches its own errors.
        void save()
      }}
    >
      <Input
        autoFocus
        placeholder="Case name"
        aria-label="Case name"
        value={name}
        onChange={(event) => setName(event.target.value)}
        onKeyDown={(event) => event.key === 'Escape' && onClose()}
      />
      <PresetSelect
        value={type}
        options={VISIT_TYPES}
        active={type !== DEFAULT_VISIT_TYPE}
        onChange={setType}
      />
      <Input
        type="date"
        aria-label="Visit date"
        value={date}
        max={todayIsoDate()}
        onChange={(event) => setDate(event.target.value)}
      />
      <div className="flex justify-end gap-2">
        <Button variant="outline" size="sm" onClick={onClose}>
          Cancel
        </Button>
        <Button type="submit" size="sm" disabled={!name.trim() || isSaving}>
          {isSaving ? '…' : submitLabel}
        </Button>
      </div>
    </form>
  )
}
