import { getApiHost } from '@/core/hosts'
import { settings } from '@/core/settings'

const webApp = encodeURIComponent(settings.webAppUrl)

/** The browser login, for a page that runs without the desktop host. */
export const LOGIN_URL = `${settings.loginHost}/auth/login?audience=scribe-web&next=${webApp}`
export const SWITCH_WORKSPACE_URL = `${settings.loginHost}/auth/switch?next=${webApp}&audience=scribe-web`

export const PATIENT_DIRECTORY_CONFIG = {
  env: 'PROD',
  /** A placeholder: callers replace it with the signed-in doctor's workspace. */
  workspaceId: settings.defaultWorkspaceId,
  extraMinifiedPatientFields: ['gen', 'dob', 'is_age'],
} as const

export const RECORDS_CLIENT_CONFIG = {
  environment: 'prod',
  get baseUrl() {
    return getApiHost()
  },
  vaultBaseUrl: settings.hosts.PROD.vault,
} as const

/** While false, a recording neither reads the system-audio preference nor requests its permission. */
export const SYSTEM_AUDIO_PREFERENCE_ENABLED: boolean = false
/** Whether the assistant may read and change notes. */
export const NOTE_TOOLS_ENABLED: boolean = true
/** The document vault's type for prescriptions. */
export const PRESCRIPTION_VAULT_TYPE = 'NALVOPRESCRIPTION'

export const sessionRoute = (sessionId: string) => `/session?id=${encodeURIComponent(sessionId)}`

/** For errors that have no more specific message. */
export const GENERIC_ERROR = 'Something went wrong. Please try again.'
export const NO_INTERNET = 'No Internet. Please check your connection.'
