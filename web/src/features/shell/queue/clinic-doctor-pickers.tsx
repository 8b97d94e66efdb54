/*
 * Renders the two dropdowns that decide whose queue is shown: a clinic, and a doctor within it.
 * Both take their value from the shared queue selection and write back through the store's
 * setQueueSelection, so neither keeps a choice of its own. The doctor options follow from the
 * chosen clinic, and both dropdowns are locked while a queue recording is busy.
 */
import { useId } from 'react'
import { useAppStore, type NamedOption } from '@/core/store'
import { Hint, SearchableSelect } from '@/core/ui'
import { ALL, defaultDoctorId, useQueueSelection } from './queue-selection'
import { isQueueRecordingBusy } from './recorded-appointment'

/**
 * An empty list stays empty, so "All" isn't offered where there is nothing to choose from.
 */
const withAll = (name: string, options: NamedOption[]) =>
  options.length > 0 ? [{ id: ALL, name }, ...options] : []

export function ClinicDoctorPickers() {
  const { config, selection, doctorsOf } = useQueueSelection()
  const isLocked = useAppStore(isQueueRecordingBusy)
  // Choosing a clinic sets the doctor in the same call, since the former doctor may not be among
  // the new clinic's. Choosing a doctor leaves the clinic as it is.
  const select = useAppStore((state) => state.setQueueSelection)
  // The options come from the config, so nothing is rendered before it has loaded or after it
  // failed.
  if (config.loading || config.failed) return null
  return (
    <Hint side="right" text={isLocked && 'Cannot change clinic or doctor while a session is in progress'}>
      <div className="grid grid-cols-2 gap-2 px-3">
        <SearchablePicker
          label="Clinic"
          placeholder="Select clinic"
          searchPlaceholder="Search clinic..."
          options={withAll('All Clinics', config.clinics)}
          value={selection.clinicId}
          disabled={isLocked}
          onSelect={(clinicId) => select({ clinicId, doctorId: defaultDoctorId(doctorsOf(clinicId)) })}
        />
        <SearchablePicker
          label="Doctor"
          placeholder="Select doctor"
          searchPlaceholder="Search doctor..."
          options={withAll('All Doctors', doctorsOf(selection.clinicId))}
          value={selection.doctorId}
          disabled={isLocked || !selection.clinicId}
          onSelect={(doctorId) => select({ doctorId })}
        />
      </div>
    </Hint>
  )
}

interface SearchablePickerProps {
  label: string
  placeholder: string
  searchPlaceholder: string
  options: NamedOption[]
  value: string | null
  disabled: boolean
  /** Choosing the selected option again clears it. */
  onSelect: (id: string | null) => void
}

function SearchablePicker({ label, value, onSelect, ...select }: SearchablePickerProps) {
  // Ties the label to its select, with a different ID for each of the two pickers.
  const id = useId()
  return (
    <div>
      <label htmlFor={id} className="mb-0.5 block px-0.5 text-xs text-ink-soft">
        {label}
      </label>
      <SearchableSelect
        {...select}
        id={id}
        value={value ?? undefined}
        emptyMessage="No results found."
        onSelectionChange={(chosen) => onSelect(chosen === value ? null : chosen)}
        className="h-7 gap-0.5 pr-1 pl-2 text-xs"
      />
    </div>
  )
}
