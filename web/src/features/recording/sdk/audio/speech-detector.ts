import { SerialQueue } from '@common/serial-queue.ts'
import { captureFrames, type OpenFrameSource } from './frame-source'
import { loadSpeechModel, type SpeechModel } from './speech-model'

export interface SpeechProbabilities {
  isSpeech: number
  notSpeech: number
}

export interface DetectorOptions {
  stream: MediaStream
  samplingRate: number
  frameSize: number
  onFrameProcessed: (probabilities: SpeechProbabilities, frame: Float32Array) => void
  onSpeechStart: () => void
  onSpeechEnd: () => void
}

export interface SpeechDetector {
  start(): void
  /** Settles when all sound from before the call has been processed. */
  pause(): Promise<void>
  /** Like `pause`, but permanent. */
  release(): Promise<void>
  connect(stream: MediaStream): void
}

export type CreateDetector = (options: DetectorOptions) => Promise<SpeechDetector>

export const createSpeechDetector: CreateDetector = (options) => detectSpeech(options, captureFrames)

/** Runs the frames of a source through the speech model, in order. */
export async function detectSpeech(
  options: DetectorOptions,
  openSource: OpenFrameSource,
): Promise<SpeechDetector> {
  const { stream, samplingRate, frameSize, onFrameProcessed } = options
  const frames = new SerialQueue()
  const rate = guarded((await loadSpeechModel())(), frameSize)
  const turns = speechTurns(frameSize / samplingRate, options)
  const source = await openSource({
    stream,
    samplingRate,
    frameSize,
    onFrame: (frame) =>
      void frames.run(async () => {
        const isSpeech = await rate(frame)
        onFrameProcessed({ isSpeech, notSpeech: 1 - isSpeech }, frame)
        turns.next(isSpeech)
      }),
  })
  return {
    start: () => source.start(),
    connect: (next) => source.connect(next),
    pause: async () => {
      await source.pause()
      await frames.idle()
      turns.end()
    },
    release: async () => {
      try {
        await source.end()
      } finally {
        await frames.idle()
      }
    },
  }
}

/** A failing model must not lose audio: its frames count as speech, so chunks are cut by length alone. */
function guarded(model: SpeechModel, frameSize: number): SpeechModel {
  let reported = false
  return async (frame) => {
    try {
      if (frame.length === frameSize) return await model(frame)
      const padded = new Float32Array(frameSize)
      padded.set(frame)
      return await model(padded)
    } catch (error) {
      if (!reported) console.error('[ZozivoZOV] The speech model failed:', error)
      reported = true
      return 1
    }
  }
}

/** Signals when speech starts, and when nobody has spoken for 1.4 s. */
function speechTurns(
  frameSeconds: number,
  { onSpeechStart, onSpeechEnd }: Pick<DetectorOptions, 'onSpeechStart' | 'onSpeechEnd'>,
) {
  const quietFramesToEnd = Math.floor(1.4 / frameSeconds)
  let speaking = false
  let quietFrames = 0
  const end = () => {
    if (speaking) onSpeechEnd()
    speaking = false
  }
  return {
    end,
    next: (isSpeech: number) => {
      if (isSpeech >= 0.3) {
        quietFrames = 0
        if (!speaking) onSpeechStart()
        speaking = true
      } else if (isSpeech < 0.25 && ++quietFrames >= quietFramesToEnd) end()
    },
  }
}
