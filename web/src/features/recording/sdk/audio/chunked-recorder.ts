/*
 * Cuts live microphone audio into chunks and hands them over for encoding and upload while the
 * recording goes on. Raw frames from the VAD client go to a sample counter, the buffer and the
 * encoder; at a clip point the buffered samples become a file entry and are passed to the worker
 * manager. The file manager is shared with the worker manager, and its entries supply the totals
 * and failures that stop returns. Call initialize before start, since it supplies the upload
 * config and the file numbering.
 */
import { messageOf } from '@common/error-text.ts'
import { sendError } from '../callbacks'
import type { ChunkRecorder, FailedFile, RecorderConfig, RecorderParts } from '../contracts'
import { longestChunkSeconds, samplingRate } from '../contracts'
import type { SessionRecord } from '../protocol/records'
import { BufferManager } from './buffer-manager'
import { ChunkFileManager } from './chunk-file-manager'
import { VadClient } from './vad-client'
import { requireUploadConfig } from './upload-config'
import { WorkerManager } from './worker-manager'

const maxChunks = 500

/** Uploads a recording in chunks while it is in progress. */
export class ChunkedRecorder implements ChunkRecorder {
  private readonly parts: RecorderParts
  private readonly vadClient: VadClient
  private readonly bufferManager = new BufferManager(samplingRate, 25)
  private readonly fileManager = new ChunkFileManager()
  private readonly workerManager: WorkerManager
  private _isPaused = false
  private chunkLimitReached = false
  /**
   * Set by forceAllowMoreChunks and by stop. While it is true, no cut can set chunkLimitReached
   * again; only a reset clears it.
   */
  private chunkLimitOverridden = false

  constructor(
    parts: RecorderParts,
    vadClient = new VadClient(
      { prefChunkLength: 10, despChunkLength: 20, maxChunkLength: 25, samplingRate },
      parts.events,
    ),
  ) {
    this.parts = parts
    this.vadClient = vadClient
    this.workerManager = new WorkerManager(parts, this.fileManager)
    // The buffer and the encoder get the same frames in the same order, so at a cut both cover the
    // same audio. Frames reach neither by another path.
    vadClient.setOnRawFrame((frame) => {
      this.fileManager.incrementRawSamples(frame)
      this.bufferManager.append(frame)
      this.workerManager.encodeFrame(frame)
    })
    vadClient.setOnClipPoint(() => this.handleClipPoint())
  }

  initialize(_session: SessionRecord, config: RecorderConfig): void {
    requireUploadConfig(config, 'chunked')
    this.workerManager.setUploadConfig(config)
    this.fileManager.continueAfter(config.earlierFiles)
  }

  async start(deviceId?: string | null): Promise<void> {
    // Capture begins only when both are ready; if either fails, start rejects and _isPaused keeps
    // its value.
    await Promise.all([this.vadClient.init(deviceId), this.workerManager.prepare()])
    this.vadClient.start()
    this._isPaused = false
  }

  pause(): void {
    if (this._isPaused) return
    this.vadClient.pause()
    this._isPaused = true
  }

  resume(): void {
    if (!this._isPaused) return
    // Without this, every cut after the resume would be dropped, because chunkLimitReached stays
    // true until it is lifted.
    if (this.chunkLimitReached) this.forceAllowMoreChunks()
    this.vadClient.start()
    this._isPaused = false
  }

  isPaused(): boolean {
    return this._isPaused
  }

  async stop(): Promise<{ failedUploads: string[]; totalFiles: number }> {
    this._isPaused = false
    // Capture ends before the last cut, so frames delivered up to then are still part of it.
    await attempt('Error destroying VAD during stop', () => this.vadClient.destroy())
    await attempt('Error flushing remaining audio', () => {
      // Keeps the final cut from reporting the limit. It does not clear chunkLimitReached, so
      // audio recorded after a reported limit is still dropped.
      this.chunkLimitOverridden = true
      if (this.bufferManager.getCurrentSampleLength() > 0) this.handleClipPoint()
    })
    await attempt('Error waiting for uploads', () => this.workerManager.waitForAllUploads())
    await attempt('Error encoding remaining audio', () => this.workerManager.encodeLeftovers())
    this.workerManager.destroy()
    // Must precede getFailedUploads, so that chunks still pending at this point are returned as
    // failed.
    this.fileManager.markPendingAsFailed()
    return {
      failedUploads: this.fileManager.getFailedUploads(),
      totalFiles: this.fileManager.getChunkCount(),
    }
  }

  getFileManager(): ChunkFileManager {
    return this.fileManager
  }

  getFailedBlobData(): FailedFile[] {
    return this.fileManager
      .getChunks()
      .filter((chunk) => chunk.status === 'failure')
      .map(({ fileName, fileBlob }) => ({ fileName, blob: fileBlob ?? null }))
  }

  reset(): void {
    this._isPaused = this.chunkLimitReached = this.chunkLimitOverridden = false
    this.vadClient.reset()
    this.fileManager.resetInstance()
    this.bufferManager.resetInstance()
    this.workerManager.destroy()
  }

  forceAllowMoreChunks(): void {
    this.chunkLimitOverridden = true
    this.chunkLimitReached = false
  }

  updateChunkLengths({ maxChunkLength }: { maxChunkLength?: number }): void {
    // A larger value is capped at longestChunkSeconds; leaving it out changes nothing.
    if (maxChunkLength !== undefined)
      this.vadClient.updateChunkLengths({ maxChunkLength: Math.min(maxChunkLength, longestChunkSeconds) })
  }

  updateAuthToken(token: string): void {
    this.workerManager.updateAuthToken(token)
  }

  private handleClipPoint(): void {
    // Past the limit, the buffer and the encoder are emptied together; clearing only one would
    // carry old audio into the next chunk.
    if (this.chunkLimitReached) {
      this.bufferManager.resetBufferState()
      this.workerManager.dropFrames()
      return
    }
    // This chunk is kept, as the screen said "Recording" until now
    const isLastAllowed = !this.chunkLimitOverridden && this.fileManager.getFileCount() >= maxChunks
    try {
      const samples = this.bufferManager.getAudioData()
      // Returns from the whole method, so an empty cut creates no file and does not report the
      // limit either.
      if (samples.length === 0) return
      const fileName = this.fileManager.getNextFileName()
      const { totalRawSamples } = this.fileManager.getRawSampleDetails()
      const { start: st, end: et } = this.bufferManager.calculateChunkTimestamps(totalRawSamples)
      const index = this.fileManager.addChunk({
        fileName,
        timestamp: { st, et },
        status: 'pending',
        audioFrames: samples,
      })
      // The frame length has to be read before the buffer is reset on the next line.
      this.fileManager.incrementInsertedSamples(samples.length, this.bufferManager.getCurrentFrameLength())
      this.bufferManager.resetBufferState()
      this.workerManager.compressAndUpload(samples, fileName, index)
    } catch (error) {
      console.error('[ZozivoZOV] Error handling clip point:', error)
      const message = messageOf(error, 'Failed to create audio chunk')
      sendError(this.parts.events, 'worker_error', 'chunk_creation_failed', message)
    }
    // Also runs after a failed cut, since the catch above does not return.
    if (isLastAllowed) this.reportLimit()
  }

  private reportLimit(): void {
    this.chunkLimitReached = true
    const message = `Maximum chunk limit of ${maxChunks} reached. Call forceAllowMoreChunks() to continue uploading.`
    sendError(this.parts.events, 'validation_error', 'chunk_limit_reached', message)
  }
}

/** One failing step must not keep the next ones from saving what they can. */
async function attempt(failure: string, step: () => void | Promise<void>): Promise<void> {
  try {
    await step()
  } catch (error) {
    console.error(`[ZozivoZOV] ${failure}:`, error)
  }
}
