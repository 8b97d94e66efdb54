import { messageOf } from '@common/error-text.ts'
import { singleFlight } from '@common/single-flight.ts'
import { sleep } from '@common/sleep.ts'
import { TimeLimitError, withTimeLimit } from '@common/time-limit.ts'
import { sendError } from '../callbacks'
import { samplingRate, type RecorderConfig, type RecorderParts } from '../contracts'
import type { UploadTarget } from '../protocol/records'
import type { ProtocolResponse } from '../protocol/transport'
import { lookupStorageProvider, uploadChunkFile } from '../storage'
import type { ChunkFileManager } from './chunk-file-manager'
import { ChunkOutcomes } from './chunk-outcomes'
import { FrameEncoder } from './frame-encoder'
import type { MessageFromWorker, MessageToWorker } from './worker-messages'

type UploadConfig = Pick<
  RecorderConfig,
  'upload' | 'storageProvider' | 'uploadHeaders' | 'refreshUploadUrl' | 'keepFile' | 'signal'
>

const longestEncodedSeconds = 27
const workerWaitMs = 30_000

/**
 * Encodes and uploads the chunks of a running recording: on the page, or in a shared worker if that is
 * enabled and available.
 */
export class WorkerManager {
  private readonly parts: RecorderParts
  private readonly fileManager: ChunkFileManager
  private readonly encoder = new FrameEncoder()
  private port: MessagePort | null
  private config!: Omit<UploadConfig, 'upload' | 'storageProvider'>
  /** Replaced by a refresh. */
  private uploadPayload!: UploadTarget
  private storageProviderName = ''
  private outcomes!: ChunkOutcomes
  /** Oldest first. Each resolves to the error if it fails. */
  private readonly pendingUploads = new Set<Promise<unknown>>()
  private allUploadsResolver: (() => void) | null = null

  constructor(parts: RecorderParts, fileManager: ChunkFileManager) {
    this.parts = parts
    this.fileManager = fileManager
    this.port = this.openWorker()
  }

  setUploadConfig({ upload, storageProvider, ...config }: UploadConfig): void {
    this.storageProviderName = lookupStorageProvider(storageProvider).name
    this.uploadPayload = upload
    this.config = { ...config, uploadHeaders: { ...config.uploadHeaders } }
    this.outcomes = new ChunkOutcomes(this.parts.events, this.fileManager, config)
  }

  /** Await this before the first frame. */
  async prepare(): Promise<void> {
    if (!this.port) await this.encoder.load()
  }

  /** Encodes a frame as it comes, which leaves little to do when its chunk is cut. */
  encodeFrame(frame: Float32Array): void {
    if (!this.port) this.encoder.add(frame)
  }

  dropFrames(): void {
    this.encoder.drop()
  }

  compressAndUpload(samples: Float32Array<ArrayBuffer>, fileName: string, index: number): void {
    const seconds = samples.length / samplingRate
    if (seconds > longestEncodedSeconds) {
      const length = `${seconds.toFixed(1)}s`
      this.fileManager.markFailure(index, `Chunk exceeds maximum length: ${length} > 25s`)
      const message = `Audio chunk "${fileName}" exceeds maximum length of 25s (actual: ${length}). Upload skipped.`
      sendError(this.parts.events, 'validation_error', 'chunk_length_exceeded', message)
    } else if (this.port) {
      this.postToWorker({
        type: 'compress_and_upload',
        audioFrames: samples,
        fileName,
        storageProvider: this.storageProviderName,
        upload: this.uploadPayload,
        headers: { ...this.config.uploadHeaders },
      })
    } else this.doMainThreadUpload(samples, fileName, index)
  }

  async waitForAllUploads(): Promise<void> {
    while (this.pendingUploads.size > 0) await Promise.all(this.pendingUploads)
    if (!this.port) return
    const answered = new Promise<void>((resolve) => (this.allUploadsResolver = resolve))
    this.postToWorker({ type: 'wait_for_all_uploads' })
    await withTimeLimit(workerWaitMs, () => answered).catch((error: unknown) => {
      if (!(error instanceof TimeLimitError)) throw error
      console.warn('[ZozivoZOV] waitForAllUploads timed out after 30s')
    })
  }

  /** Encodes the chunks that are still raw samples. Does not upload them. */
  async encodeLeftovers(): Promise<void> {
    const encoder = new FrameEncoder()
    for (const [index, { audioFrames, fileName }] of this.fileManager.getChunks().entries()) {
      if (!audioFrames || audioFrames.length / samplingRate > longestEncodedSeconds) continue
      await encoder.load()
      if (this.config.signal.aborted) return
      const file = encoder.finish(audioFrames)
      if (file) this.outcomes.encoded(index, fileName, [file], 'audio/mpeg')
    }
  }

  updateAuthToken(token: string): void {
    if (this.port) this.postToWorker({ type: 'update_auth_token', token })
    this.parts.transport.setAuthToken(token)
    if (this.config) this.config.uploadHeaders.Authorization = `Bearer ${token}`
  }

  destroy(): void {
    try {
      this.port?.postMessage({ type: 'terminate' } satisfies MessageToWorker)
      this.port?.close()
    } catch (error) {
      console.error('[ZozivoZOV] Error destroying worker:', error)
    }
    this.port = null
    this.pendingUploads.clear()
    this.allUploadsResolver?.()
  }

  private openWorker(): MessagePort | null {
    const { forceMainThread, workerScriptUrl } = this.parts.workerConfig
    if (forceMainThread || !workerScriptUrl || typeof SharedWorker === 'undefined') return null
    try {
      const worker = new SharedWorker(workerScriptUrl, 'scribe-sdk-worker')
      worker.addEventListener('error', () => this.leaveWorker())
      const { port } = worker
      port.addEventListener('message', ({ data }: MessageEvent<MessageFromWorker>) =>
        this.handleWorkerMessage(data),
      )
      port.start()
      return port
    } catch (error) {
      console.warn('[ZozivoZOV] SharedWorker failed to initialize, falling back to main thread:', error)
      return null
    }
  }

  /**
   * The worker's script failed, so the page takes over. Chunks already sent to the worker are encoded on
   * stop.
   */
  private leaveWorker(): void {
    if (!this.port) return
    console.warn('[ZozivoZOV] The encoding worker failed, going on without it')
    this.port = null
    this.allUploadsResolver?.()
    this.prepare().catch((error: unknown) => console.error('[ZozivoZOV] No MP3 encoder:', error))
  }

  private doMainThreadUpload(samples: Float32Array, fileName: string, index: number): void {
    const file = this.encoder.finish(samples)
    if (!file) {
      this.outcomes.notEncoded(index, fileName)
      return
    }
    const upload = this.storeAndUpload(file, fileName, index, [...this.pendingUploads].at(-1))
    this.pendingUploads.add(upload)
    void upload.then(() => this.pendingUploads.delete(upload))
  }

  /**
   * Uploads one file after another: side by side on a slow network, all would reach their time limits, again and again.
   * Those that wait for one that fails are left for the end of the recording, too.
   */
  private async storeAndUpload(
    file: Uint8Array<ArrayBuffer>,
    fileName: string,
    index: number,
    previous: Promise<unknown> | undefined,
  ): Promise<unknown> {
    // Making a Blob takes as long as the rest of the cut. Together they can delay the screen by a frame.
    await sleep(0)
    if (this.config.signal.aborted) return null
    try {
      const blob = this.outcomes.encoded(index, fileName, [file], 'audio/mpeg')
      const failure = await previous
      if (failure) throw failure
      this.outcomes.uploaded(index, (await this.upload(fileName, blob)).data)
      return null
    } catch (error) {
      this.outcomes.failed(index, fileName, messageOf(error, 'Upload failed'))
      return error
    }
  }

  /** A form may have expired: a failed upload is retried with a fresh one. */
  private async upload(fileName: string, blob: Blob): Promise<ProtocolResponse> {
    const { signal } = this.config
    const storageProvider = this.storageProviderName
    const send = (upload: UploadTarget) =>
      uploadChunkFile(this.parts.transport, { fileName, blob, upload, storageProvider, signal })
    try {
      return await send(this.uploadPayload)
    } catch (error) {
      const fresh = signal.aborted ? null : await this.refreshUploadPayload()
      if (!fresh) throw error
      return send(fresh)
    }
  }

  private readonly refreshUploadPayload = singleFlight(async () => {
    try {
      const fresh = await this.config.refreshUploadUrl()
      if (fresh) this.uploadPayload = fresh
      return fresh || null
    } catch (error) {
      console.error('[ZozivoZOV] Failed to refresh upload_url:', error)
      return null
    }
  })

  private handleWorkerMessage(message: MessageFromWorker): void {
    const index = 'fileName' in message ? this.outcomes.indexOf(message.fileName) : -1
    switch (message.type) {
      case 'chunk_encoded':
        this.outcomes.encoded(index, message.fileName, message.chunkData, 'audio/mp3')
        break
      case 'upload_success':
        this.outcomes.uploaded(index)
        break
      case 'upload_failed': {
        const { fileName, error, chunkData = [] } = message
        if (chunkData.length > 0)
          this.fileManager.storeEncodedBlob(index, new Blob(chunkData, { type: 'audio/mp3' }))
        this.outcomes.failed(index, fileName, error)
        break
      }
      case 'all_uploads_complete':
        this.allUploadsResolver?.()
        this.allUploadsResolver = null
        break
      case 'token_required':
        this.parts.events.dispatch('onTokenRequired', { resolve: (token) => this.updateAuthToken(token) })
        break
      case 'upload_url_required':
        void this.refreshUploadPayload().then((upload) =>
          this.postToWorker({ type: 'update_upload_url', upload }),
        )
        break
    }
  }

  private postToWorker(message: MessageToWorker): void {
    try {
      this.port?.postMessage(message)
    } catch (error) {
      console.error('[ZozivoZOV] Failed to post message to worker:', error)
      const text = `Failed to send message to worker: ${messageOf(error, 'Unknown')}`
      sendError(this.parts.events, 'worker_error', 'worker_post_failed', text)
    }
  }
}
