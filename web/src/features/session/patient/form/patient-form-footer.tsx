/*
 * Draws the buttons under the patient form: unlinking and saving changes when editing, saving with
 * or without starting a recording when adding. It keeps no state of its own. The flags passed by
 * the parent decide which buttons show, whether they are enabled and what their hints say, and
 * clicks go straight to the parent's callbacks.
 */
import { Button, cn, Hint, type ButtonProps } from '@/core/ui'
import { StartRecordingIcon } from '@/features/recording/ui'

interface PatientFormFooterProps {
  isEditMode: boolean
  isValid: boolean
  isDirty: boolean
  isSaving: boolean
  canStartRecording: boolean
  onSave: () => void
  onSaveAndStart: () => void
  onUnlink: () => void
}

export function PatientFormFooter(props: PatientFormFooterProps) {
  const { isEditMode, isValid, isDirty, isSaving } = props
  // An edit needs a change as well as valid fields, while a new patient needs only the valid
  // fields. During a save every button here is disabled, so a second request can't be started from
  // the footer.
  const canSave = isValid && !isSaving && (isDirty || !isEditMode)
  // Offered only for a new patient. The plain save button then drops to the outline look beside
  // it.
  const offersStart = !isEditMode && props.canStartRecording
  const editHint = canSave ? 'Save the updated details' : 'Change a detail to save'
  const addHint = isValid ? 'Save and link this patient to the session' : 'Enter name, age and gender to save'
  return (
    <footer className={cn('flex gap-2 border-t px-4 py-3', isEditMode ? 'justify-between' : 'justify-end')}>
      {isEditMode && (
        <HintedButton
          hint="Unlinks the patient from this session. Their record is not deleted."
          variant="quiet"
          className="-ml-2 px-2 text-danger not-disabled:hover:bg-danger-soft not-disabled:hover:text-danger-strong"
          disabled={isSaving}
          onClick={props.onUnlink}
        >
          Unlink patient
        </HintedButton>
      )}
      <HintedButton
        hint={isEditMode ? editHint : addHint}
        variant={offersStart ? 'outline' : 'primary'}
        disabled={!canSave}
        onClick={props.onSave}
      >
        {isSaving ? 'Saving...' : isEditMode ? 'Save changes' : 'Save patient'}
      </HintedButton>
      {offersStart && (
        <HintedButton
          hint={
            isValid ? 'Save the patient and start transcribing now' : 'Enter name, age and gender to start'
          }
          disabled={!canSave}
          onClick={props.onSaveAndStart}
        >
          <StartRecordingIcon width={24} height={18} />
          Save and start
        </HintedButton>
      )}
    </footer>
  )
}

/** A disabled button gets no pointer events, so the hint is attached to a wrapper. */
function HintedButton({ hint, ...button }: ButtonProps & { hint: string }) {
  return (
    <Hint text={hint}>
      <span className="inline-flex">
        <Button {...button} />
      </span>
    </Hint>
  )
}
