import { singleFlight } from '@common/single-flight.ts'
import { sendEvent, type EventSink } from './callbacks'
import type { AudioStore, FailedFile } from './contracts'
import { UploadError } from './errors'
import type { GetSessionStatusResponse, UploadTarget } from './protocol/records'
import type { ProtocolTransport } from './protocol/transport'
import { messageOf } from './results'
import { uploadChunkFile } from './storage'
import type { RetryResult } from './types'

export interface SessionFilesParts {
  sessionId: string
  upload: UploadTarget | null
  events: EventSink
  transport: ProtocolTransport
  store: AudioStore | null
  readStatus: (signal: AbortSignal) => Promise<GetSessionStatusResponse>
  log: (...line: unknown[]) => void
}

/** Recordings always go to object storage, whatever else a service offers. */
export const recordingStorage = 'aws'

/** After this long without a success, a pass leaves the other files for the next one: a doctor waits for it. */
const patienceMs = 60_000

/**
 * What one session has recorded: how many files there are, and which of them are not uploaded yet. It outlives the
 * recorder, the next patient's recording and, by the store, the page.
 */
export class SessionFiles {
  /** Files of all recordings of this session. */
  count = 0
  private readonly parts: SessionFilesParts
  private upload: UploadTarget | null
  private failed: FailedFile[] = []
  /** Found in the store after a reload: the service knows which of them it has. */
  private readonly uncertain = new Set<string>()
  private isRecovered = false
  private readonly discarded = new AbortController()

  constructor(parts: SessionFilesParts) {
    this.parts = parts
    this.upload = parts.upload
  }

  get signal(): AbortSignal {
    return this.discarded.signal
  }

  get failedNames(): string[] {
    return this.failed.map((file) => file.fileName)
  }

  /** Ends the uploads under way and forgets what was not uploaded. */
  discard(): void {
    this.discarded.abort(new UploadError('The session was discarded.', []))
    this.failed = []
  }

  addRecording(totalFiles: number, failed: FailedFile[]): void {
    this.isRecovered = true
    this.count += totalFiles
    this.failed.push(...failed)
    if (failed.length > 0) this.parts.log(`Preserved ${failed.length} failed uploads for retry`)
  }

  /** Finds the files that an earlier page left in the store. */
  recover = singleFlight(async (): Promise<void> => {
    if (this.isRecovered) return
    this.expect((await this.parts.store?.list(this.parts.sessionId)) ?? [])
    this.isRecovered = true
  })

  keepFile = async (fileName: string, file: Blob): Promise<boolean> => {
    if (!this.parts.store) return false
    try {
      await this.parts.store.put(this.parts.sessionId, fileName, file)
      return true
    } catch (error) {
      console.error(`[ZozivoZOV] Failed to store ${fileName} on this computer:`, error)
      return false
    }
  }

  /** Presigned forms expire: the session's status carries a fresh one. */
  refreshUpload = async (): Promise<UploadTarget | null> => {
    const status = await this.parts.readStatus(this.signal)
    this.settleUncertain(status.audio_files)
    const fresh = status['upload_url'] as UploadTarget | undefined
    if (fresh) this.upload = fresh
    return fresh || null
  }

  /** Sends every missing file once more. Calls at the same time share one pass, so that no file goes out twice. */
  retry = singleFlight(async (): Promise<RetryResult> => {
    if (this.failed.length === 0) return { retried: 0, succeeded: 0, stillFailed: [] }
    const { events, log } = this.parts
    await this.refreshUpload().catch((error: unknown) =>
      log('Failed to refresh upload_url, using existing:', error),
    )
    const files = this.failed
    const stillFailed: string[] = []
    let succeeded = 0
    let lastSuccess = Date.now()
    log(`Retrying ${files.length} failed uploads`)
    for (const file of files) {
      const { fileName } = file
      try {
        if (Date.now() - lastSuccess > patienceMs)
          throw new UploadError('The storage does not answer.', [fileName])
        await this.send(file)
        lastSuccess = Date.now()
        this.failed = this.failed.filter((other) => other !== file)
        succeeded++
        sendEvent(events, 'onUploadEvent', 'progress', { successCount: succeeded, totalCount: files.length })
        log('Retry succeeded:', fileName)
      } catch (error) {
        if (this.signal.aborted) throw error
        stillFailed.push(fileName)
        const reason = messageOf(error, 'Retry failed')
        sendEvent(events, 'onUploadEvent', 'failed', { fileName, error: reason })
        log('Retry failed:', fileName)
      }
    }
    log(`Retry complete: ${succeeded}/${files.length} succeeded`)
    if (stillFailed.length > 0)
      throw new UploadError(`${stillFailed.length} upload(s) still failed after retry`, stillFailed)
    return { retried: files.length, succeeded, stillFailed }
  })

  private async send({ fileName, blob }: FailedFile): Promise<void> {
    const { transport, store, sessionId } = this.parts
    const file = blob ?? (await store?.get(sessionId, fileName))
    if (!file?.size) throw new UploadError(`No audio of ${fileName} is on this computer.`, [fileName])
    if (!this.upload) throw new UploadError('The session names no place to upload to.', [fileName])
    await uploadChunkFile(transport, {
      fileName,
      // The store may hand back bare bytes.
      blob: file.type ? file : new Blob([file], { type: 'audio/mpeg' }),
      upload: this.upload,
      storageProvider: recordingStorage,
      maxRetries: 0,
      signal: this.signal,
    })
  }

  /** The files run from 1.mp3 without a gap, so each one up to the highest is known by its name. */
  private expect(names: string[]): void {
    const highest = Math.max(this.count, ...names.map(numberOf))
    for (let number = this.count + 1; number <= highest; number++) {
      const fileName = `${number}.mp3`
      this.uncertain.add(fileName)
      this.failed.push({ fileName, blob: null })
    }
    this.count = highest
  }

  private settleUncertain(received: string[]): void {
    if (this.uncertain.size === 0) return
    const names = new Set(received.map((path) => path.slice(path.lastIndexOf('/') + 1)))
    this.count = Math.max(this.count, ...[...names].map(numberOf))
    this.failed = this.failed.filter(({ fileName }) => !(this.uncertain.has(fileName) && names.has(fileName)))
    this.uncertain.clear()
  }
}

const numberOf = (fileName: string) => Number(/^(\d+)\.mp3$/.exec(fileName)?.[1] ?? 0)
