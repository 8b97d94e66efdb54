/*
 * Supplies the starting values of the store and of a single session, and turns warning and banner
 * infos into flat store fields. Most defaults are functions, so that each caller gets its own
 * arrays and maps; the constants are shared objects and must be replaced, not mutated.
 * `defaultState` is put together from the other pieces, and the session defaults are also laid
 * under stored sessions after a reload.
 */
import type { SessionContent, SessionUiState } from './session-types'
import type { AppStoreState } from './state'
import type { BannerInfo, UserLevelPreferences, WarningInfo } from './types'

/**
 * Serves both as the initial value and as the patch that clears the recording id, so clearing
 * twice changes nothing.
 */
export const NO_RECORDING = { recording_session_id: '' }

export const defaultMaxSelection = () => ({
  supported_languages: 2,
  supported_output_formats: 1,
  consultation_modes: 1,
})

export const defaultPreferences = (): UserLevelPreferences => ({
  input_languages: [],
  output_language: '',
  output_format_template: [],
  consultation_mode: '',
  use_audio_cues: false,
  auto_download: false,
  auto_detect_language: false,
  model_type: 'pro',
  model_training_consent: { value: true, editable: false },
  integrations: [],
})

/**
 * A reload brings a session back to these values, except for the tab, last note, transcript
 * language and `shared_to`.
 */
export const defaultSessionUi = (): SessionUiState => ({
  loading: false,
  selected_tab: 'context',
  last_note: '',
  selected_transcript_lang: '',
  save_status_by_doc: {},
  transcript_loading: {},
  pending_paste_scroll_doc_id: null,
  pending_paste_scroll_position: null,
  pending_reload_doc_id: null,
  regenerating_doc_id: null,
  load_status_by_doc: {},
  context_summary_loading: false,
  patient_being_linked: null,
  is_patient_changing: false,
  shared_to: null,
})

/** Initial values of the live recording state, which does not survive a reload. */
export const initialRecordingState = () => ({
  session_duration: 0,
  audio_amplitudes: [],
  is_speaking: false,
  uploaded_chunks: [],
  upload_progress: { success: 0, total: 0 },
})

/**
 * A session that was stored without some of these fields gets them from here when it is restored.
 */
export const defaultSessionContent = (): SessionContent => ({
  phase: 'idle',
  error: null,
  patient_details: null,
  created_at: '',
  upload_url: {},
  expires_at: '',
  tele_link: null,
  ...initialRecordingState(),
  audio_matrix: null,
  additional_data: {},
  conversation_id: null,
  session_config: null,
  session_context: {},
  user_status: '',
  context: [],
  transcript: [],
  documents: [],
  ui: defaultSessionUi(),
})

/**
 * Returns every key even when the info lacks it. The explicit undefined overwrites the previous
 * value: a warning without `autoCloseMs` doesn't inherit the last one's delay.
 */
export const warningFields = (info: WarningInfo) => ({
  warningMessage: info.message,
  warningIcon: info.Icon,
  warningAction: info.ActionComponent,
  warningListHeader: info.listHeader,
  warningListItems: info.listItems,
  warningType: info.type,
  warningScreen: info.screen,
  warningAutoCloseMs: info.autoCloseMs,
})

/**
 * Leaves out `bannerNumber`, which `setBannerInfo` raises itself.
 */
export const bannerFields = (info: BannerInfo) => ({
  bannerTitle: info.title,
  bannerSubtitle: info.subtitle,
  bannerActionComponent: info.ActionComponent,
  showBannerCrossIcon: info.showBannerCrossIcon,
  bannerTimeout: info.bannerTimeout,
})

/**
 * Computed when the module loads, so `bannerFields` has to be defined above it.
 */
export const NO_BANNER = bannerFields({ showBannerCrossIcon: true })

export const defaultState = (): AppStoreState => ({
  workspaceID: '',
  appConfig: {
    supported_languages: [],
    output_template_formats: [],
    consultation_modes: [],
    supported_integrations: [],
    max_selection: defaultMaxSelection(),
  },
  userLevelPreferences: defaultPreferences(),
  playAudioCues: false,
  ...warningFields({}),
  searchedPatientsList: [],
  templateData: null,
  userSelectedTemplatesList: [],
  templateNameById: {},
  templateAction: 'create',
  loggedInUserDetails: null,
  userRegion: null,
  selectedMicrophone: null,
  systemAudioDefault: true,
  sessionSystemAudioOverride: null,
  refreshPastSessionsCallback: null,
  ...NO_BANNER,
  bannerNumber: 0,
  onboarding_state: null,
  sidebarActiveTab: 'past_sessions',
  isRecordsTabActive: false,
  isVitalsGridOpen: false,
  queueCount: null,
  queueSelection: { clinicId: null, doctorId: null, queueIds: null, dayStartMs: null },
  queueRecordingAppointmentId: null,
  fullScreenLoaderCount: 0,
  pendingQueueHandoff: null,
  autoStartRecording: false,
  completedQueueAppointments: [],
  sessionV2Ongoing: NO_RECORDING,
  newSessionId: '',
  patientsByOid: {},
  sessionV2ContentById: {},
})
