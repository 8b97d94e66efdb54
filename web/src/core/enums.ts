/** String constants that several features store, compare and send. Use the member names in code. */
type ValueOf<T> = T[keyof T]

/** A session's phase. The values are persisted, so they must not change. */
export const SessionPhase = {
  IDLE: 'idle',
  RECORDING: 'recording',
  PAUSED: 'paused',
  PROCESSING: 'processing',
  OUTPUT: 'output',
  ERROR: 'error',
} as const
/**
 * The type shares its name with the object, which TypeScript allows because types and values are
 * kept apart, so one import brings both. It is the union of the values, 'idle' | 'recording' and
 * so on, and grows with each member added above. Without `as const` it would widen to plain
 * `string`.
 */
export type SessionPhase = ValueOf<typeof SessionPhase>

/** The model that writes the notes. */
export const ModelType = {
  PRO: 'pro',
  LITE: 'lite',
} as const
/**
 * Resolves to 'pro' | 'lite'. The keys are not part of it, so the string 'PRO' does not compile
 * where a `ModelType` is expected.
 */
export type ModelType = ValueOf<typeof ModelType>

/** The tabs of the template pages. */
export const TemplateTab = {
  MY_LIBRARY: 'my-library',
  NALVO_TEMPLATE_DIRECTORY: 'nalvo-template-directory',
  CUSTOM_TEMPLATES: 'custom-templates',
  TEMPLATE_DIRECTORY: 'template-directory',
} as const
/**
 * These values use hyphens, as in 'my-library', while the event and onboarding values below use
 * underscores. The union catches a mix-up: 'my_library' is not a `TemplateTab`.
 */
export type TemplateTab = ValueOf<typeof TemplateTab>

/** Names of usage events, for `telemetry.track`. */
export const AnalyticsEvent = {
  SCRIBEWEB_HOME: 'scribeweb_home',
  SCRIBEWEB_HOME_CLICKS: 'scribeweb_home_clicks',
  SCRIBEWEB_NEW_SESSION: 'scribeweb_new_session',
  SCRIBEWEB_SIDEBAR_CLICKS: 'scribeweb_sidebar_clicks',
  SCRIBEWEB_TEMPLATES_CLICKS: 'scribeweb_templates_clicks',
  SCRIBEWEB_API_WRAPPER: 'scribeweb_api_wrapper',
  SCRIBEWEB_ERRORS: 'scribeweb_errors',
  SCRIBEWEB_ONBOARD_PERSONALIZE: 'scribeweb_onboard_personalize',
  SCRIBEWEB_ONBOARD_PERSONALIZE_CLICKS: 'scribeweb_onboard_personalize_clicks',
  SCRIBEWEB_ONBOARD_WELCOME: 'scribeweb_onboard_welcome',
  SCRIBEWEB_ONBOARD_WELCOME_CLICKS: 'scribeweb_onboard_welcome_clicks',
  SCRIBEWEB_ONBOARD_SETUP: 'scribeweb_onboard_setup',
  SCRIBEWEB_ONBOARD_SETUP_CLICKS: 'scribeweb_onboard_setup_clicks',
  SCRIBEWEB_ONBOARD_COMPLETE: 'scribeweb_onboard_complete',
  SCRIBEWEB_ONBOARD_COMPLETE_CLICKS: 'scribeweb_onboard_complete_clicks',
  SCRIBEWEB_RESPONSE: 'scribeweb_response',
  SCRIBEWEB_SDK_CALLBACK: 'scribeweb_sdk_callback',
  SCRIBEWEB_FILE_UPLOAD_ERROR: 'scribeweb_file_upload_error',
  SCRIBEWEB_MR_UPLOAD_SUCCESS: 'scribeweb_mr_upload_success',
  SCRIBEWEB_MR_UPLOAD_FAILED: 'scribeweb_mr_upload_failed',
  SCRIBEWEB_MR_LOAD_FAILED: 'scribeweb_mr_load_failed',
  SCRIBEWEB_MR_DELETE_FAILED: 'scribeweb_mr_delete_failed',
  SCRIBEWEB_MR_PDF_LOAD_FAILED: 'scribeweb_mr_pdf_load_failed',
  SCRIBEWEB_DESKTOP_INSTALL: 'scribeweb_desktop_install',
} as const
/**
 * Each value is its member name in lower case, so they all start with 'scribeweb_'. Changing a
 * value still compiles wherever the member name is used, but the event is then sent under a
 * different name.
 */
export type AnalyticsEvent = ValueOf<typeof AnalyticsEvent>

/** The `type` property of a usage event, which says what it was about. */
export const AnalyticsEventType = {
  START_RECORDING: 'start_recording',
  UPLOAD_RECORDING: 'upload_recording',
  NEW_SESSION: 'new_session',
  TEMPLATES: 'templates',
  INTEGRATIONS: 'integrations',
  PROFILE: 'profile',
  CONTACT_US: 'contact_us',
  CREATE_TEMPLATE: 'create_template',
  GENERATE_TEMPLATE: 'generate_template',
  API_CALL: 'api_call',
  SDK_CALLBACK: 'sdk_callback',
  UNEXPECTED_ERROR: 'unexpected_error',
  SKIP: 'skip',
  SETUP: 'setup',
  SYSTEM_CHECKS: 'system_checks',
  START_NEW_SESSION: 'start_new_session',
  PAUSE_RECORDING: 'pause_recording',
  RESUME_RECORDING: 'resume_recording',
  END_RECORDING: 'end_recording',
  CANCEL_RECORDING: 'cancel_recording',
  ADD_NEW_PATIENT: 'add_new_patient',
  EDIT_PREFERENCES: 'edit_preferences',
  ADD_TRANSCRIPT: 'add_transcript',
  MICROPHONE_CLICKS: 'microphone_clicks',
  WHATS_NEW: 'whats_new',
} as const
/**
 * No value here also occurs in `AnalyticsEvent`, so passing one where the other type is declared
 * is a compile error.
 */
export type AnalyticsEventType = ValueOf<typeof AnalyticsEventType>

/** A doctor's progress through the onboarding. */
export const OnboardingState = {
  ONBOARDING_STARTED: 'onboarding_started',
  WELCOME_COMPLETED: 'welcome_completed',
  PREFERENCES_COMPLETED: 'preferences_completed',
  SETUP_CHECK_COMPLETED: 'setup_check_completed',
  ONBOARDING_COMPLETED: 'onboarding_completed',
  SKIP_SETUP: 'skip_setup',
  CUSTOMISATION_PENDING: 'customisation_pending',
  CUSTOMISATION_ADDED: 'customisation_added',
  CUSTOMISATION_SKIPPED: 'customisation_skipped',
  START_SETUP: 'start_setup',
  MICROPHONE_PERMISSION_GRANTED: 'microphone_permission_granted',
  SYSTEM_COMPATIBILITY_CHECK_COMPLETED: 'system_compatibility_check_completed',
  CONSULT_LANGUAGE_ADDED: 'consult_language_added',
  DEMO_SESSION_STARTED: 'demo_session_started',
  DEMO_SESSION_COMPLETED: 'demo_session_completed',
  DEMO_READ_SCRIPT: 'demo_read_script',
  DEMO_RECORD_SESSION: 'demo_record_session',
} as const
/**
 * A flat union that sets no order between the steps: 'skip_setup' is as valid as
 * 'onboarding_completed'. Like the other types here it exists only at compile time, so a string
 * that comes from outside is not checked against it at run time.
 */
export type OnboardingState = ValueOf<typeof OnboardingState>
