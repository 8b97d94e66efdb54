/*
 * Shows a form for one session's input languages, output template, mode and model, and holds the
 * edits in local state until they are submitted. The first values come from initialForm, each
 * control merges its change into that state, and isValidForm gates both ways of saving. Submitting
 * hands the form to saveSessionSettings and closes the dialog at once. The checkbox in the footer
 * writes the same values as the user's defaults instead and leaves the dialog open.
 */
import { useQueryClient } from '@tanstack/react-query'
import { useId, useState, type SyntheticEvent } from 'react'
import { useAppStore, type UserLevelPreferences } from '@/core/store'
import {
  Button,
  Checkbox,
  Dialog,
  DialogClose,
  DialogContent,
  Field,
  OptionMultiSelect,
  OptionSelect,
  SearchableSelect,
} from '@/core/ui'
import { autoDetectFirst, languageChoice, MODEL_TYPES } from '@/core/user-config'
import { hasSameSettings } from '@/features/recording/engine'
import { initialForm, isValidForm, saveAsDefaults, saveSessionSettings } from './session-settings'

interface EditDetailsDialogProps {
  open: boolean
  onOpenChange: (open: boolean) => void
  sessionID: string
}

/**
 * The upper limit for the language control; the lower limit of one language is kept by
 * isValidForm.
 */
const MAX_LANGUAGES = 4

/** The settings of one session that has not been recorded yet. It is remounted each time it opens. */
export function EditDetailsDialog({ open, onOpenChange, sessionID }: EditDetailsDialogProps) {
  const id = useId()
  const queryClient = useQueryClient()
  const { supported_languages, consultation_modes } = useAppStore((state) => state.appConfig)
  const templates = useAppStore((state) => state.userSelectedTemplatesList)
  const defaults = useAppStore((state) => state.userLevelPreferences)
  // The initializer runs only on mount, so a later change of sessionID or of the stored settings
  // does not reach the form.
  const [form, setForm] = useState(() => initialForm(sessionID))
  const [isSavingDefaults, setIsSavingDefaults] = useState(false)
  // Merges into the form of the current render, so of two calls made in one render only the second
  // would last. A control that changes two fields must pass them together, as the language control
  // does with the languages and the auto-detect flag from languageChoice.
  const change = (fields: Partial<UserLevelPreferences>) => setForm({ ...form, ...fields })
  const isValid = isValidForm(form)
  // Compared with the store on each render, so the checkbox follows by itself once saveAsDefaults
  // has put the form there, and an edit away from the defaults clears it.
  const isDefault = hasSameSettings(form, defaults)

  const submit = (event: SyntheticEvent) => {
    event.preventDefault()
    // Not awaited, since the dialog closes without knowing the outcome; a refused change is
    // reported by saveSessionSettings itself.
    void saveSessionSettings(sessionID, form)
    onOpenChange(false)
  }
  const setAsDefault = async () => {
    // Disables the checkbox during the save, so that a second click cannot start another. A save
    // that ends in an error toast resolves as well, so the flag is cleared then too.
    setIsSavingDefaults(true)
    await saveAsDefaults(form, queryClient)
    setIsSavingDefaults(false)
  }

  // The submit button is rendered outside the form element, so it reaches the form through its
  // form attribute, which must match the form's id.
  const footer = (
    <>
      <span className="mr-auto flex items-center gap-2">
        <Checkbox
          id={`${id}-default`}
          checked={isDefault}
          disabled={!isValid || isDefault || isSavingDefaults}
          onCheckedChange={() => void setAsDefault()}
        />
        <label htmlFor={`${id}-default`}>Set as default</label>
      </span>
      <DialogClose asChild>
        <Button variant="outline">Cancel</Button>
      </DialogClose>
      <Button type="submit" form={id} disabled={!isValid}>
        Save changes
      </Button>
    </>
  )
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent
        title="Edit Details"
        description="Make changes to your patient settings here. Click save when you're done."
        footer={footer}
      >
        <form id={id} onSubmit={submit} className="flex flex-col gap-4">
          <Field label="Input Language(s)">
            {(control) => (
              <OptionMultiSelect
                id={control.id}
                options={autoDetectFirst(supported_languages)}
                selected={form.input_languages}
                onSelectionChange={(selection) => change(languageChoice(selection))}
                maxSelections={MAX_LANGUAGES}
                placeholder="Select input languages"
              />
            )}
          </Field>
          <Field label="Output format(s)">
            {(control) => (
              <SearchableSelect
                id={control.id}
                value={form.output_format_template[0]?.id}
                options={templates}
                onSelectionChange={(chosen) =>
                  change({ output_format_template: templates.filter((template) => template.id === chosen) })
                }
                placeholder="Select output format"
                searchPlaceholder="Search templates..."
              />
            )}
          </Field>
          <Field label="Mode">
            {(control) => (
              <OptionSelect
                {...control}
                value={form.consultation_mode}
                options={consultation_modes}
                onSelectionChange={(consultation_mode) => change({ consultation_mode })}
                placeholder="Select mode"
              />
            )}
          </Field>
          <Field label="Model">
            {(control) => (
              <OptionSelect
                {...control}
                value={form.model_type}
                options={MODEL_TYPES}
                onSelectionChange={(model_type) => change({ model_type })}
                placeholder="Select model"
                side="top"
                avoidCollisions={false}
              />
            )}
          </Field>
        </form>
      </DialogContent>
    </Dialog>
  )
}
