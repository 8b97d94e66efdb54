/*
 * Renders the fields for adding or editing a patient and keeps what is typed as a draft of raw
 * values. Each render converts the draft into values that can be saved, or null while a required
 * field is unusable, and compares it with the starting values. Those two results decide whether
 * saving is possible, both from the footer and with Enter. Saving, unlinking and closing are left
 * to the parent's callbacks. When the parent passes another patient object, the starting values
 * are replaced and the draft is moved onto them.
 */
import { UserRoundPlus, X } from 'lucide-react'
import { useEffect, useRef, useState, type KeyboardEvent } from 'react'
import type { SessionPatient } from '@/core/store'
import { Avatar, Button, cn, Field, Input } from '@/core/ui'
import { nameInitials } from '@/features/patient'
import { isValidPhone, PhoneField } from '@/features/patient/phone'
import {
  ageOf,
  GENDER_OPTIONS,
  hasChanges,
  rebaseDraft,
  toDraft,
  toFormValues,
  type Gender,
  type PatientDraft,
  type PatientFormValues,
} from './form-values'
import { PatientFormFooter } from './patient-form-footer'

interface PatientFormProps {
  /** The name that a new patient starts with. */
  searchValue: string
  /** A newer copy, such as the full profile, fills the fields that the doctor has not changed. */
  initialPatient: SessionPatient | null
  isSaving?: boolean
  canStartRecording?: boolean
  onClose: () => void
  onSave: (values: PatientFormValues, andStart: boolean) => void
  onUnlink: () => void
}

export function PatientForm(props: PatientFormProps) {
  const { isSaving = false, canStartRecording = false } = props
  // A patient without a name counts as new, so the footer then offers no unlinking.
  const isEditMode = Boolean(props.initialPatient?.username)
  const [initial, setInitial] = useState(() => toDraft(props.initialPatient, props.searchValue))
  // Starts as the same object as the starting values. The phone is an object too, and rebaseDraft
  // compares it by identity, so an untouched phone must remain the very same one.
  const [draft, setDraft] = useState(initial)
  const [patient, setPatient] = useState(props.initialPatient)
  // Setting state during render makes React repeat the render at once, before the fields show
  // outdated values. Storing the new object makes this condition false on the next pass.
  if (patient !== props.initialPatient) {
    const next = toDraft(props.initialPatient, props.searchValue)
    setPatient(props.initialPatient)
    setInitial(next)
    // If the age was changed from '40' to '41' and the newer copy adds a UHID, the age stays '41'
    // and the empty UHID field is filled.
    setDraft(rebaseDraft(draft, initial, next))
  }
  const [isPhoneTouched, setIsPhoneTouched] = useState(false)
  const nameInput = useRef<HTMLInputElement>(null)
  // Runs on mount only, so a newer copy of the patient doesn't pull the focus away from the field
  // being typed in.
  useEffect(() => nameInput.current?.focus(), [])

  const change = (patch: Partial<PatientDraft>) => setDraft({ ...draft, ...patch })
  const values = toFormValues(draft)
  const isDirty = hasChanges(draft, initial)
  // Appears only once the field has been left and holds at least four digits. It doesn't block
  // saving, because toFormValues accepts the number without this check.
  const hasPhoneError = isPhoneTouched && draft.phone.digits.length > 3 && !isValidPhone(draft.phone)
  // Passes nothing on while the values are null, so the parent receives complete values only.
  const save = (andStart: boolean) => values && props.onSave(values, andStart)
  const saveOnEnter = (event: KeyboardEvent) => {
    // During composition, Enter confirms the input method's text and must not save.
    if (event.key !== 'Enter' || event.nativeEvent.isComposing) return
    // The reverse of canSave in the footer. Keep the two in step, or Enter would save when the
    // button is disabled, or the other way round.
    if (!values || isSaving || (isEditMode && !isDirty)) return
    event.preventDefault()
    // Enter saves without starting a recording, even when the footer offers both.
    save(false)
  }
  // Spread after each text field's control props, so these win where both set the same one. The
  // gender buttons don't get it, so Enter there presses the focused button.
  const input = { autoComplete: 'off', onKeyDown: saveOnEnter }

  return (
    <>
      <header className="flex items-center gap-3 border-b px-4 py-3">
        <Avatar>{isEditMode ? nameInitials(initial.name) : <UserRoundPlus />}</Avatar>
        <div className="min-w-0 flex-1">
          <h2 className="font-semibold">{isEditMode ? 'Edit patient' : 'New patient'}</h2>
          <p className="truncate text-xs text-ink-soft">
            {isEditMode ? `UHID ${initial.uhid || 'not set'}` : 'Name, age and gender are required'}
          </p>
        </div>
        <Button variant="quiet" size="icon-sm" aria-label="Close" onClick={props.onClose}>
          <X />
        </Button>
      </header>
      <div className="grid min-h-0 grid-cols-[6rem_1fr] gap-3 overflow-y-auto p-4">
        <Field label="Full name" required className="col-span-2">
          {(control) => (
            <Input
              {...control}
              {...input}
              ref={nameInput}
              placeholder="Enter full name"
              value={draft.name}
              onChange={({ target }) => change({ name: target.value })}
            />
          )}
        </Field>
        <Field
          label="Age"
          required
          error={draft.age && ageOf(draft.age) === undefined ? 'Whole years' : undefined}
        >
          {(control) => (
            <div className="relative">
              <Input
                {...control}
                {...input}
                inputMode="numeric"
                placeholder="0"
                className="pr-9"
                value={draft.age}
                onChange={({ target }) => change({ age: target.value })}
              />
              <span className="pointer-events-none absolute top-2 right-3 text-ink-faint">yrs</span>
            </div>
          )}
        </Field>
        <Field label="Gender" required>
          {() => <GenderChoice value={draft.gender} onChange={(gender) => change({ gender })} />}
        </Field>
        <Field
          label="Mobile"
          // The error appears on blur. If it took up room, Save would move away under the click that caused it.
          className="relative col-span-2 [&>p]:absolute [&>p]:top-full [&>p]:right-0 [&>p]:mt-1"
          error={hasPhoneError ? 'Enter a valid phone number' : undefined}
        >
          {(control) => (
            <PhoneField
              {...control}
              {...input}
              placeholder="Enter mobile number"
              value={draft.phone}
              onChange={(phone) => change({ phone })}
              onBlur={() => setIsPhoneTouched(true)}
            />
          )}
        </Field>
        <Field label="UHID" className="col-span-2">
          {(control) => (
            <Input
              {...control}
              {...input}
              placeholder="Enter UHID"
              value={draft.uhid}
              onChange={({ target }) => change({ uhid: target.value })}
            />
          )}
        </Field>
      </div>
      <PatientFormFooter
        isEditMode={isEditMode}
        isValid={values !== null}
        isDirty={isDirty}
        isSaving={isSaving}
        canStartRecording={canStartRecording}
        onSave={() => save(false)}
        onSaveAndStart={() => save(true)}
        onUnlink={props.onUnlink}
      />
    </>
  )
}

/**
 * Clicking the pressed option selects it again, so a choice can be changed but not cleared.
 */
function GenderChoice({ value, onChange }: { value: Gender | undefined; onChange: (value: Gender) => void }) {
  return (
    <fieldset aria-label="Gender" className="flex gap-1.5">
      {GENDER_OPTIONS.map((option) => (
        <Button
          key={option.value}
          variant="outline"
          aria-pressed={option.value === value}
          onClick={() => onChange(option.value)}
          className={cn(
            'flex-1 border-line-strong px-0 font-normal shadow-none',
            option.value === value &&
              'border-primary! bg-background-primary-subtle! font-medium text-foreground-primary-default',
          )}
        >
          {option.label}
        </Button>
      ))}
    </fieldset>
  )
}
