// Runs on the audio thread: gathers the microphone's samples into frames and posts them to the page.
import type { CaptureCommand, CaptureMessage } from './capture-messages'

/**
 * Declared by hand, as TypeScript's DOM library lacks the globals of the audio worklet scope.
 */
declare class AudioWorkletProcessor {
  readonly port: MessagePort
}
declare function registerProcessor(
  name: string,
  processor: new (options: never) => AudioWorkletProcessor,
): void

class FrameCapture extends AudioWorkletProcessor {
  private frame: Float32Array<ArrayBuffer>
  private filled = 0
  private state: 'paused' | 'capturing' | 'ended' = 'paused'

  constructor(options: { processorOptions: { frameSize: number } }) {
    super()
    this.frame = new Float32Array(options.processorOptions.frameSize)
    this.port.addEventListener('message', ({ data }: MessageEvent<CaptureCommand>) => {
      if (data === 'start') {
        this.state = 'capturing'
        return
      }
      // Send the last frame even if it is not full, so that no audio is lost.
      if (this.filled > 0) this.send(this.frame.slice(0, this.filled))
      this.state = data === 'end' ? 'ended' : 'paused'
      // Posted after the last frame on the same port, so the page has received that frame when
      // "done" arrives.
      this.port.postMessage('done' satisfies CaptureMessage)
    })
    this.port.start()
  }

  process([channels]: Float32Array[][]): boolean {
    // Only the first channel of the first input is read; it is missing while no source is
    // connected.
    const samples = channels?.[0]
    if (samples && this.state === 'capturing') this.add(samples)
    // Returning false lets the browser dispose of the node, so this stays true while paused.
    return this.state !== 'ended'
  }

  private add(samples: Float32Array): void {
    for (let from = 0; from < samples.length;) {
      // Blocks may straddle frames: with a frame size of 300 and blocks of 128, the third block
      // fills the last 44 places and its other 84 samples open the next frame.
      const part = samples.subarray(from, from + this.frame.length - this.filled)
      this.frame.set(part, this.filled)
      this.filled += part.length
      from += part.length
      if (this.filled === this.frame.length) this.send(this.frame)
    }
  }

  private send(frame: Float32Array<ArrayBuffer>): void {
    // Read first, because transferring the buffer detaches it and its length becomes 0.
    const size = this.frame.length
    this.port.postMessage({ frame } satisfies CaptureMessage, [frame.buffer])
    this.frame = new Float32Array(size)
    this.filled = 0
  }
}

registerProcessor('frame-capture', FrameCapture)
