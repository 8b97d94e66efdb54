/**
 * The session protocol's schemas and their inferred types. Only the listed fields are validated; others are
 * passed through to the caller.
 */
import * as z from 'zod/mini'

const text = z.string()
/**
 * The message covers only the empty string. A missing value or one of another type gets the
 * library's default wording.
 */
const filled = (message: string) => z.string().check(z.minLength(1, message))
/**
 * Accepts a missing field but not null; fields that may also be null use z.nullish.
 */
const optional = z.optional
/**
 * An object whose values are not checked.
 */
const anything = z.record(text, z.unknown())
const sessionId = filled('session_id is required')

/**
 * The duration is the one required field besides the id. Its message is given to z.number itself,
 * so it covers a missing value as well as a wrong type.
 */
const model = z.looseObject({
  id: filled('models[].id is required'),
  display_name: optional(text),
  languages: optional(z.array(text)),
  max_session_duration_seconds: z.number('models[].max_session_duration_seconds must be a number'),
  response_speed: optional(text),
  features: optional(
    z.looseObject({
      realtime_transcription: optional(z.boolean()),
      speaker_diarization: optional(z.boolean()),
      custom_templates: optional(z.boolean()),
    }),
  ),
})

/**
 * The endpoints, authentication, capabilities and languages groups must be present, though the
 * lists of authentication methods and languages may be empty. At least one audio format is needed,
 * and a chunk duration of 0 is refused. The oidc group may be left out, but if it is there, all
 * four of its fields are required.
 */
export const discoveryDocument = z.looseObject({
  protocol: filled('protocol is required'),
  protocol_version: filled('protocol_version is required'),
  supported_versions: optional(z.array(text)),
  service: optional(
    z.looseObject({ name: optional(text), documentation_url: optional(text), support_email: optional(text) }),
  ),
  endpoints: z.looseObject({
    base_url: filled('endpoints.base_url is required'),
    webhooks_url: optional(text),
    authorization_endpoint: optional(text),
    token_endpoint: optional(text),
  }),
  authentication: z.looseObject({
    supported_methods: z.array(text),
    oidc: optional(
      z.looseObject({
        issuer: text,
        authorization_endpoint: text,
        token_endpoint: text,
        scopes_supported: z.array(text),
      }),
    ),
  }),
  capabilities: z.looseObject({
    audio_formats: z
      .array(text)
      .check(z.minLength(1, 'capabilities.audio_formats must have at least one format')),
    max_chunk_duration_seconds: z
      .number()
      .check(z.positive('capabilities.max_chunk_duration_seconds must be positive')),
    upload_methods: optional(z.array(text)),
    webhook_delivery: optional(z.boolean()),
    client_sdk_delivery: optional(z.boolean()),
    storage_providers: optional(z.array(text)),
  }),
  models: optional(z.array(model)),
  languages: z.looseObject({ supported: z.array(text), auto_detection: optional(z.boolean()) }),
})

/**
 * Every field is optional, so an empty object passes. The age may be text or a number, but mobile
 * must be a number.
 */
const patientDetails = z.looseObject({
  name: optional(text),
  age: optional(z.union([text, z.number()])),
  gender: optional(text),
  mobile: optional(z.number()),
})

/**
 * An empty list of templates passes; a third one is refused. A session_id may be supplied by the
 * caller, but it is not required.
 */
export const createSessionRequest = z.looseObject({
  templates: z.array(text).check(z.maxLength(2, 'templates cannot have more than 2 items')),
  upload_type: filled('upload_type is required'),
  communication_protocol: filled('communication_protocol is required'),
  model: optional(text),
  language_hint: optional(z.array(text)),
  transcript_language: optional(text),
  additional_data: optional(anything),
  session_mode: optional(text),
  patient_details: optional(patientDetails),
  session_id: optional(text),
})

/** Where a session's files go: a presigned form, or the base URL that they are posted to. */
const uploadTarget = z.union([filled('upload_url is required'), anything])

/**
 * The times are checked only for being text, not for being valid dates. An upload_url that is an
 * empty string matches neither form of the target and is refused.
 */
export const sessionRecord = z.looseObject({
  session_id: sessionId,
  status: text,
  created_at: text,
  expires_at: text,
  upload_url: uploadTarget,
  storage_provider: z.nullish(text),
  patient_details: z.nullish(patientDetails),
})

/**
 * Both checks carry the same message: 1.5 fails as a non-integer and -1 as negative, yet the
 * caller reads the same wording.
 */
const fileCount = (name: string) => {
  const message = `${name} must be a non-negative integer`
  return z.int(message).check(z.nonnegative(message))
}
/**
 * The two counts are checked separately and are not compared with each other.
 */
export const endSessionRequest = z.looseObject({
  audio_files_sent: fileCount('audio_files_sent'),
  audio_files_uploaded: fileCount('audio_files_uploaded'),
})

export const endSessionResponse = z.looseObject({
  session_id: sessionId,
  status: text,
  message: text,
  audio_files_received: z.int(),
  audio_files: z.array(text),
})

/**
 * The first five fields are required; the others may be absent. The status may be any text, so a
 * value unknown to this code passes here, and the session manager decides whether it is final.
 */
export const sessionStatusResponse = z.looseObject({
  session_id: sessionId,
  status: text,
  created_at: text,
  audio_files_received: z.int(),
  audio_files: z.array(text),
  expires_at: z.nullish(text),
  completed_at: z.nullish(text),
  model_used: z.nullish(text),
  language_detected: z.nullish(text),
  audio_files_processed: optional(z.int()),
  additional_data: optional(anything),
  templates: optional(z.array(anything)),
  transcript: z.nullish(text),
  processing_errors: optional(z.array(z.looseObject({ type: text, message: text, file: optional(text) }))),
  error: optional(z.looseObject({ code: text, message: text, details: optional(anything) })),
  patient_details: z.nullish(patientDetails),
  message: optional(text),
})

/**
 * No field is required, so an empty patch is valid. The limit of two templates from session
 * creation is not applied here.
 */
export const patchSessionRequest = z.looseObject({
  user_status: optional(text),
  processing_status: optional(text),
  patient_details: optional(patientDetails),
  additional_data: optional(anything),
  language_hint: optional(z.array(text)),
  transcript_language: optional(text),
  templates: optional(z.array(text)),
  conversation_id: optional(text),
})

export const patchSessionResponse = z.looseObject({ session_id: sessionId, status: text, message: text })

export const processTemplateResponse = z.looseObject({
  session_id: sessionId,
  template_id: text,
  status: text,
  message: text,
})

/**
 * These types follow the schemas, so a change to a schema changes them too. Because the objects
 * are loose, reading a field that is not listed compiles and gives unknown.
 */
export type DiscoveryDocument = z.infer<typeof discoveryDocument>
export type DiscoveryModel = z.infer<typeof model>
export type PatientDetails = z.infer<typeof patientDetails>
/**
 * A string or an object, so code that uses it has to test which one it got.
 */
export type UploadTarget = z.infer<typeof uploadTarget>
export type CreateSessionRequest = z.infer<typeof createSessionRequest>
export type SessionRecord = z.infer<typeof sessionRecord>
export type EndSessionRequest = z.infer<typeof endSessionRequest>
export type EndSessionResponse = z.infer<typeof endSessionResponse>
export type GetSessionStatusResponse = z.infer<typeof sessionStatusResponse>
export type PatchSessionRequest = z.infer<typeof patchSessionRequest>
export type PatchSessionResponse = z.infer<typeof patchSessionResponse>
export type ProcessTemplateResponse = z.infer<typeof processTemplateResponse>
