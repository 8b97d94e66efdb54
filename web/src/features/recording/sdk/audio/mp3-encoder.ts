import { createMp3Encoder, type WasmMediaEncoder } from 'wasm-media-encoders'

const format = { channels: 1, sampleRate: 16_000, bitrate: 128 } as const
const bytesPerSecond = (format.bitrate * 1000) / 8

/**
 * Encodes one chunk after the other, each while its frames arrive: the file has the same bytes as if it were encoded
 * at the end, without keeping the page busy then.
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

  /** How many samples the file that is being made has. */
  get sampleCount(): number {
    return this.samples
  }

  add(samples: Float32Array): void {
    // Takes some milliseconds: left to the next file's first frame, it does not add to the work of the cut.
    if (!this.isConfigured) this.encoder.configure(format)
    this.isConfigured = true
    this.write(this.encoder.encode([this.toSixteenBits(samples)]))
    this.samples += samples.length
  }

  /** The whole file; the next samples begin another one. */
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

  /** The steps of signed 16-bit audio, in the encoder's own scale. */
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

  /** Copies, since the encoder's answers are views of memory that it uses again. */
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
