import { withTimeLimit } from '@common/time-limit.ts'
import { keepAudioRunning } from '@/core/keep-audio-running'
import type { CaptureCommand, CaptureMessage } from './capture-messages'
// oxlint-disable-next-line import/default -- the bundler makes it
import captureUrl from './frame-capture.worklet?worker&url'

/** Frames in order and without a gap, all of one size except the last before a pause or the end. */
export interface FrameSource {
  start(): void
  /** Settles when every frame captured before the call has been delivered. */
  pause(): Promise<void>
  end(): Promise<void>
  /** Switches to another input stream. */
  connect(stream: MediaStream): void
}

export type OpenFrameSource = (options: {
  stream: MediaStream
  samplingRate: number
  frameSize: number
  onFrame: (frame: Float32Array) => void
}) => Promise<FrameSource>

/** The browser resamples the stream to the requested rate, and to mono. */
export const captureFrames: OpenFrameSource = async ({ stream, samplingRate, frameSize, onFrame }) => {
  const context = new AudioContext({ sampleRate: samplingRate })
  try {
    await context.audioWorklet.addModule(captureUrl)
    // A context that is never allowed to run would silently record nothing.
    await withTimeLimit(5000, () => context.resume())
  } catch (error) {
    await context.close()
    throw error
  }
  keepAudioRunning(context)
  const node = new AudioWorkletNode(context, 'frame-capture', {
    numberOfOutputs: 0,
    channelCount: 1,
    channelCountMode: 'explicit',
    processorOptions: { frameSize },
  })
  let source = new MediaStreamAudioSourceNode(context, { mediaStream: stream })
  source.connect(node)

  const waiting: (() => void)[] = []
  const receive = ({ data }: MessageEvent<CaptureMessage>) => {
    if (data === 'done') waiting.shift()?.()
    else onFrame(data.frame)
  }
  node.port.addEventListener('message', receive)
  node.port.start()
  const send = (command: CaptureCommand) => node.port.postMessage(command)
  const sendAndWait = (command: CaptureCommand) =>
    withTimeLimit(2000, () => {
      const done = new Promise<void>((resolve) => waiting.push(resolve))
      send(command)
      return done
    })
  return {
    start: () => send('start'),
    pause: () => sendAndWait('pause'),
    end: async () => {
      try {
        await sendAndWait('end')
      } finally {
        // Chromium keeps the node after its context is closed, and with this listener the recording's encoder
        node.port.removeEventListener('message', receive)
        source.disconnect()
        await context.close()
      }
    },
    connect: (next) => {
      source.disconnect()
      source = new MediaStreamAudioSourceNode(context, { mediaStream: next })
      source.connect(node)
    },
  }
}
