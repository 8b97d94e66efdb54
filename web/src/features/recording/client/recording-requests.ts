/*
 * Defines the request shapes that callers pass in and converts them to what the SDK takes. One
 * converter builds the request for a new session; the other rebuilds a session record for one that
 * already exists, so that recording can start without creating it again. Both are pure functions.
 */
import type { CreateSessionRequest, SessionRecord, UploadTarget } from '../sdk'

export interface InitTransactionRequest {
  txn_id: string
  output_format_template: { template_id: string }[]
  model_type: string
  input_language: string[]
  output_language?: string
  /** The upload type. */
  transfer?: string
  /** The session's mode. */
  mode: string
  patient_details?: { username: string; age?: number; biologicalSex?: string; mobile?: string }
  system_info?: unknown
  auto_download?: boolean
  model_training_consent?: boolean
  version?: string
  encounter_id?: string
  /**
   * Merged over the fields above, so its keys win: with version '1' on the request and version '2'
   * in here, '2' is sent.
   */
  additional_data?: Record<string, unknown>
  /** The session protocol version. */
  api_version?: string
}

export interface ExistingSessionRequest {
  txn_id: string
  /** Epoch seconds. */
  created_at: number
  expires_at: string
  upload_url: UploadTarget
  microphoneID?: string | undefined
  version?: string | undefined
}

export interface PreRecordedAudioRequest {
  /** The session's upload_url. */
  upload: UploadTarget
  audioFile: Blob
  audioFileName?: string
  storage_provider?: string
}

/**
 * Optional patient fields are left out when absent, and some change type: age 46 becomes '46', and
 * mobile '9000000001' becomes the number 9000000001. An empty mobile is dropped, because
 * Number('') would send 0.
 */
export function toCreateSessionRequest(request: InitTransactionRequest): CreateSessionRequest {
  const { patient_details: patient, output_language } = request
  return {
    session_id: request.txn_id,
    templates: request.output_format_template.map(({ template_id }) => template_id),
    model: request.model_type,
    language_hint: request.input_language,
    ...(output_language && { transcript_language: output_language }),
    upload_type: request.transfer ?? 'chunked',
    communication_protocol: 'http',
    session_mode: request.mode,
    ...(patient && {
      patient_details: {
        name: patient.username,
        ...(patient.age !== undefined && { age: String(patient.age) }),
        ...(patient.biologicalSex !== undefined && { gender: patient.biologicalSex }),
        ...(patient.mobile && { mobile: Number(patient.mobile) }),
      },
    }),
    additional_data: {
      system_info: request.system_info,
      auto_download: request.auto_download,
      model_training_consent: request.model_training_consent,
      version: request.version,
      encounter_id: request.encounter_id,
      ...request.additional_data,
    },
  }
}

/**
 * Date counts in milliseconds, hence the factor of 1000: a created_at of 1.5 gives
 * 1970-01-01T00:00:01.500Z. A value that is not a valid time throws a RangeError, so call this
 * before changing any state.
 */
export function toSessionRecord(request: ExistingSessionRequest): SessionRecord {
  return {
    session_id: request.txn_id,
    status: 'created',
    created_at: new Date(request.created_at * 1000).toISOString(),
    expires_at: request.expires_at,
    upload_url: request.upload_url,
  }
}
