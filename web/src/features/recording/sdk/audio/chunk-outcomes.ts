/*
 * Writes what happened to a chunk into the file manager and then tells the listeners. A chunk is
 * first encoded or not, and later uploaded or failed; each step finds it by its index in the file
 * manager's list. The list is updated before the event goes out, so a listener that looks there
 * sees the new state.
 */
import { sendEvent, type EventSink } from '../callbacks'
import type { RecorderConfig } from '../contracts'
import type { ChunkFileManager } from './chunk-file-manager'

/** Records each chunk's outcome and emits its events. Does nothing once the session is discarded. */
export class ChunkOutcomes {
  private readonly events: EventSink
  private readonly fileManager: ChunkFileManager
  private readonly config: Pick<RecorderConfig, 'keepFile' | 'signal'>

  constructor(
    events: EventSink,
    fileManager: ChunkFileManager,
    config: Pick<RecorderConfig, 'keepFile' | 'signal'>,
  ) {
    this.events = events
    this.fileManager = fileManager
    this.config = config
  }

  indexOf(fileName: string): number {
    // Gives -1 for an unknown name, which the file manager's methods ignore.
    return this.fileManager.getChunks().findIndex((chunk) => chunk.fileName === fileName)
  }

  /** The file is in memory until it is in the store, or uploaded. */
  encoded(index: number, fileName: string, pieces: Uint8Array<ArrayBuffer>[], type: string): Blob {
    const blob = new Blob(pieces, { type })
    // An empty file does not replace the samples, which are then still there to encode.
    if (blob.size > 0) {
      this.fileManager.storeEncodedBlob(index, blob)
      // Not awaited, so the upload need not wait for the store. The file manager lets go of its
      // copy only on a true answer; the returned blob stays usable either way.
      void this.config.keepFile(fileName, blob).then((isSafe) => {
        if (isSafe) this.fileManager.releaseStoredBlob(index)
      })
    }
    const data = { chunkIndex: index, fileName, chunkData: pieces }
    sendEvent(this.events, 'onAudioEvent', 'chunk_ready', data)
    return blob
  }

  /** The chunk keeps its samples, which are encoded when the recording stops. */
  notEncoded(index: number, fileName: string): void {
    const error = 'MP3 encoding failed'
    this.fileManager.markFailure(index, error)
    sendEvent(this.events, 'onUploadEvent', 'failed', { fileName, error })
  }

  uploaded(index: number, response?: unknown): void {
    if (this.config.signal.aborted) return
    this.fileManager.markSuccess(index, response)
    this.reportProgress()
  }

  failed(index: number, fileName: string, error: string): void {
    if (this.config.signal.aborted) return
    this.fileManager.markFailure(index, error)
    sendEvent(this.events, 'onUploadEvent', 'failed', { fileName, error })
    this.reportProgress()
  }

  private reportProgress(): void {
    // The total counts this recording's chunks, including those still waiting, but no files of
    // earlier recordings.
    const successCount = this.fileManager.getSuccessfulUploads().length
    const totalCount = this.fileManager.getChunkCount()
    sendEvent(this.events, 'onUploadEvent', 'progress', { successCount, totalCount })
  }
}
