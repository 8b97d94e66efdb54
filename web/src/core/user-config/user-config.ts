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
