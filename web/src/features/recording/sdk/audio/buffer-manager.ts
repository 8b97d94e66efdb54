/** The samples of the current chunk, in one array that grows in steps and is reused. */
export class BufferManager {
  private readonly samplingRate: number
  private readonly incrementalAllocationSize: number
  private buffer: Float32Array<ArrayBuffer>
  private currentSampleLength = 0
  private currentFrameLength = 0

  constructor(samplingRate: number, seconds: number) {
    this.samplingRate = samplingRate
    // Also the step by which the array grows. It is floored because an array length must be whole.
    this.incrementalAllocationSize = Math.floor(samplingRate * seconds)
    this.buffer = new Float32Array(this.incrementalAllocationSize)
  }

  /** Returns the new sample count. */
  append(frame: Float32Array): number {
    try {
      // Must come before the copy: `set` throws when the frame would pass the end of the array. If
      // growing fails, the counts are unchanged and the frame is not part of the chunk.
      this.makeRoom(this.currentSampleLength + frame.length)
      this.buffer.set(frame, this.currentSampleLength)
      this.currentSampleLength += frame.length
      this.currentFrameLength++
    } catch (error) {
      console.error('[ZozivoZOV] Error appending audio frame:', error)
    }
    return this.currentSampleLength
  }

  getAudioData(): Float32Array<ArrayBuffer> {
    // A copy, not a view: the next chunk's frames overwrite this array from its start.
    return this.buffer.slice(0, this.currentSampleLength)
  }

  getCurrentSampleLength(): number {
    return this.currentSampleLength
  }

  getCurrentFrameLength(): number {
    return this.currentFrameLength
  }

  getDurationInSeconds(): number {
    return this.currentSampleLength / this.samplingRate
  }

  /** The buffered samples' position in the recording. `totalRawSamples` includes them. */
  calculateChunkTimestamps(totalRawSamples: number): { start: string; end: string } {
    // At 16,000 samples a second, a total of 160,000 with 48,000 buffered gives "00:07.000000" to
    // "00:10.000000".
    const end = totalRawSamples / this.samplingRate
    const start = Math.max(0, end - this.getDurationInSeconds())
    return { start: formatTime(start), end: formatTime(end) }
  }

  resetBufferState(): void {
    // The old samples stay in the array; the length alone tells which are valid.
    this.currentSampleLength = 0
    this.currentFrameLength = 0
  }

  /** Also frees the grown array. */
  resetInstance(): void {
    this.buffer = new Float32Array(this.incrementalAllocationSize)
    this.resetBufferState()
  }

  private makeRoom(needed: number): void {
    if (needed <= this.buffer.length) return
    // Whole steps, as many as needed: with a step of 16,000, a need of 40,000 gives 3 steps, or
    // 48,000 samples. Only the valid samples are copied over.
    const steps = Math.ceil(needed / this.incrementalAllocationSize)
    const grown = new Float32Array(steps * this.incrementalAllocationSize)
    grown.set(this.buffer.subarray(0, this.currentSampleLength))
    this.buffer = grown
  }
}

/** 65.5 is "01:05.500000". There is no hours field: "62:05.250000". */
function formatTime(seconds: number): string {
  // Rounded first: 59.9999999 would otherwise come out as "00:60.000000".
  const microseconds = Math.round(seconds * 1e6)
  const minutes = Math.floor(microseconds / 60e6)
  const rest = (microseconds - minutes * 60e6) / 1e6
  // Nine characters are two digits, the point and six decimals, so 5.25 becomes "05.250000".
  return `${String(minutes).padStart(2, '0')}:${rest.toFixed(6).padStart(9, '0')}`
}
