import type { EndSessionResponse, SessionRecord } from './protocol/records'

export const terminalStatuses = ['completed', 'partial', 'failed', 'expired'] as const
export type SessionStatus =
  | 'created'
  | 'recording'
  | 'initialized'
  | 'processing'
  | (typeof terminalStatuses)[number]

/** "direct": HTTP from the page; "ipc": through a bridge. */
export type TransportMode = 'direct' | 'ipc'
export type UploadType = 'chunked' | 'single'

export type RecordingStateEvent = 'started' | 'paused' | 'resumed' | 'ended'
export type AudioEventType = keyof AudioEvents
export type UploadEventType = keyof UploadEvents | 'retry'
export type SessionEventType = keyof SessionEvents | 'status_update' | 'partial_result'
export type ErrorEventType = 'vad_error' | 'worker_error' | 'transport_error' | 'validation_error'
export type DiscardReason = 'cleared' | 'cancelled' | 'reset'

/** The result of stopping a recording. */
export interface StopResult {
  /** Names of the files that are still not uploaded. */
  failedUploads: string[]
  /** How many files the recording has. */
  totalFiles: number
  sessionEnded: boolean
  endSessionResponse?: EndSessionResponse
}

export interface RetryResult {
  retried: number
  succeeded: number
  stillFailed: string[]
}

export interface AudioEvents {
  user_speech: { isSpeaking: boolean }
  silence_warning: { durationMs: number }
  /** The microphone is gone and no other can be opened, or one is back. The recording is silent meanwhile. */
  microphone_change: { isConnected: boolean }
  /** `chunkData`: the encoded file, in pieces. */
  chunk_ready: { chunkIndex: number; fileName: string; chunkData: Uint8Array[] }
  /** `frame`: 16 kHz mono; `duration` in seconds. */
  frame_processed: { isSpeech: number; notSpeech: number; frame: Float32Array; duration: number }
}

export interface UploadEvents {
  progress: { successCount: number; totalCount: number }
  failed: { fileName: string; error: string }
}

export interface SessionEvents {
  created: SessionRecord
  ended: EndSessionResponse
  discarded: { sessionId: string | null; reason: DiscardReason }
}

export interface StateEvents {
  started: undefined
  paused: undefined
  resumed: undefined
  /** After a forced stop only `failedUploads` and `totalFiles` are set. */
  ended: Pick<StopResult, 'failedUploads' | 'totalFiles'> & Partial<StopResult>
}

export interface EventsByCallback {
  onAudioEvent: AudioEvents
  onUploadEvent: UploadEvents
  onSessionEvent: SessionEvents
  onRecordingStateChange: StateEvents
}

interface EventBase {
  /** ISO-8601, in UTC. */
  timestamp: string
  /**
   * The session that the event belongs to. The previous recording may still be uploading while the next one
   * runs, so a handler that keeps audio or counts must use this, not the session on screen.
   */
  sessionId?: string
}

type EventOf<Events> = {
  [Type in keyof Events]: EventBase & { type: Type; data: Events[Type] }
}[keyof Events]

export interface ErrorEvent extends EventBase {
  type: ErrorEventType
  error: { code: string; message: string }
}

/** The argument of each callback's handlers. */
export type CallbackPayloads = {
  [Name in keyof EventsByCallback]: EventOf<EventsByCallback[Name]>
} & {
  onError: ErrorEvent
  /** `resolve` takes a fresh access token. */
  onTokenRequired: { resolve: (token: string) => void }
}

export type CallbackName = keyof CallbackPayloads
export type RecordingEvent = CallbackPayloads[Exclude<CallbackName, 'onTokenRequired'>]
