import type { Mp3Encoder } from './mp3-encoder'

/** Encodes a chunk while it is gathered, and makes up for what went wrong there from the chunk's samples. */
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

  /** Forgets the frames since the last file. */
  drop(): void {
    this.encoder?.restart()
  }

  /** The file of these samples, which are the frames since the last one; null when it can't be made now. */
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

  /** An encoder that failed may be broken inside. */
  private replace(failure: unknown): void {
    console.error('[ZozivoZOV] MP3 encoding failed:', failure)
    this.encoder = null
    this.load().catch((again: unknown) => console.error('[ZozivoZOV] No MP3 encoder:', again))
  }
}
