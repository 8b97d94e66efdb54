/*
 * Records the microphone into memory with one MediaRecorder and uploads the result as a single
 * file on stop. initialize supplies the config that stop needs for the file name and the upload;
 * start opens the microphone and collects the data. A failed upload does not make stop reject: the
 * file is listed as failed and can be fetched with getFailedBlobData. The generation counter ties
 * a start that is still waiting to the reset or newer start that overtakes it.
 */
import { messageOf } from '@common/error-text.ts'
import { sendError, sendEvent } from '../callbacks'
import type { FailedFile, Recorder, RecorderConfig, RecorderParts } from '../contracts'
import type { SessionRecord } from '../protocol/records'
import { lookupStorageProvider, uploadChunkFile } from '../storage'
import { closeMicrophone, openMicrophone } from './microphone'
import { requireUploadConfig } from './upload-config'

/** Records everything into one file, which is uploaded on stop. */
export class SingleRecorder implements Recorder {
  private readonly parts: RecorderParts
  private config!: RecorderConfig
  private mediaRecorder: MediaRecorder | null = null
  private micStream: MediaStream | null = null
  private audioChunks: Blob[] = []
  private failedUploadData: FailedFile | null = null
  private _isPaused = false
  /** Incremented by a reset, to cancel a start that is still waiting for the microphone. */
  private generation = 0

  constructor(parts: RecorderParts) {
    this.parts = parts
  }

  initialize(_session: SessionRecord, config: RecorderConfig): void {
    requireUploadConfig(config, 'single')
    lookupStorageProvider(config.storageProvider)
    this.config = config
    this.failedUploadData = null
  }

  async start(deviceId?: string | null): Promise<void> {
    this.audioChunks = []
    const generation = ++this.generation
    try {
      const stream = await openMicrophone(deviceId)
      // A reset or a newer start came in between. The stream is not stored in micStream yet, so it
      // has to be closed here.
      if (generation !== this.generation) {
        closeMicrophone(stream)
        throw new Error('The microphone was released before it was ready')
      }
      this.micStream = stream
      const recorder = new MediaRecorder(stream)
      recorder.addEventListener('dataavailable', ({ data }) => {
        if (data.size > 0) this.audioChunks.push(data)
      })
      // Without a time slice, the browser holds the audio back until the recorder stops, so
      // audioChunks is normally empty before that.
      recorder.start()
      // Assigned only after a successful start, so that stop does not wait for a recorder that
      // never ran.
      this.mediaRecorder = recorder
      this._isPaused = false
    } catch (error) {
      // An overtaken start must not do this, since micStream may already belong to the newer one.
      if (generation === this.generation) this.releaseMicrophone()
      const message = messageOf(error, 'Failed to start MediaRecorder')
      sendError(this.parts.events, 'vad_error', 'recorder_start_failed', message)
      throw error
    }
  }

  pause(): void {
    if (this.mediaRecorder?.state !== 'recording') return
    this.mediaRecorder.pause()
    this._isPaused = true
  }

  resume(): void {
    if (this.mediaRecorder?.state !== 'paused') return
    this.mediaRecorder.resume()
    this._isPaused = false
  }

  isPaused(): boolean {
    return this._isPaused
  }

  async stop(): Promise<{ failedUploads: string[]; totalFiles: number }> {
    this._isPaused = false
    const recorder = this.mediaRecorder
    // Nothing was started, so there is no file to count or upload.
    if (!recorder) return { failedUploads: [], totalFiles: 0 }
    try {
      await this.stopRecorder(recorder)
    } finally {
      // Runs even if stopping fails, so the browser does not keep the microphone open.
      this.releaseMicrophone()
    }
    const blob = new Blob(this.audioChunks, { type: recorder.mimeType || 'audio/webm' })
    // Numbering continues after earlier files: with earlierFiles at 2 and the type audio/mp4, the
    // name is "3.mp4".
    const fileName = `${this.config.earlierFiles + 1}.${extensionOf(blob.type)}`
    const isUploaded = await this.upload(fileName, blob)
    return { failedUploads: isUploaded ? [] : [fileName], totalFiles: 1 }
  }

  getFailedBlobData(): FailedFile[] {
    return this.failedUploadData ? [this.failedUploadData] : []
  }

  reset(): void {
    // Comes first, so that a start still waiting for the microphone finds a different number,
    // closes its stream and throws.
    this.generation++
    try {
      if (this.mediaRecorder && this.mediaRecorder.state !== 'inactive') this.mediaRecorder.stop()
    } catch {
      // The recorder is being discarded anyway.
    }
    this.releaseMicrophone()
    this.mediaRecorder = null
    this.audioChunks = []
    this.failedUploadData = null
    this._isPaused = false
  }

  /** Fails only when nothing was recorded. */
  private async stopRecorder(recorder: MediaRecorder): Promise<void> {
    try {
      // A recorder whose microphone went away has stopped by itself.
      if (recorder.state === 'inactive') return
      await new Promise<void>((resolve, reject) => {
        // Both listeners are attached before stop is called. The browser delivers the remaining
        // data before the stop event, so audioChunks is complete when this resolves.
        recorder.addEventListener('stop', () => resolve(), { once: true })
        recorder.addEventListener('error', (event) => {
          const { error } = event as Event & { error?: Error }
          reject(new Error(`MediaRecorder error: ${messageOf(error, 'Unknown')}`))
        })
        recorder.stop()
      })
    } catch (error) {
      // With some audio collected the error is dropped, and stop goes on to upload what there is.
      if (this.audioChunks.length === 0) throw error
    }
  }

  private async upload(fileName: string, blob: Blob): Promise<boolean> {
    const { upload, storageProvider, signal, keepFile } = this.config
    // Started before the upload and awaited only if that fails, so keeping the file does not delay
    // the upload.
    const isSafe = keepFile(fileName, blob)
    try {
      // Takes the same path as a failed upload, so an empty recording is listed as failed, with a
      // null blob.
      if (blob.size === 0) throw new Error('Nothing was recorded')
      await uploadChunkFile(this.parts.transport, { fileName, blob, upload, storageProvider, signal })
      sendEvent(this.parts.events, 'onUploadEvent', 'progress', { successCount: 1, totalCount: 1 })
      return true
    } catch (error) {
      // The blob is held in memory only if keepFile did not resolve to true; otherwise just the
      // file name is recorded.
      this.failedUploadData = { fileName, blob: blob.size === 0 || (await isSafe) ? null : blob }
      // An aborted upload sends no event, but still counts as failed in the result of stop.
      if (!signal.aborted) {
        const text = messageOf(error, 'Upload failed')
        sendEvent(this.parts.events, 'onUploadEvent', 'failed', { fileName, error: text })
      }
      return false
    }
  }

  private releaseMicrophone(): void {
    closeMicrophone(this.micStream)
    this.micStream = null
  }
}

/**
 * Matches part of the type, since it may carry codecs: "audio/webm;codecs=opus" gives "webm", as
 * does any type that is neither mp4 nor ogg.
 */
function extensionOf(type: string): string {
  if (type.includes('mp4')) return 'mp4'
  return type.includes('ogg') ? 'ogg' : 'webm'
}
