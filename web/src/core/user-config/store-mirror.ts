import {
  defaultMaxSelection,
  defaultPreferences,
  useAppStore,
  type FavouriteNote,
  type NamedOption,
  type TemplateOption,
  type UserLevelPreferences,
} from '@/core/store'
import { CONSULTATION_MODES, DEFAULT_TEMPLATES, INPUT_LANGUAGES } from './options'
import type { UserConfig } from './user-config'

let mirrored = false

/** False while the store holds defaults in place of the doctor's configuration. */
export const isUserConfigMirrored = () => mirrored

/** Screens read the store, not the configuration: this copies it there, with defaults for what is missing. */
export function mirrorUserConfig(config: UserConfig | null | undefined, libraryIsKnown: boolean): void {
  mirrored = false
  if (!config) {
    mirrorDefaults()
    return
  }
  try {
    mirrored = true
    mirror(config, libraryIsKnown)
  } catch (error) {
    mirrored = false
    console.error('Error fetching settings:', error)
    mirrorDefaults()
  }
}

function mirrorDefaults(): void {
  const store = useAppStore.getState()
  store.setAppConfig({
    supported_languages: [...INPUT_LANGUAGES],
    output_template_formats: [...DEFAULT_TEMPLATES],
    consultation_modes: [...CONSULTATION_MODES],
    max_selection: defaultMaxSelection(),
    supported_integrations: [],
  })
  store.setUserLevelPreferences(preferencesOfRegion())
}

/** What the latest preferences by region hold. The doctor has chosen no other languages while the store has these. */
let languagesOfRegion: NamedOption[] = []

function preferencesOfRegion(): UserLevelPreferences {
  const inIndia = useAppStore.getState().userRegion?.isIndia === true
  languagesOfRegion = INPUT_LANGUAGES.slice(inIndia ? 0 : 1, inIndia ? 1 : 2)
  return {
    ...defaultPreferences(),
    input_languages: languagesOfRegion,
    output_language: 'en-IN',
    output_format_template: [DEFAULT_TEMPLATES[0]],
    consultation_mode: 'consultation',
  }
}

function mirror(config: UserConfig, libraryIsKnown: boolean): void {
  const store = useAppStore.getState()
  store.setWorkspaceID(config.user_details?.['w-id'] ?? '')

  const library = store.userSelectedTemplatesList.map((template) => ({
    ...template,
    template_type: 'custom',
  }))
  const templates = library.length ? library : [...DEFAULT_TEMPLATES]
  // Keep the current library if the read failed: adding a template writes the whole list back.
  if (libraryIsKnown) store.setUserSelectedTemplatesList(templates)

  const languages = config.supported_languages ?? [...INPUT_LANGUAGES]
  store.setAppConfig({
    supported_languages: languages,
    consultation_modes: config.consultation_modes ?? [...CONSULTATION_MODES],
    max_selection: config.max_selection ?? defaultMaxSelection(),
    output_template_formats: templates,
    print_header: config.header ?? null,
    print_footer: config.footer ?? null,
    print_compact: config.print_compact ?? false,
    notes_ids: withKnownTimes(config.notes_ids ?? [], store.appConfig.notes_ids ?? []),
    supported_integrations: config.supported_integrations ?? [],
    ai_memory_enabled: (config.ai_memory_enabled ?? config.settings?.ai_memory_enabled) === true,
  })

  const current = store.userLevelPreferences
  if (config.selected_preferences) {
    store.setUserLevelPreferences(savedPreferences(config, languages, libraryIsKnown ? templates : null))
  } else if (!current.input_languages.length) {
    // No session can be created without a language.
    store.setUserLevelPreferences(preferencesOfRegion())
  } else if (current.input_languages === languagesOfRegion) {
    // The region may have been unknown until now.
    store.setUserLevelPreferences({ ...current, input_languages: preferencesOfRegion().input_languages })
  }

  // Saving the defaults writes the consent back, so copy it even if no preferences were saved.
  const model_training_consent = config.settings?.model_training_consent
  if (model_training_consent && !config.selected_preferences)
    store.setUserLevelPreferences({ ...useAppStore.getState().userLevelPreferences, model_training_consent })
}

/** The service may omit when a note was added; keep the time from the store. */
function withKnownTimes(notes: FavouriteNote[], known: FavouriteNote[]): FavouriteNote[] {
  const times = new Map(known.flatMap(({ id, added_at }) => (added_at ? [[id, added_at] as const] : [])))
  return notes.map((note) => {
    const added_at = note.added_at ?? times.get(note.id)
    return added_at ? { ...note, added_at } : note
  })
}

/** `templates` is null when the library could not be read: the saved output template is then kept as it is. */
function savedPreferences(
  config: UserConfig,
  languages: NamedOption[],
  templates: TemplateOption[] | null,
): UserLevelPreferences {
  const saved = config.selected_preferences ?? {}
  const defaults = defaultPreferences()
  const offered = (options: NamedOption[]) => {
    const ids = new Set(options.map((option) => option.id))
    return (option: NamedOption) => ids.has(option.id)
  }
  const formats = saved.output_formats ?? []
  const offeredFormats = templates ? formats.filter(offered(templates)) : formats
  // If the saved one was removed from the library, the first one takes its place. A new template comes
  // first on screen, but doesn't replace it.
  const inUse = useAppStore.getState().userLevelPreferences.output_format_template
  const replacement =
    formats.length && templates ? [...inUse.filter(offered(templates)), ...templates].slice(0, 1) : []
  const chosen = (saved.languages ?? []).filter(offered(languages))
  const input_languages = chosen.length ? chosen : [...languages, ...INPUT_LANGUAGES].slice(0, 1)
  return {
    input_languages,
    output_language: '',
    output_format_template: offeredFormats.length ? offeredFormats : replacement,
    consultation_mode: saved.consultation_mode || 'consultation',
    use_audio_cues: saved.use_audio_cues ?? false,
    auto_download: saved.auto_download ?? false,
    auto_detect_language: input_languages.some((language) => language.id === 'auto_detect'),
    model_type: saved.model_type || defaults.model_type,
    model_training_consent: config.settings?.model_training_consent ?? defaults.model_training_consent,
    integrations: config.integrations ?? [],
  }
}
