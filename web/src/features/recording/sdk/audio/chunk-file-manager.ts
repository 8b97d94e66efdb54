export interface ChunkRecord {
  /** "1.mp3", "2.mp3" and so on, in recording order. */
  fileName: string
  /** The chunk's position in the recorded audio; paused time does not count. */
  timestamp: { st: string; et: string }
  status: 'pending' | 'success' | 'failure'
  /** The raw samples, kept until the chunk is encoded. */
  audioFrames?: Float32Array<ArrayBuffer> | undefined
  /** The encoded file, until it is uploaded, or safe in the store. */
  fileBlob?: Blob | undefined
  /** The upload response, or the reason it failed. */
  response?: unknown
}

const notConfirmed = 'Upload did not complete (timed out or worker unresponsive)'

/**
 * The chunks of one recording and their upload state. A chunk's audio is never dropped: it is held as samples
 * until it is encoded, then as a file until that is uploaded or stored.
 */
export class ChunkFileManager {
  private chunks: ChunkRecord[] = []
  private earlierFiles = 0
  private readonly successfulUploads = new Set<string>()
  private totalRawSamples = 0
  private totalRawFrames = 0
  private totalInsertedSamples = 0
  private totalInsertedFrames = 0

  incrementRawSamples(frame: Float32Array): void {
    this.totalRawSamples += frame.length
    this.totalRawFrames++
  }

  incrementInsertedSamples(samples: number, frames: number): void {
    this.totalInsertedSamples += samples
    this.totalInsertedFrames += frames
  }

  getRawSampleDetails() {
    return { totalRawSamples: this.totalRawSamples, totalRawFrames: this.totalRawFrames }
  }

  getInsertedSampleDetails() {
    return { totalInsertedSamples: this.totalInsertedSamples, totalInsertedFrames: this.totalInsertedFrames }
  }

  /** Continues the file numbering after the session's existing files. */
  continueAfter(earlierFiles: number): void {
    this.earlierFiles = earlierFiles
  }

  getNextFileName(): string {
    return `${this.getFileCount() + 1}.mp3`
  }

  /** Includes the files of the session's earlier recordings. */
  getFileCount(): number {
    return this.earlierFiles + this.chunks.length
  }

  /** Returns the chunk's index. */
  addChunk(chunk: ChunkRecord): number {
    return this.chunks.push(chunk) - 1
  }

  /** Replaces the chunk's samples with the encoded file. */
  storeEncodedBlob(index: number, file: Blob): void {
    const chunk = this.chunks[index]
    if (!chunk?.audioFrames) return
    chunk.fileBlob = file
    chunk.audioFrames = undefined
  }

  /** Frees the in-memory copy once the store has the file. */
  releaseStoredBlob(index: number): void {
    const chunk = this.chunks[index]
    if (chunk) chunk.fileBlob = undefined
  }

  markSuccess(index: number, response?: unknown): void {
    const chunk = this.chunks[index]
    if (!chunk) return
    const { fileName, timestamp } = chunk
    this.chunks[index] = { fileName, timestamp, response, status: 'success' }
    this.successfulUploads.add(fileName)
  }

  /** Keeps the chunk's audio, whether samples or an encoded file. */
  markFailure(index: number, reason: string): void {
    const chunk = this.chunks[index]
    if (!chunk) return
    chunk.status = 'failure'
    chunk.response = reason
  }

  markPendingAsFailed(): void {
    for (const [index, chunk] of this.chunks.entries())
      if (chunk.status === 'pending') this.markFailure(index, notConfirmed)
  }

  getChunks(): readonly ChunkRecord[] {
    return this.chunks
  }

  getChunkCount(): number {
    return this.chunks.length
  }

  getSuccessfulUploads(): string[] {
    return Array.from(this.successfulUploads)
  }

  getFailedUploads(): string[] {
    return this.failures().map((chunk) => chunk.fileName)
  }

  getFailedChunksWithBlobs(): { chunkIndex: number; fileName: string; fileBlob: Blob }[] {
    return this.chunks.flatMap(({ status, fileName, fileBlob }, chunkIndex) =>
      status === 'failure' && fileBlob ? [{ chunkIndex, fileName, fileBlob }] : [],
    )
  }

  resetInstance(): void {
    this.chunks = []
    this.successfulUploads.clear()
    this.totalRawSamples = this.totalRawFrames = 0
    this.totalInsertedSamples = this.totalInsertedFrames = 0
  }

  private failures(): ChunkRecord[] {
    return this.chunks.filter((chunk) => chunk.status === 'failure')
  }
}
