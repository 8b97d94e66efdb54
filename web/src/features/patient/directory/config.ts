export type PatientDirectoryEnv = 'PROD' | 'DEV'

type MinifiedField = 'u_ate' | 'dob' | 'is_age' | 'gen' | 'abha'

export interface SdkConfig {
  /** Anything but "DEV" counts as "PROD". */
  env?: string | undefined
  /** Replaced by the environment's base URL when the client is built. */
  baseUrl?: string | undefined
  accessToken?: string | undefined
  /** Time-out of one request, in milliseconds. */
  timeout?: number | undefined
  workspaceId: string
  /** Fields that the minified list and the local mirror hold besides name, mobile and username. */
  extraMinifiedPatientFields?: readonly MinifiedField[] | undefined
}

export const PATIENT_PATH = '/profiles/v1/patient'
