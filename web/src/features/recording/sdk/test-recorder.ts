/** A fake microphone: `speak` emits a chunk's audio and the pause that cuts it. */
import { ChunkedRecorder } from './audio/chunked-recorder'
import type { VadClient } from './audio/vad-client'
import type { RecorderFactories } from './contracts'

const tone = Float32Array.from({ length: 1024 }, (_, i) => Math.sin(i / 8) / 2)

export class TestMicrophone {
  private onFrame: (frame: Float32Array) => void = () => {}
  private onClip: () => void = () => {}
  isOpen = false

  /** Without a pause, the audio stays buffered until the next pause or the stop. */
  speak({ pause = true, frame = tone } = {}): void {
    if (!this.isOpen) throw new Error('The microphone is closed')
    this.onFrame(frame)
    if (pause) this.onClip()
  }

  asVadClient(): VadClient {
    const client: Partial<VadClient> = {
      setOnRawFrame: (consumer) => void (this.onFrame = consumer),
      setOnClipPoint: (consumer) => void (this.onClip = consumer),
      init: async () => {},
      start: () => void (this.isOpen = true),
      pause: () => void (this.isOpen = false),
      destroy: async () => void (this.isOpen = false),
      reset: () => void (this.isOpen = false),
      updateChunkLengths: () => {},
    }
    return client as VadClient
  }
}

/** Every recording gets a microphone of its own, the newest last. */
export function testRecorders(microphones: TestMicrophone[]): RecorderFactories {
  const make: RecorderFactories['chunked'] = (parts) => {
    const microphone = new TestMicrophone()
    microphones.push(microphone)
    return new ChunkedRecorder(parts, microphone.asVadClient())
  }
  return { chunked: make, single: make }
}
