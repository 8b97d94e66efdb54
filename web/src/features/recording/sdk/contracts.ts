/** What the recording manager, the recorders and the storage offer each other. */
import type { EventSink } from './callbacks'
import type { SessionRecord, UploadTarget } from './protocol/records'
import type { ProtocolTransport } from './protocol/transport'

/**
 * Keeps recorded files beside the upload, so that none is lost when the network or the page goes away.
 * The application gives its encrypted local copies, a test page a plain map.
 */
export interface AudioStore {
  /** Settles once the file is safe. The same name again replaces the file. */
  put(sessionId: string, fileName: string, file: Blob): Promise<void>
  list(sessionId: string): Promise<string[]>
  get(sessionId: string, fileName: string): Promise<Blob | null>
}

/** Headers that an encoding worker needs for uploads that carry the user's identity. */
export interface UploadHeaders {
  Authorization?: string
  flavour?: string
  'X-timezone'?: string
}

export interface WorkerConfig {
  forceMainThread: boolean
  workerScriptUrl?: string | undefined
}

/** What a recorder is built with. Its events reach the page marked with its session. */
export interface RecorderParts {
  events: EventSink
  transport: ProtocolTransport
  workerConfig: WorkerConfig
}

export interface RecorderConfig {
  accessToken?: string | undefined
  /** The session's upload_url. Recorders take the record form only. */
  upload: UploadTarget
  storageProvider: string
  uploadHeaders: UploadHeaders
  sessionId: string
  /**
   * How many files the session has from an earlier recording, such as one that a reload cut short. The names of
   * this recording go on after them: 4 makes the first one 5.mp3. The recorder's own counts leave them out.
   */
  earlierFiles: number
  /** Asks for a fresh upload target; null when the session names none. */
  refreshUploadUrl: () => Promise<UploadTarget | null>
  /**
   * Stores a file for this session. Call it as soon as the file is encoded; never rejects. False means that the
   * file could not be stored: then the only copy is the one in memory, until it is uploaded.
   */
  keepFile: (fileName: string, file: Blob) => Promise<boolean>
  /** Aborts when the session is discarded: uploads in flight end, and no further one starts. */
  signal: AbortSignal
}

/** A file that is not uploaded. Without a blob, its bytes are in the store, or were never encoded. */
export interface FailedFile {
  fileName: string
  blob: Blob | null
}

/** One recorder serves one recording. */
export interface Recorder {
  /** Throws on a configuration that it can't use. */
  initialize(session: SessionRecord, config: RecorderConfig): void
  /** Rejects when the microphone or the detector can't start. */
  start(deviceId?: string | null): Promise<void>
  pause(): void
  resume(): void
  isPaused(): boolean
  /** Releases the microphone first, then encodes and uploads what is left. */
  stop(): Promise<{ failedUploads: string[]; totalFiles: number }>
  /** Every failed file in order, also those that hold no audio. Never an empty blob. */
  getFailedBlobData(): FailedFile[]
  /** Releases everything; what was not uploaded is dropped from memory. */
  reset(): void
}

export interface ChunkRecorder extends Recorder {
  forceAllowMoreChunks(): void
  updateChunkLengths(lengths: { maxChunkLength?: number }): void
  updateAuthToken(token: string): void
}

/** How the manager creates recorders. Tests supply their own. */
export interface RecorderFactories {
  chunked: (parts: RecorderParts) => ChunkRecorder
  single: (parts: RecorderParts) => Recorder
}

/** Longer chunks are never encoded, so none may be cut longer than this: 420 frames of 1024 samples. */
export const longestChunkSeconds = 26.88
