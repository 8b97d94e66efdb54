import { replaceMicrophone } from '@/core/replace-microphone'
import { sendEvent, type EventSink } from '../callbacks'
import { closeMicrophone, openMicrophone } from './microphone'
import {
  createSpeechDetector,
  type CreateDetector,
  type SpeechDetector,
  type SpeechProbabilities,
} from './speech-detector'

/** Lengths in seconds. */
export interface ChunkingConfig {
  /** A chunk longer than this is cut in a long silence, ... */
  prefChunkLength: number
  /** ... beyond this a short one is enough, ... */
  despChunkLength: number
  /** ... and at this length it is cut even during speech. */
  maxChunkLength: number
  samplingRate: number
  /** Samples. Defaults to 1024. */
  frameSize?: number | undefined
  shortSilenceThreshold?: number | undefined
  longSilenceThreshold?: number | undefined
}

type ChunkLengths = Partial<
  Pick<ChunkingConfig, 'prefChunkLength' | 'despChunkLength' | 'maxChunkLength' | 'samplingRate'>
>

const silenceWarningMs = 10_000

/**
 * Listens to the microphone and decides where to cut the recording: in a pause in speech, if one comes in
 * time.
 */
export class VadClient {
  private readonly events: EventSink
  private readonly createDetector: CreateDetector
  private readonly samplingRate: number
  private readonly frameSize: number
  private prefLengthSamples = 0
  private despLengthSamples = 0
  private maxLengthSamples = 0
  private readonly shortThreshold: number
  private readonly longThreshold: number

  /** 1 for speech and 0 for silence, for each frame that counts towards the chunk. */
  private vadPast: (0 | 1)[] = []
  private lastClipIndex = 0
  /** In frames. */
  private silDurationAcc = 0
  private noSpeechStartTime: number | null = null

  private isLoading = true
  private isRecording = false
  private micStream: MediaStream | null = null
  private micVad: SpeechDetector | null = null
  /** Incremented by every command, so that the late result of an earlier one can be ignored. */
  private generation = 0

  private onRawFrame: (frame: Float32Array) => void = () => {}
  private onClipPoint: () => void = () => {}

  constructor(config: ChunkingConfig, events: EventSink, createDetector = createSpeechDetector) {
    this.events = events
    this.createDetector = createDetector
    this.samplingRate = config.samplingRate
    this.frameSize = config.frameSize ?? 1024
    this.shortThreshold = (config.shortSilenceThreshold ?? 0.1) * config.samplingRate
    this.longThreshold = (config.longSilenceThreshold ?? 0.5) * config.samplingRate
    this.updateChunkLengths(config)
  }

  setOnRawFrame(consumer: (frame: Float32Array) => void): void {
    this.onRawFrame = consumer
  }

  setOnClipPoint(consumer: () => void): void {
    this.onClipPoint = consumer
  }

  isVadLoading(): boolean {
    return this.isLoading
  }

  isVadRecording(): boolean {
    return this.isRecording
  }

  updateChunkLengths(lengths: ChunkLengths): void {
    const rate = lengths.samplingRate ?? this.samplingRate
    if (lengths.prefChunkLength !== undefined) this.prefLengthSamples = lengths.prefChunkLength * rate
    if (lengths.despChunkLength !== undefined) this.despLengthSamples = lengths.despChunkLength * rate
    if (lengths.maxChunkLength !== undefined) this.maxLengthSamples = lengths.maxChunkLength * rate
  }

  async init(deviceId?: string | null): Promise<void> {
    const generation = ++this.generation
    this.isLoading = true
    closeMicrophone(this.micStream)
    void release(this.micVad)
    this.micStream = this.micVad = null
    let stream: MediaStream | null = null
    try {
      stream = await openMicrophone(deviceId)
      const detector = await this.createDetector({
        stream,
        samplingRate: this.samplingRate,
        frameSize: this.frameSize,
        onFrameProcessed: (probabilities, frame) => this.handleFrame(probabilities, frame),
        onSpeechStart: () => sendEvent(this.events, 'onAudioEvent', 'user_speech', { isSpeaking: true }),
        onSpeechEnd: () => sendEvent(this.events, 'onAudioEvent', 'user_speech', { isSpeaking: false }),
      })
      if (generation !== this.generation) {
        void release(detector)
        throw new Error('The microphone was released before it was ready')
      }
      this.micVad = detector
      this.useStream(stream)
    } catch (error) {
      closeMicrophone(stream)
      throw error
    } finally {
      if (generation === this.generation) this.isLoading = false
    }
  }

  start(): void {
    try {
      if (!this.micVad) throw new Error('The microphone is not ready')
      this.generation++
      this.micVad.start()
      this.isRecording = true
    } catch (error) {
      console.error('[ZozivoZOV] Error starting VAD:', error)
      throw error
    }
  }

  /** Audio captured before the call is still processed. */
  pause(): void {
    const generation = ++this.generation
    const paused = this.micVad?.pause() ?? Promise.resolve()
    void paused
      .catch((error: unknown) => console.error('[ZozivoZOV] Error pausing VAD:', error))
      .then(() => {
        if (generation === this.generation) this.isRecording = false
      })
  }

  /** Settles when all audio captured so far has been processed. The counters are kept. */
  async destroy(): Promise<void> {
    const generation = ++this.generation
    const { micVad, micStream } = this
    this.micVad = this.micStream = null
    await release(micVad)
    closeMicrophone(micStream)
    if (generation === this.generation) this.isRecording = false
  }

  reset(): void {
    this.isRecording = false
    closeMicrophone(this.micStream)
    void this.destroy()
    this.vadPast = []
    this.lastClipIndex = this.silDurationAcc = 0
    this.noSpeechStartTime = null
    this.isLoading = true
  }

  /** The clip rule: true when the chunk ends with this frame. */
  processVadFrame(speech: 0 | 1): boolean {
    const { vadPast } = this
    if (vadPast.length > 0) this.silDurationAcc = speech ? 0 : this.silDurationAcc + 1
    const counted = (vadPast.length - this.lastClipIndex) * this.frameSize
    const silence = this.silDurationAcc * this.frameSize
    const inSilence =
      (counted > this.prefLengthSamples && silence > this.longThreshold) ||
      (counted > this.despLengthSamples && silence > this.shortThreshold)
    const clip = inSilence || counted >= this.maxLengthSamples
    if (clip) {
      // Some frames of the silence count towards the next chunk as well.
      const carried = inSilence ? Math.min(Math.floor(this.silDurationAcc / 2), 5) : 0
      this.lastClipIndex = vadPast.length - carried
      this.silDurationAcc = 0
    }
    vadPast.push(speech)
    if (clip) {
      vadPast.splice(0, this.lastClipIndex)
      this.lastClipIndex = 0
    }
    return clip
  }

  private handleFrame({ isSpeech, notSpeech }: SpeechProbabilities, frame: Float32Array): void {
    try {
      const duration = frame.length / this.samplingRate
      sendEvent(this.events, 'onAudioEvent', 'frame_processed', { isSpeech, notSpeech, frame, duration })
      if (!this.isRecording) return
      this.onRawFrame(frame)
      const speech = isSpeech >= 0.5 ? 1 : 0
      this.checkSilence(speech, Date.now())
      if (this.processVadFrame(speech)) this.onClipPoint()
    } catch (error) {
      console.error('[ZozivoZOV] Error in frame processing:', error)
    }
  }

  private checkSilence(speech: 0 | 1, now: number): void {
    if (speech) this.noSpeechStartTime = null
    else if (this.noSpeechStartTime === null) this.noSpeechStartTime = now
    else if (now - this.noSpeechStartTime >= silenceWarningMs) {
      const durationMs = now - this.noSpeechStartTime
      sendEvent(this.events, 'onAudioEvent', 'silence_warning', { durationMs })
      this.noSpeechStartTime = now
    }
  }

  /** Falls back to the default microphone if this one is unplugged during the recording. */
  private useStream(stream: MediaStream): void {
    this.micStream = stream
    stream.getAudioTracks()[0]?.addEventListener('ended', () => {
      if (this.micStream === stream) void this.reconnect(stream)
    })
  }

  private async reconnect(lost: MediaStream): Promise<void> {
    const stream = await replaceMicrophone({
      open: openMicrophone,
      isNeeded: () => this.micStream === lost,
      onChange: (isConnected) => sendEvent(this.events, 'onAudioEvent', 'microphone_change', { isConnected }),
    })
    if (this.micStream === lost && stream) {
      this.micVad?.connect(stream)
      this.useStream(stream)
    } else closeMicrophone(stream)
  }
}

async function release(detector: SpeechDetector | null): Promise<void> {
  try {
    await detector?.release()
  } catch (error) {
    console.error('[ZozivoZOV] Error destroying VAD:', error)
  }
}
