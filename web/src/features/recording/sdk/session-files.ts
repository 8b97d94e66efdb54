import { countWaiting } from '@common/count-waiting.ts'
import { messageOf } from '@common/error-text.ts'
import { singleFlight } from '@common/single-flight.ts'
import { sendEvent, type EventSink } from './callbacks'
import type { AudioStore, FailedFile } from './contracts'
import { UploadError } from './errors'
import type { GetSessionStatusResponse, UploadTarget } from './protocol/records'
import type { ProtocolTransport } from './protocol/transport'
import { uploadChunkFile } from './storage'
import { terminalStatuses, type RetryResult } from './types'

interface SessionFilesParts {
  sessionId: string
  upload: UploadTarget | null
  /** Nothing has been recorded into it yet, either before a reload or on another computer. */
  isNew: boolean
  events: EventSink
  transport: ProtocolTransport
  store: AudioStore | null
  readStatus: (signal: AbortSignal) => Promise<GetSessionStatusResponse>
  log: (...line: unknown[]) => void
}

/** Recordings always go to object storage, whatever else a service offers. */
export const recordingStorage = 'aws'

/**
 * After this long without a success, a retry pass gives up on the remaining files, since a doctor is waiting.
 */
const giveUpAfterMs = 60_000

const statusesAfterEnd: readonly string[] = ['processing', ...terminalStatuses]

/**
 * A session's recorded files: how many there are, and which are not uploaded yet. This outlives the recorder,
 * the next patient's recording and, through the audio store, a reload.
 */
export class SessionFiles {
  /** Files of all recordings of this session. */
  count = 0
  /** As reported by the service during `recover`. */
  isEnded = false
  private readonly parts: SessionFilesParts
  private upload: UploadTarget | null
  private failed: FailedFile[] = []
  /** Whether the count and the failed files cover the whole session. */
  private isKnown: boolean
  private readonly discarded = new AbortController()

  constructor(parts: SessionFilesParts) {
    this.parts = parts
    this.upload = parts.upload
    this.isKnown = parts.isNew
  }

  get signal(): AbortSignal {
    return this.discarded.signal
  }

  get failedNames(): string[] {
    return this.failed.map((file) => file.fileName)
  }

  /** Aborts the uploads in flight and drops the files that were not uploaded. */
  discard(): void {
    this.discarded.abort(new UploadError('The session was discarded.', []))
    this.failed = []
  }

  /** The service has refused to end the session, so it may lack files that seemed to have arrived. */
  checkAgain(): void {
    this.isKnown = false
  }

  /** Takes over from a recorder that has stopped. */
  preserveRetryContext(totalFiles: number, failed: FailedFile[]): void {
    this.isKnown = true
    this.count += totalFiles
    this.failed.push(...failed)
    if (failed.length > 0) this.parts.log(`Preserved ${failed.length} failed uploads for retry`)
  }

  /**
   * Finds the files recorded into the session before a reload or on another computer, or lost by the service. Files
   * are numbered from 1.mp3 without gaps, so any number up to the highest that the service lacks is a missing file.
   */
  recover = singleFlight(async (): Promise<void> => {
    if (this.isKnown) return
    const { store, sessionId } = this.parts
    const kept = ((await store?.list(sessionId)) ?? []).filter((fileName) => numberOf(fileName) > 0)
    const { audio_files: received, status } = await this.readStatus().catch((error: unknown) => {
      throw kept.length > 0 ? new UploadError(messageOf(error), kept) : error
    })
    const arrived = new Set(received.map(numberOf))
    const names = new Map(kept.map((fileName) => [numberOf(fileName), fileName]))
    const known = new Map(this.failed.map((file) => [numberOf(file.fileName), file]))
    this.count = Math.max(this.count, ...arrived, ...names.keys())
    this.failed = []
    for (let number = 1; number <= this.count; number++)
      if (!arrived.has(number))
        this.failed.push(known.get(number) ?? { fileName: names.get(number) ?? `${number}.mp3`, blob: null })
    this.isEnded = statusesAfterEnd.includes(status)
    this.isKnown = true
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
  fetchFreshUploadUrl = async (): Promise<UploadTarget | null> => {
    const status = await this.readStatus()
    return (status['upload_url'] as UploadTarget | undefined) || null
  }

  /** Retries every missing file. Concurrent calls share one pass, so that no file is sent twice. */
  retry = singleFlight(async (): Promise<RetryResult> => {
    if (this.failed.length === 0) return { retried: 0, succeeded: 0, stillFailed: [] }
    const { events, log } = this.parts
    await this.fetchFreshUploadUrl().catch((error: unknown) =>
      log('Failed to refresh upload_url, using existing:', error),
    )
    // A recording that stops meanwhile may add files of its own.
    const tried: FailedFile[] = []
    const next = () => this.failed.find((file) => !tried.includes(file))
    let succeeded = 0
    let waitedMs = countWaiting(giveUpAfterMs * 0.75)
    log(`Retrying ${this.failed.length} failed uploads`)
    for (let file = next(); file; file = next()) {
      const { fileName } = file
      tried.push(file)
      try {
        if (waitedMs() > giveUpAfterMs) throw new UploadError('The storage does not answer.', [fileName])
        await this.send(file)
        waitedMs = countWaiting(giveUpAfterMs * 0.75)
        this.failed = this.failed.filter((other) => other !== file)
        const totalCount = ++succeeded + this.failed.length
        sendEvent(events, 'onUploadEvent', 'progress', { successCount: succeeded, totalCount })
        log('Retry succeeded:', fileName)
      } catch (error) {
        if (this.signal.aborted) throw error
        const reason = messageOf(error, 'Retry failed')
        sendEvent(events, 'onUploadEvent', 'failed', { fileName, error: reason })
        log('Retry failed:', fileName)
      }
    }
    log(`Retry complete: ${succeeded}/${tried.length} succeeded`)
    const stillFailed = this.failedNames
    if (stillFailed.length > 0)
      throw new UploadError(`${stillFailed.length} upload(s) still failed after retry`, stillFailed)
    return { retried: tried.length, succeeded, stillFailed }
  })

  private async send({ fileName, blob }: FailedFile): Promise<void> {
    const { transport, store, sessionId } = this.parts
    const file = blob ?? (await store?.get(sessionId, fileName))
    if (!file?.size) throw new UploadError(`No audio of ${fileName} is on this computer.`, [fileName])
    if (!this.upload) throw new UploadError('The session names no place to upload to.', [fileName])
    await uploadChunkFile(transport, {
      fileName,
      // The store may return a blob without a MIME type.
      blob: file.type ? file : new Blob([file], { type: typeOf(fileName) }),
      upload: this.upload,
      storageProvider: recordingStorage,
      maxRetries: 0,
      signal: this.signal,
    })
  }

  private async readStatus(): Promise<GetSessionStatusResponse> {
    const status = await this.parts.readStatus(this.signal)
    this.upload = (status['upload_url'] as UploadTarget | undefined) || this.upload
    return status
  }
}

/** The service may prefix the file name with its folder. */
const numberOf = (path: string) => Number(/(?:^|\/)(\d+)\.(?:mp3|webm|mp4|ogg)$/.exec(path)?.[1] ?? 0)

const typeOf = (fileName: string) => `audio/${fileName.split('.').at(-1)!.replace('mp3', 'mpeg')}`
