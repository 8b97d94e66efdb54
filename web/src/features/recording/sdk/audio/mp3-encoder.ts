import { createMp3Encoder, type WasmMediaEncoder } from 'wasm-media-encoders'

const format = { channels: 1, sampleRate: 16_000, bitrate: 128 } as const
const bytesPerSecond = (format.bitrate * 1000) / 8

/**
 * Encodes chunks incrementally, as their frames arrive. The output is identical to encoding a whole chunk at
 * once, without blocking the page at the cut.
 */
export class Mp3Encoder {
  private readonly encoder: WasmMediaEncoder<'audio/mpeg'>
  private file = new Uint8Array(30 * bytesPerSecond)
  private fileLength = 0
  private samples = 0
  private isConfigured = false
  private scaled = new Float32Array(1024)

  static async load(): Promise<Mp3Encoder> {
    return new Mp3Encoder(await createMp3Encoder())
  }

  private constructor(encoder: WasmMediaEncoder<'audio/mpeg'>) {
    this.encoder = encoder
  }

  /** The number of samples in the current file. */
  get sampleCount(): number {
    return this.samples
  }

  add(samples: Float32Array): void {
    // Takes a few milliseconds, so it is deferred to the next file's first frame to keep the cut fast.
    if (!this.isConfigured) this.encoder.configure(format)
    this.isConfigured = true
    this.write(this.encoder.encode([this.toSixteenBits(samples)]))
    this.samples += samples.length
  }

  /** Returns the finished file; the next samples start a new one. */
  finish(): Uint8Array<ArrayBuffer> {
    this.write(this.encoder.finalize())
    const file = this.file.slice(0, this.fileLength)
    this.restart()
    return file
  }

  /** Drops what was added. */
  restart(): void {
    this.isConfigured = false
    this.fileLength = 0
    this.samples = 0
  }

  /** Quantises to signed 16-bit steps, in the encoder's float scale. */
  private toSixteenBits(samples: Float32Array): Float32Array {
    if (this.scaled.length < samples.length) this.scaled = new Float32Array(samples.length)
    const scaled = this.scaled
    for (let i = 0; i < samples.length; i++) {
      const sample = Math.max(-1, Math.min(1, samples[i]!))
      // "| 0" drops the fraction, and turns a broken sample into silence.
      scaled[i] = ((sample * (sample < 0 ? 32768 : 32767)) | 0) / 32767
    }
    return scaled.subarray(0, samples.length)
  }

  /** Copies the bytes, since the encoder returns views of a buffer that it reuses. */
  private write(piece: Uint8Array): void {
    const length = this.fileLength + piece.length
    if (length > this.file.length) {
      const grown = new Uint8Array(Math.max(length, 2 * this.file.length))
      grown.set(this.file.subarray(0, this.fileLength))
      this.file = grown
    }
    this.file.set(piece, this.fileLength)
    this.fileLength = length
  }
}
