/** Constants shared by the agent platform and the application. */

export const TIRSA_CHANNELS = { WIDGET: 'widget', WEB: 'web', SIDE_PANEL: 'side_panel' } as const
/**
 * Derived from the object, so a channel added there widens this type by itself.
 */
export type TirsaChannel = (typeof TIRSA_CHANNELS)[keyof typeof TIRSA_CHANNELS]
/**
 * `HttpClient` sends this as "x-channel" unless the headers given to it name another channel.
 */
export const DEFAULT_CHANNEL = TIRSA_CHANNELS.WIDGET

/** The kinds of user input that an agent can allow. */
export const TIRSA_CONVERSATION = { TEXT: 'text', FILE: 'file', AUDIO: 'audio', VOICE: 'voice' } as const

export const USER_FEEDBACK = { LIKE: 'LIKE', DISLIKE: 'DISLIKE', NONE: 'NONE' } as const
/**
 * 'NONE' is a value of its own, distinct from leaving out the optional `feedback` of a
 * `FeedbackRequest`.
 */
export type UserFeedback = (typeof USER_FEEDBACK)[keyof typeof USER_FEEDBACK]

/** The input components that a tool call can ask for. */
export const TIRSA_COMPONENTS = {
  MOBILE: 'mobile_number',
  OTP: 'otp',
  EMAIL: 'email_address',
  PILL: 'pills',
  MULTI: 'multi',
  DOCTOR_CARD: 'doctor_card',
  CARD: 'card',
  MEDIA_CARD: 'media_card',
} as const

export const TIRSA_EICITATION_STATUS = {
  PROGRESS: 'progress',
  SUCCESS: 'success',
  FAILURE: 'failure',
} as const

export const TIRSA_TOOL_FORMATS = { DEFAULT: 'default', CUSTOM: 'custom' } as const

/**
 * Not interchangeable with the callback names below, though most keys match: `DOCTOR_DETAILS` is
 * 'doctor_details' here and 'get_doctor_details' there. `GET_LOCATION` has no callback entry.
 */
export const TIRSA_TOOL_NAME = {
  MOBILE_VERIFICATION: 'mobile_verification',
  AVAILABILITY_DATES: 'availability_dates',
  AVAILABILITY_SLOTS: 'availability_slots',
  DOCTOR_AVAILABILITY: 'doctor_availability',
  DOCTOR_DETAILS: 'doctor_details',
  GET_LOCATION: 'get_location',
} as const

export const TIRSA_TOOL_CALLBACK_NAME = {
  DOCTOR_AVAILABILITY: 'get_doctor_availability',
  AVAILABILITY_DATES: 'get_available_dates',
  AVAILABILITY_SLOTS: 'get_available_slots',
  MOBILE_VERIFICATION: 'verify_mobile_number',
  DOCTOR_DETAILS: 'get_doctor_details',
} as const

/**
 * 'tool_call' is also the name of a client event, but the two constants are independent.
 */
export const TIRSA_CTA_ACTIONS = { TOOL_CALL: 'tool_call', PROMPT: 'prompt' } as const

export const MULTI_SELECT_ADDITIONAL_OPTION = { NOTA: 'none_of_the_above', AOTA: 'all_of_the_above' } as const
