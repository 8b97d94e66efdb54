import type { Mp3Encoder } from './mp3-encoder'

/** Encodes a chunk frame by frame. If that fails, re-encodes it from the chunk's samples. */
export class FrameEncoder {
  private encoder: Mp3Encoder | null = null

  async load(): Promise<void> {
    const { Mp3Encoder } = await import('./mp3-encoder')
    this.encoder = await Mp3Encoder.load()
  }

  add(frame: Float32Array): void {
    try {
      this.encoder?.add(frame)
    } catch (error) {
      this.replace(error)
    }
  }

  /** Drops the frames added since the last file. */
  drop(): void {
    this.encoder?.restart()
  }

  /** Returns the MP3 for `samples`, the frames added since the last file; null if it can't be encoded now. */
  finish(samples: Float32Array): Uint8Array<ArrayBuffer> | null {
    try {
      if (this.encoder && this.encoder.sampleCount !== samples.length) {
        this.encoder.restart()
        this.encoder.add(samples)
      }
      const file = this.encoder?.finish()
      return file?.length ? file : null
    } catch (error) {
      this.replace(error)
      return null
    }
  }

  /** An encoder that failed may be in a corrupt state. */
  private replace(failure: unknown): void {
    console.error('[ZozivoZOV] MP3 encoding failed:', failure)
    this.encoder = null
    this.load().catch((again: unknown) => console.error('[ZozivoZOV] No MP3 encoder:', again))
  }
}
