import { useQueryClient } from '@tanstack/react-query'
import { useState } from 'react'
import { GENERIC_ERROR, SYSTEM_AUDIO_PREFERENCE_ENABLED } from '@/core/app-constants'
import { withAuthRetry } from '@/core/request'
import { useAppStore, type NamedOption, type UserLevelPreferences } from '@/core/store'
import { toast, useIsMounted } from '@/core/ui'
import { ensureServerListsKnown, scribeConfigQueryKey } from '@/core/user-config'
import { getSDK, useSystemAudio } from '@/features/recording/engine'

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

/** The whole record is written, so everything but the edits must be what the server really holds. */
async function saveEdits(edits: Partial<UserLevelPreferences>): Promise<boolean> {
  if (!(await ensureServerListsKnown())) return false
  const preferences = { ...useAppStore.getState().userLevelPreferences, ...edits }
  if ((await updateUserPreferences({ userSelectedPreferences: preferences })).status_code >= 400) return false
  useAppStore.getState().setUserLevelPreferences(preferences)
  return true
}

/** Options compare by id: the same template carries different extra fields in the library and in the defaults. */
const fingerprint = (preferences: UserLevelPreferences) =>
  JSON.stringify(preferences, (_key, value: unknown) =>
    Array.isArray(value) ? value.map((option: NamedOption) => option.id) : value,
  )

/** The form of the user defaults: the stored values with the doctor's edits on top. */
export function useUserDefaults(onSaved: () => void) {
  const queries = useQueryClient()
  const isMounted = useIsMounted()
  const stored = useAppStore((state) => state.userLevelPreferences)
  const { isSupported, systemAudioDefault, updateDefault } = useSystemAudio()
  const [edits, setEdits] = useState<Partial<UserLevelPreferences>>({})
  const [editedSystemAudio, setSystemAudio] = useState<boolean>()
  const [isSaving, setIsSaving] = useState(false)

  const form = { ...stored, ...edits }
  const systemAudio = editedSystemAudio ?? systemAudioDefault
  const formChanged = fingerprint(form) !== fingerprint(stored)
  const systemAudioChanged = systemAudio !== systemAudioDefault
  const isComplete = form.input_languages.length > 0 && !!form.consultation_mode && !!form.model_type

  async function write(): Promise<boolean> {
    if (systemAudioChanged) await updateDefault(systemAudio)
    if (!formChanged) return true
    if (!(await saveEdits(edits))) return false
    await queries.invalidateQueries({ queryKey: scribeConfigQueryKey() })
    window.postMessage({ source: 'scribe-web', type: 'USER_DEFAULTS_UPDATED' }, '*')
    return true
  }

  async function save(): Promise<void> {
    setIsSaving(true)
    const saved = await write().catch(() => false)
    setIsSaving(false)
    if (!saved) return toast.error(GENERIC_ERROR)
    toast.success('User defaults updated successfully')
    if (isMounted()) onSaved()
  }

  return {
    form,
    edit: (change: Partial<UserLevelPreferences>) => setEdits((current) => ({ ...current, ...change })),
    showsSystemAudio: SYSTEM_AUDIO_PREFERENCE_ENABLED && isSupported,
    systemAudio,
    setSystemAudio,
    canSave: isComplete && (formChanged || systemAudioChanged),
    isSaving,
    save,
  }
}
