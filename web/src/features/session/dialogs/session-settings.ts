/*
 * Turns a session's stored settings into an editable form, and saves such a form either to the
 * session or as the user's defaults. Session saves go through changeSessionSettings in the engine.
 * Default saves go to the server first and reach the store only once it has accepted them. A
 * refused save is shown to the user rather than returned to the caller.
 */
import type { QueryClient } from '@tanstack/react-query'
import { GENERIC_ERROR } from '@/core/app-constants'
import { AnalyticsEvent, AnalyticsEventType } from '@/core/enums'
import { tellDoctor } from '@/core/messages'
import { keepPageDuring, withAuthRetry } from '@/core/request'
import { sessionOf, useAppStore, type SessionConfig, type UserLevelPreferences } from '@/core/store'
import { telemetry } from '@/core/telemetry'
import { toast } from '@/core/ui'
import { defaultsSaves, isAutoDetect, readServerLists, scribeConfigQueryKey } from '@/core/user-config'
import { changeSessionSettings, scribeService } from '@/features/recording/engine'

/** The doctor's defaults, overlaid with the session's own settings. */
export function initialForm(sessionId: string): UserLevelPreferences {
  const { userLevelPreferences: defaults, userSelectedTemplatesList: templates } = useAppStore.getState()
  const config = sessionOf(sessionId)?.session_config
  // This returns the store's own object, not a copy, so callers must build a new object for a
  // change and never write into it.
  if (!config) return defaults
  // An empty mode or model falls back to the default, but the languages are taken as they are,
  // even if there are none. The auto-detect flag is worked out from these languages, because the
  // one in the defaults belongs to a different selection.
  return {
    ...defaults,
    input_languages: config.input_languages,
    // A session that was loaded has no names for them, and defaults without a name are ignored
    output_format_template: config.output_format_template.map(
      (chosen) => templates.find(({ id }) => id === chosen.id) ?? chosen,
    ),
    consultation_mode: config.consultation_mode || defaults.consultation_mode,
    model_type: config.model_type || defaults.model_type,
    auto_detect_language: config.input_languages.some(isAutoDetect),
  }
}

/**
 * Templates are not checked, so a form without one is valid.
 */
export const isValidForm = (form: SessionConfig) =>
  form.input_languages.length > 0 && form.consultation_mode !== '' && form.model_type !== ''

export async function saveSessionSettings(sessionId: string, form: SessionConfig): Promise<void> {
  const { input_languages, output_format_template, consultation_mode, model_type } = form
  telemetry.log({ name: AnalyticsEvent.SCRIBEWEB_NEW_SESSION, type: AnalyticsEventType.EDIT_PREFERENCES })
  // The dialog passes a whole UserLevelPreferences object, so the four session fields are picked
  // out to keep the likes of auto_download out of the session's config.
  const config = { input_languages, output_format_template, consultation_mode, model_type }
  if (!(await changeSessionSettings(sessionId, config)))
    tellDoctor({ sessionId, text: 'The new settings could not be saved. The earlier ones apply.' })
}

/**
 * keepPageDuring is on the outside, so it also covers the time before defaultsSaves.run starts
 * writeDefaults.
 */
export const saveAsDefaults = (chosen: UserLevelPreferences, queryClient: QueryClient): Promise<void> =>
  keepPageDuring(() => defaultsSaves.run(() => writeDefaults(chosen, queryClient)))

async function writeDefaults(chosen: UserLevelPreferences, queryClient: QueryClient): Promise<void> {
  // What the dialog does not show is written too, and must be what the server holds now.
  if (!(await readServerLists())) return toast.error(GENERIC_ERROR)
  // Read after the await, because the form was filled when the dialog opened and its copies of
  // these three may be older.
  const { auto_download, model_training_consent, integrations } = useAppStore.getState().userLevelPreferences
  const form = { ...chosen, auto_download, model_training_consent, integrations }
  // The consent is sent as scribe_enabled, by its value alone. The integrations are not sent, but
  // form carries them for the store update below.
  const data = {
    auto_download: form.auto_download,
    input_languages: form.input_languages,
    consultation_mode: form.consultation_mode,
    model_type: form.model_type,
    output_format_template: form.output_format_template,
    auto_detect_language: form.auto_detect_language,
    scribe_enabled: form.model_training_consent.value,
  }
  // A thrown request becomes null and so ends in the same branch as a refused one, with the
  // generic message.
  const response = await withAuthRetry(
    () => scribeService.updateConfig({ request_type: 'user', data }),
    'update config - user defaults',
  ).catch(() => null)
  if (!response?.ok) return toast.error(response?.message || GENERIC_ERROR)
  useAppStore.getState().setUserLevelPreferences(form)
  // The cached config predates this save, so it is marked stale. The save counts as done without
  // waiting for the refetch.
  void queryClient.invalidateQueries({ queryKey: scribeConfigQueryKey() })
}
