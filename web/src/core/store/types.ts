import type { ReactNode } from 'react'
import type { SessionPatient } from './patient-types'

export interface NamedOption {
  id: string
  name: string
}

export interface DescribedOption extends NamedOption {
  desc?: string
}

/** "consultation" or "dictation", or another mode that the server offers. */
export type ConsultationModeId = string
/** "pro" or "lite". */
export type ModelTypeId = string

/** An output template of the doctor's library. */
export interface TemplateOption extends NamedOption {
  template_type?: string
}

export interface FavouriteNote extends NamedOption {
  added_at?: string | number
}

/** One half of the print letterhead: an image band or blank space. */
export type PrintLayoutElement =
  | {
      type: 'image'
      url?: string
      data?: string
      content_type?: string
      width: number
      height: number
      unit: string
    }
  | { type: 'margin'; width: number; height: number; unit: string }

/** What the service offers this user, and the user's print and note settings. */
export interface AppConfig {
  supported_languages: NamedOption[]
  output_template_formats: TemplateOption[]
  consultation_modes: DescribedOption[]
  supported_integrations: NamedOption[]
  max_selection: { supported_languages: number; supported_output_formats: number; consultation_modes: number }
  print_header?: PrintLayoutElement | null
  print_footer?: PrintLayoutElement | null
  print_compact?: boolean
  notes_ids?: FavouriteNote[]
  ai_memory_enabled?: boolean
}

/** The doctor's defaults for new sessions. */
export interface UserLevelPreferences {
  input_languages: NamedOption[]
  output_language: string
  output_format_template: TemplateOption[]
  consultation_mode: ConsultationModeId
  use_audio_cues: boolean
  auto_download: boolean
  auto_detect_language: boolean
  model_type: ModelTypeId
  model_training_consent: { value: boolean; editable: boolean }
  integrations: NamedOption[]
}

/** The signed-in doctor and workspace. */
export interface LoggedInUserDetails {
  oid?: string
  uuid?: string
  'b-id'?: string
  'w-id'?: string
  /** Workspace name. */
  'w-n'?: string
  /** Salutation. */
  s?: string
  fn?: string
  mn?: string
  ln?: string
  gen?: string
  [key: string]: unknown
}

export interface UserRegion {
  isIndia: boolean
  country: string
  countryCode: string
  region?: string
  regionCode?: string
}

export interface MicrophoneChoice {
  deviceId: string
  label: string
}

export interface QueueSelection {
  clinicId: string | null
  /** "all" or a doctor's id. */
  doctorId: string | null
  queueIds: string[] | null
  /** The day on which `queueIds` was chosen. */
  queuesChosenOn?: number
  /** Start of the shown day in epoch milliseconds; null means today. */
  dayStartMs: number | null
  /** The day on which `dayStartMs` was chosen. On the next day the queue shows today again. */
  dayChosenOn?: number
}

/** Data passed to the new-session page when a recording is started from the queue or the tray. */
export interface PendingQueueHandoff {
  appointmentId: string | null
  encounterId?: string | undefined
  doctorId: string | null
  clinicId: string | null
  patient: SessionPatient | null
  teleLink: string | null
  partnerSource: string | null
  partnerConversationId: string | null
}

/** The template being created or edited. */
export interface EditableTemplate {
  id?: string
  title?: string
  desc?: string
  default?: boolean
  section_ids?: string[]
}

/** The one global warning. */
export interface WarningInfo {
  message?: string
  Icon?: ReactNode
  ActionComponent?: ReactNode
  listHeader?: string
  listItems?: string[]
  /** Shown as "warning" when it is absent. */
  type?: 'error' | 'warning' | 'success'
  /** The screen that shows it, such as "recording" or "start_session". */
  screen?: string
  autoCloseMs?: number
}

/** The strip at the top of the window. */
export interface BannerInfo {
  title?: string
  subtitle?: string
  ActionComponent?: ReactNode
  showBannerCrossIcon?: boolean
  /** Milliseconds until it is dismissed automatically. */
  bannerTimeout?: number
}
