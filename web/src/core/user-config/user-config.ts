/*
 * Describes the configuration as the service sends it and turns an unknown response into that
 * form. `toUserConfig` converts the lists and nested objects that the store mirror goes through,
 * and lets the remaining fields through as they came. Each top-level field may be missing, so
 * whoever reads one must supply a default, as the store mirror does.
 */
import { isRecord } from '@common/is-record.ts'
import { fieldText, identifiedEntriesOf, namedEntriesOf } from '@common/outside-data.ts'
import type { OnboardingState } from '@/core/enums'
import type {
  DescribedOption,
  FavouriteNote,
  LoggedInUserDetails,
  NamedOption,
  PrintLayoutElement,
  TemplateOption,
} from '@/core/store'

/** The user's configuration from the service: available options, saved defaults, letterhead and favourites. */
export interface UserConfig {
  supported_languages?: NamedOption[]
  consultation_modes?: DescribedOption[]
  /** How many of each the user may pick. */
  max_selection?: {
    supported_languages: number
    supported_output_formats: number
    consultation_modes: number
  }
  user_details?: LoggedInUserDetails
  /**
   * Null if none were saved; the store mirror then keeps the languages in the store or picks the
   * region's.
   */
  selected_preferences?: {
    languages?: NamedOption[]
    output_formats?: TemplateOption[]
    consultation_mode?: string
    use_audio_cues?: boolean
    auto_download?: boolean
    model_type?: string
  } | null
  header?: PrintLayoutElement | null
  footer?: PrintLayoutElement | null
  print_compact?: boolean
  notes_ids?: FavouriteNote[]
  supported_integrations?: NamedOption[]
  integrations?: NamedOption[]
  /** Here, or inside `settings`. */
  ai_memory_enabled?: boolean
  settings?: {
    model_training_consent?: { value: boolean; editable: boolean }
    ai_memory_enabled?: boolean
  } | null
  onboarding_step?: OnboardingState | null
}

/** Fixes what would break a screen that shows the options. Null if this isn't a configuration. */
export function toUserConfig(data: unknown): UserConfig | null {
  if (!isRecord(data)) return null
  // This only gives `data` a type and checks nothing, so the lines below test or convert the raw
  // values before using them.
  const config: UserConfig = data
  // A value that isn't an object becomes null, the same as no saved preferences, so it is never
  // spread into the result.
  const saved = isRecord(data['selected_preferences']) ? config.selected_preferences : null
  const user = isRecord(data['user_details']) ? config.user_details : undefined
  return {
    ...config,
    user_details: user && { ...user, oid: fieldText(user.oid) },
    supported_languages: namedEntriesOf(data['supported_languages']),
    consultation_modes: namedEntriesOf(data['consultation_modes'])?.map((mode) => ({
      ...mode,
      desc: fieldText(mode['desc']),
    })),
    supported_integrations: namedEntriesOf(data['supported_integrations']),
    integrations: namedEntriesOf(data['integrations']),
    notes_ids: identifiedEntriesOf(data['notes_ids']),
    selected_preferences: saved && {
      ...saved,
      languages: namedEntriesOf(saved.languages),
      output_formats: namedEntriesOf(saved.output_formats),
    },
  }
}
