/*
 * Keeps the form state of the user defaults and saves it. The form is the stored preferences from
 * the app store with the user's changes on top, and a save merges only those changes into a
 * freshly read record before sending it whole. The system audio default is separate and goes
 * through updateDefault. Failures travel up as false or as a rejection to save, which turns both
 * into one error toast.
 */
import { useQueryClient } from '@tanstack/react-query'
import { useState } from 'react'
import { GENERIC_ERROR, SYSTEM_AUDIO_PREFERENCE_ENABLED } from '@/core/app-constants'
import { keepPageDuring, withAuthRetry } from '@/core/request'
import { useAppStore, type NamedOption, type UserLevelPreferences } from '@/core/store'
import { toast, useIsMounted } from '@/core/ui'
import { defaultsSaves, isAutoDetect, readServerLists, scribeConfigQueryKey } from '@/core/user-config'
import { getSDK, useSystemAudio } from '@/features/recording/engine'

/**
 * Most fields go out under their own names, but the consent is reduced to its value and sent as
 * scribe_enabled. The request is passed on as a function, because a promise that has already
 * started could not be sent a second time.
 */
function updateUserPreferences({
  userSelectedPreferences: preferences,
}: {
  userSelectedPreferences: UserLevelPreferences
}) {
  const data = {
    auto_download: preferences.auto_download,
    input_languages: preferences.input_languages,
    consultation_mode: preferences.consultation_mode,
    model_type: preferences.model_type,
    output_format_template: preferences.output_format_template,
    auto_detect_language: preferences.auto_detect_language,
    scribe_enabled: preferences.model_training_consent.value,
    integrations: preferences.integrations,
  }
  return withAuthRetry(
    () => getSDK().sessions.updateConfig({ data, request_type: 'user' }),
    'update config - user defaults',
  )
}

/** The whole record is written, so everything but the edits must be what the server holds now. */
async function saveEdits(edits: Partial<UserLevelPreferences>): Promise<boolean> {
  // Has to come before the merge, which takes the store's state after this read and not the values
  // of the last render. If the read fails, nothing is sent.
  if (!(await readServerLists())) return false
  const merged = { ...useAppStore.getState().userLevelPreferences, ...edits }
  // Derived from the merged languages, so the flag always matches the list that is sent with it,
  // whichever side the list came from.
  const preferences = { ...merged, auto_detect_language: merged.input_languages.some(isAutoDetect) }
  if (!(await updateUserPreferences({ userSelectedPreferences: preferences })).ok) return false
  // Only after the server has accepted the record; a failed save leaves the store, and so the
  // form's base, unchanged.
  useAppStore.getState().setUserLevelPreferences(preferences)
  return true
}

/** Options compare by id: the same template carries different extra fields in the library and in the defaults. */
const fingerprint = (preference: unknown) =>
  JSON.stringify(preference, (_key, value: unknown) =>
    Array.isArray(value) ? value.map((option: NamedOption) => option.id) : value,
  )

type Preference = keyof UserLevelPreferences

/** The form of the user defaults: the stored values with the doctor's edits on top. */
export function useUserDefaults(onSaved: () => void) {
  const queries = useQueryClient()
  const isMounted = useIsMounted()
  const stored = useAppStore((state) => state.userLevelPreferences)
  const { isSupported, systemAudioDefault, updateDefault } = useSystemAudio()
  // Holds each field touched since mounting, even one that was set back. With auto_download stored
  // as false, switching it on and off again leaves { auto_download: false } here, but nothing in
  // edits.
  const [chosen, setChosen] = useState<Partial<UserLevelPreferences>>({})
  // Undefined until the switch is touched; until then the form follows systemAudioDefault, even if
  // that changes later.
  const [editedSystemAudio, setSystemAudio] = useState<boolean>()
  const [isSaving, setIsSaving] = useState(false)

  // A choice that was taken back is no edit: it must not undo what another computer has saved since.
  const edits: Partial<UserLevelPreferences> = Object.fromEntries(
    Object.entries(chosen).filter(
      ([key, value]) => fingerprint(value) !== fingerprint(stored[key as Preference]),
    ),
  )
  const form = { ...stored, ...edits }
  const systemAudio = editedSystemAudio ?? systemAudioDefault
  const formChanged = Object.keys(edits).length > 0
  const systemAudioChanged = systemAudio !== systemAudioDefault
  // Checked on the whole form, not just the edits: a stored record without a mode also blocks
  // saving, even if only the system audio was changed.
  const isComplete = form.input_languages.length > 0 && !!form.consultation_mode && !!form.model_type

  async function write(): Promise<boolean> {
    if (systemAudioChanged) await updateDefault(systemAudio)
    if (!formChanged) return true
    if (!(await defaultsSaves.run(() => saveEdits(edits)))) return false
    // The promise settles once the active queries have been fetched again, so the form counts as
    // saving until then.
    await queries.invalidateQueries({ queryKey: scribeConfigQueryKey() })
    window.postMessage({ source: 'scribe-web', type: 'USER_DEFAULTS_UPDATED' }, '*')
    return true
  }

  async function save(): Promise<void> {
    setIsSaving(true)
    const saved = await keepPageDuring(write).catch(() => false)
    setIsSaving(false)
    if (!saved) return toast.error(GENERIC_ERROR)
    toast.success('User defaults updated successfully')
    // If the dialog was closed during the save, the toast still appears, but onSaved must not run:
    // it could close a dialog that has been opened again since.
    if (isMounted()) onSaved()
  }

  return {
    form,
    // Merges into the latest state, so two changes made before the next render are both kept.
    edit: (change: Partial<UserLevelPreferences>) => setChosen((current) => ({ ...current, ...change })),
    showsSystemAudio: SYSTEM_AUDIO_PREFERENCE_ENABLED && isSupported,
    systemAudio,
    setSystemAudio,
    canSave: isComplete && (formChanged || systemAudioChanged),
    isSaving,
    save,
  }
}
