/** The interfaces between the recording manager, the recorders and the storage. */
import type { EventSink } from './callbacks'
import type { SessionRecord, UploadTarget } from './protocol/records'
import type { ProtocolTransport } from './protocol/transport'

/**
 * Keeps a local copy of recorded files, so that none is lost when the network drops or the page closes. The
 * application supplies its encrypted store, the test page a simple one.
 */
export interface AudioStore {
  /** Settles once the file is stored. Overwrites a file of the same name. */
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

/** A recorder's dependencies. Its events are tagged with its session id. */
export interface RecorderParts {
  events: EventSink
  transport: ProtocolTransport
  workerConfig: WorkerConfig
}

export interface RecorderConfig {
  accessToken?: string | undefined
  /** The session's upload_url. Recorders accept only a presigned form, not a plain URL. */
  upload: UploadTarget
  storageProvider: string
  uploadHeaders: UploadHeaders
  sessionId: string
  /**
   * How many files the session has from an earlier recording, such as one cut short by a reload. This
   * recording's numbering continues after them: with 4, the first file is 5.mp3. The recorder's own counts
   * exclude them.
   */
  earlierFiles: number
  /** Fetches a fresh upload target; null when the session has none. */
  refreshUploadUrl: () => Promise<UploadTarget | null>
  /**
   * Stores a file for this session. Call it as soon as the file is encoded; never rejects. False means that the
   * file could not be stored: then the only copy is the one in memory, until it is uploaded.
   */
  keepFile: (fileName: string, file: Blob) => Promise<boolean>
  /** Aborts when the session is discarded: uploads in flight are cancelled, and no new ones start. */
  signal: AbortSignal
}

/** A file that is not uploaded. Without a blob, its bytes are in the store, or were never encoded. */
export interface FailedFile {
  fileName: string
  blob: Blob | null
}

/** One recorder serves one recording. */
export interface Recorder {
  /** Throws on an unusable configuration. */
  initialize(session: SessionRecord, config: RecorderConfig): void
  /** Rejects when the microphone or the detector can't start. */
  start(deviceId?: string | null): Promise<void>
  pause(): void
  resume(): void
  isPaused(): boolean
  /** Releases the microphone first, then encodes and uploads what is left. */
  stop(): Promise<{ failedUploads: string[]; totalFiles: number }>
  /** Every failed file in order, including those without a blob. A blob is never empty. */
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

export const samplingRate = 16_000

/** Longer chunks are never encoded, so none may be cut longer than this: 420 frames of 1024 samples. */
export const longestChunkSeconds = 26.88
