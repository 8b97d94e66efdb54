import type { SessionPhase } from '@/core/enums'
import type { SessionPatient } from './patient-types'
import type { ConsultationModeId, ModelTypeId, NamedOption } from './types'

export type DocumentSaveStatus = 'idle' | 'typing' | 'synced' | 'error'
export type DocumentLoadStatus = 'loading' | 'ready' | 'error'

export interface DocumentProblem {
  code: string
  message: string
}

/** One document of a session: its context, a transcript in one language, or a note. */
export interface SessionDocument {
  /** The server's id, unique within the session. */
  document_id: string
  /** The output template that produced the note; empty when none did. */
  template_id: string
  document_name: string
  /** "context", "transcript", "notes", "custom", or another type defined by the server. */
  document_type: string
  /** The format of the content, "markdown" unless another was asked for. */
  type: string
  /** The server's status: "success", "in-progress" or "failure". */
  status: string
  errors: DocumentProblem[]
  warnings: DocumentProblem[]
  publish: PublishState
  publish_document_type?: string | null | undefined
  vault_document_type: string | null
  /** Presigned URL for reading the content. */
  get_url: string | null
  /** Presigned URL for writing the content. */
  edit_url: string | null
  /** The markdown once loaded or saved, null until then. */
  content: string | null
  /** The language of a transcript. */
  lang: string
  /** In epoch seconds. */
  last_saved_at?: number | undefined
}

export interface PublishState {
  emr_webhook?: {
    status?: string
    updated_at?: string | number
    published_at?: string | number
    error?: unknown
  } | null
  [target: string]: unknown
}

/** What failed in a session. At its chunk limit a recording only asks whether to go on. */
export type SessionErrorCode =
  | 'create_session_failed'
  | 'chunk_limit_reached'
  | 'upload_failed'
  | 'retry_failed'
  | 'end_recording_failed'
  | 'end_session_failed'
  | 'processing_failed'
  | 'internal_server_error'

export interface SessionError {
  code: SessionErrorCode
  message: string
  /** The service's or the recorder's own error code, if it gave one. */
  api_code?: string | undefined
  /** The chunk files that failed to upload. */
  failed_files?: string[]
}

/** The settings with which a session is recorded. */
export interface SessionConfig {
  input_languages: NamedOption[]
  output_format_template: NamedOption[]
  consultation_mode: ConsultationModeId
  model_type: ModelTypeId
}

/** The state of the session's screen. */
export interface SessionUiState {
  loading: boolean
  /** "context", "transcript", "records", a document id, or the key of a running generation. */
  selected_tab: string
  /** The id of the note that was open last, also while another tab is. */
  last_note: string
  selected_transcript_lang: string
  /** By document id, or "context". */
  save_status_by_doc: Record<string, DocumentSaveStatus>
  /** By language, "raw" for the spoken one. */
  transcript_loading: Record<string, boolean>
  /** Where to scroll after content was copied into a note. */
  pending_paste_scroll_doc_id: string | null
  pending_paste_scroll_position: number | 'top' | 'bottom' | null
  /** A note whose editor must read its content again. */
  pending_reload_doc_id: string | null
  regenerating_doc_id: string | null
  load_status_by_doc: Record<string, DocumentLoadStatus>
  context_summary_loading: boolean
  /** The patient whom the doctor has chosen, until the server has stored it. */
  patient_being_linked: SessionPatient | null
  /** The session's patient is being linked, edited or removed. */
  is_patient_changing: boolean
  /** The number that "Share" has sent to, and the patient with the number that was on file then. */
  shared_to: { onFile: string; number: string } | null
  poll_status?: string
}

/** Everything the page knows about one session. */
export interface SessionContent {
  phase: SessionPhase
  error: SessionError | null
  patient_details: SessionPatient | null
  /** Epoch seconds as a string, or a date string; empty until the server has the session. */
  created_at: string
  /** The upload form that the server issued for this session's audio. */
  upload_url: Record<string, unknown> | string
  expires_at: string
  tele_link: string | null
  /** Recorded time in seconds. */
  session_duration: number
  audio_amplitudes: number[]
  is_speaking: boolean
  uploaded_chunks: string[]
  upload_progress: { success: number; total: number }
  audio_matrix: { quality: string } | null
  /** The server's extra data: the appointment (a_id), doctor_id, clinic_id, audio_duration and others. */
  additional_data: Record<string, unknown>
  /** The assistant's conversation about this session. */
  conversation_id: string | null
  session_config: SessionConfig | null
  session_context: Record<string, unknown>
  /** The session's status at the server, such as "init" or "recording_started". */
  user_status: string
  context: SessionDocument[]
  transcript: SessionDocument[]
  documents: SessionDocument[]
  ui: SessionUiState
}
