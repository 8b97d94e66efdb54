/*
 * Records the microphone into one base64 clip and hands it to a callback, or drops it. Starting
 * picks a MIME type, opens the microphone and attaches a recorder; ending makes the recorder emit
 * its data, which is converted and delivered afterwards. Each recording has its own object, whose
 * state is read again once the microphone has opened and once the clip is converted, so a stop or
 * cancel counts however late these arrive. Stopping, cancelling and failing all go through one
 * release step that turns the microphone off.
 */
import { normalizeError, RecordingError } from '../errors'

/** One recorded voice message. */
export interface AudioChunk {
  /** Base64, without a data-URL prefix. */
  audio: string
  /** The MIME type. */
  format: string
  duration: number
  /** When the recording started. */
  timestamp: number
}

interface AudioManagerConfig {
  audioBitsPerSecond: number
  /**
   * In milliseconds, as it is passed to `setTimeout`.
   */
  maxRecordingDuration: number
  /** Whether a recording stops by itself at `maxRecordingDuration`. */
  autoPauseEnabled: boolean
}

interface Recording {
  onAudioData: (clip: AudioChunk) => void
  onAudioError?: (error: RecordingError) => void
  /** "stopped" still delivers its clip; "cancelled" delivers nothing. */
  state: 'active' | 'stopped' | 'cancelled'
  stream?: MediaStream
  recorder?: MediaRecorder
  autoStopTimer?: ReturnType<typeof setTimeout>
}

/**
 * At these limits a clip reaches about 14.4 MB (128,000 bits × 900 s / 8), and about 19.2 MB as
 * base64.
 */
const DEFAULTS: AudioManagerConfig = {
  audioBitsPerSecond: 128_000,
  maxRecordingDuration: 15 * 60_000,
  autoPauseEnabled: true,
}
/**
 * In order of preference: the first type that the browser can record is used.
 */
const MIME_TYPES = ['audio/mp3', 'audio/ogg;codecs=opus', 'audio/mp4', 'audio/ogg', 'audio/wav']
const MICROPHONE = {
  echoCancellation: false,
  noiseSuppression: false,
  autoGainControl: false,
  sampleRate: 44_100,
  channelCount: 1,
}

const unavailable = (message: string, context: Record<string, unknown>, hint: string) =>
  new RecordingError(message, { context, hint, displayMessage: 'Microphone access is unavailable.' })

const toRecordingError = (error: unknown, fallback: string, stage: string) =>
  normalizeError(error, RecordingError, fallback, { context: { stage } })

function supportedMimeType(): string {
  if (!navigator.mediaDevices)
    throw unavailable(
      'Media devices API is not available. This usually means the page is not served over HTTPS or there are browser restrictions.',
      { feature: 'mediaDevices' },
      'Serve the app over HTTPS and verify browser/device microphone support.',
    )
  if (typeof MediaRecorder === 'undefined')
    throw unavailable(
      'MediaRecorder is not supported in this browser',
      { feature: 'MediaRecorder' },
      'Use a browser that supports the MediaRecorder API.',
    )
  const mimeType = MIME_TYPES.find((type) => MediaRecorder.isTypeSupported(type))
  if (mimeType) return mimeType
  throw unavailable(
    'No supported audio formats found in this browser',
    { requestedTypes: [] },
    'Verify codec support or adjust the requested MIME types.',
  )
}

/**
 * Only a refused permission gets its own message and hint; other errors are normalised with the
 * stage "start".
 */
function toStartError(error: unknown): RecordingError {
  if (!(error instanceof DOMException) || error.name !== 'NotAllowedError')
    return toRecordingError(error, 'Failed to start audio recording', 'start')
  return new RecordingError('Microphone permission denied', {
    context: { permissionState: 'denied' },
    hint: 'Ensure the browser or device has microphone access enabled for this site/app.',
    cause: error,
  })
}

/**
 * A blob of type audio/mp4 holding "clip" is read as "data:audio/mp4;base64,Y2xpcA==" and resolves
 * to "Y2xpcA==". An empty result rejects.
 */
function toBase64(blob: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const fail = (message: string) =>
      reject(new RecordingError(message, { context: { stage: 'blob_to_base64' } }))
    const reader = new FileReader()
    reader.addEventListener('load', () => {
      // The MIME type can contain commas itself, in its list of codecs
      const base64 =
        typeof reader.result === 'string' && reader.result.slice(reader.result.lastIndexOf(',') + 1)
      if (base64) resolve(base64)
      else fail('Failed to convert blob to base64')
    })
    reader.addEventListener('error', () => fail('FileReader error while converting audio chunk to base64'))
    reader.readAsDataURL(blob)
  })
}

/** Opens the given microphone, or the default one if there is none or it fails. */
async function openMicrophone(id: string | undefined): Promise<MediaStream> {
  const devices = navigator.mediaDevices
  // A recording replaces the object's own method: those streams hold the computer's audio too, and end with it
  const plain = Object.getPrototypeOf(devices) as Partial<MediaDevices>
  // The prototype's method still needs the real object as its `this`. Where the prototype has no
  // such method, the object's own is used.
  const open = (audio: MediaTrackConstraints) =>
    plain.getUserMedia?.call(devices, { audio }) ?? devices.getUserMedia({ audio })
  if (!id) return open(MICROPHONE)
  // With `exact` a missing device is refused rather than silently replaced, and the refusal leads
  // to the default microphone. If that fails too, its error is the one the caller gets.
  return open({ ...MICROPHONE, deviceId: { exact: id } }).catch(() => open(MICROPHONE))
}

/** Records the microphone as one compressed clip. */
export class AudioManager {
  private readonly config: AudioManagerConfig
  /**
   * Stays set after a stop, so that a later cancel can still drop a clip that is being converted.
   */
  private current: Recording | null = null

  constructor(config: Partial<AudioManagerConfig> = {}) {
    this.config = { ...DEFAULTS, ...config }
  }

  /** If it is stopped or cancelled while the microphone is still opening, it resolves without recording. */
  async start(
    onAudioData: Recording['onAudioData'],
    onAudioError?: Recording['onAudioError'],
    microphoneId?: string,
  ): Promise<void> {
    // Checked first and outside the try: an unsupported browser rejects with its own hint, before
    // a running recording is cancelled.
    const mimeType = supportedMimeType()
    // Only an active recording is dropped. One that was already stopped keeps its state and still
    // delivers its clip.
    if (this.current?.state === 'active') this.cancel()
    // Set before the microphone is awaited, so that `stop` and `cancel` have something to mark in
    // the meantime.
    const recording: Recording = (this.current = { onAudioData, onAudioError, state: 'active' })
    try {
      recording.stream = await openMicrophone(microphoneId)
      if (recording.state === 'active') this.record(recording, recording.stream, mimeType)
      else release(recording)
    } catch (error) {
      // Also covers a recorder that cannot be created or started, when the microphone is already
      // open.
      release(recording)
      throw toStartError(error)
    }
  }

  stop(): void {
    if (this.current) this.end(this.current, 'stop', 'Failed to stop audio recording')
  }

  cancel(): void {
    this.discard('cancel', 'Failed to cancel audio recording')
  }

  destroy(): void {
    this.discard('destroy', 'Failed to destroy audio resources')
    this.current = null
  }

  getStream(): MediaStream | null {
    return this.current?.stream?.active ? this.current.stream : null
  }

  private record(recording: Recording, stream: MediaStream, mimeType: string): void {
    const { audioBitsPerSecond, autoPauseEnabled, maxRecordingDuration } = this.config
    const recorder = (recording.recorder = new MediaRecorder(stream, { mimeType, audioBitsPerSecond }))
    const timestamp = Date.now()
    recorder.addEventListener('dataavailable', ({ data }) => {
      // Taken before the conversion, so the time spent on base64 is not counted. A start at 5000
      // and data at 905,000 give 900,000 ms.
      const duration = Date.now() - timestamp
      if (data.size > 0) void deliver(recording, data, { format: data.type || mimeType, duration, timestamp })
    })
    recorder.addEventListener('error', (event) => {
      release(recording)
      const error: unknown = event.error ?? new Error('MediaRecorder encountered an unknown error')
      reportFailure(recording, error, 'media_recorder_onerror')
    })
    // The recorder also stops by itself, when the microphone is unplugged
    recorder.addEventListener('stop', () => release(recording))
    // Without a time slice the recorder gathers everything into a single blob, which it emits when
    // it stops.
    recorder.start()
    // `stop` acts on the current recording. The timer cannot hit a later one, because `release`
    // clears it.
    if (autoPauseEnabled) recording.autoStopTimer = setTimeout(() => this.stop(), maxRecordingDuration)
  }

  private discard(stage: string, failureText: string): void {
    if (!this.current) return
    // Marked before the recorder is stopped, as stopping it makes it emit data that `deliver` must
    // ignore.
    this.current.state = 'cancelled'
    this.end(this.current, stage, failureText)
  }

  private end(recording: Recording, stage: string, failureText: string): void {
    try {
      // There is no recorder while the microphone is opening, and one that has stopped already is
      // left alone, so ending twice does no harm.
      if (recording.recorder?.state === 'recording') recording.recorder.stop()
    } catch (error) {
      throw toRecordingError(error, failureText, stage)
    } finally {
      // Runs even if the recorder throws, so the microphone does not stay on.
      release(recording)
    }
  }
}

function release(recording: Recording): void {
  // "cancelled" is kept, or the clip would be delivered after all.
  if (recording.state === 'active') recording.state = 'stopped'
  clearTimeout(recording.autoStopTimer)
  recording.stream?.getTracks().forEach((track) => track.stop())
  // Makes a repeated release harmless and `getStream` return null.
  recording.stream = undefined
}

async function deliver(recording: Recording, blob: Blob, facts: Omit<AudioChunk, 'audio'>): Promise<void> {
  try {
    const audio = await toBase64(blob)
    // Checked after the conversion, so a cancel during it still counts. An error thrown by the
    // callback is reported like a failed conversion.
    if (recording.state !== 'cancelled') recording.onAudioData({ audio, ...facts })
  } catch (error) {
    reportFailure(recording, error, 'process_audio_chunk')
  }
}

/**
 * Never throws, not even when the error callback does: its callers are event handlers and a
 * promise that nobody awaits.
 */
function reportFailure({ state, onAudioError }: Recording, cause: unknown, stage: string): void {
  if (state === 'cancelled') return
  const error = toRecordingError(cause, 'Unexpected recording error', stage)
  try {
    if (onAudioError) onAudioError(error)
    else console.error('[agent] AudioManager error:', error)
  } catch (failure) {
    console.error('[agent] Audio error callback failed:', failure)
  }
}
