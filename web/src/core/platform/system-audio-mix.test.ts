/*
 * Tests how microphone requests are answered while session mixing is installed.
 * `installSessionMixing` replaces `getUserMedia`, so that audio requests receive clones of one mix
 * of microphone and system sound, or the plain microphone if the system sound fails. The fakes
 * record what is opened, connected and closed: each fake stream adds itself to `streams`, and
 * `openKinds` lists those not stopped yet, in the order they were made. One capture object serves
 * all tests, so what it remembers passes from one test to the next.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { DesktopAudioCapture } from './audio-capture'

/** Every stream that was opened, so that tests can check for leaks. */
let streams: FakeStream[]
/**
 * The fake audio contexts, oldest first. `state` is writable, so a test can suspend one.
 */
let contexts: (EventTarget & Record<'close' | 'resume', ReturnType<typeof vi.fn>> & { state: string })[]
/** What was connected to the mix, in order. */
let mixedSources: unknown[]

class FakeStream {
  readonly kind: string
  /**
   * Turns false when the track is stopped. `end` only sends an event and leaves this unchanged.
   */
  live = true
  readonly tracks: (EventTarget & { stop: () => void; readyState: string; muted: boolean })[]

  /**
   * 'live' and 'ended' become the track's `readyState`. With 'none' there is no track to stop, so
   * the stream stays in `openKinds`.
   */
  constructor(kind: string, audio: 'live' | 'ended' | 'none' = 'live') {
    this.kind = kind
    const track = { stop: () => (this.live = false), readyState: audio, muted: false }
    this.tracks = audio === 'none' ? [] : [Object.assign(new EventTarget(), track)]
    streams.push(this)
  }
  /** Simulates a device that is unplugged, or that the system takes away. */
  end = (event = 'ended') => this.tracks[0]!.dispatchEvent(new Event(event))
  getTracks = () => this.tracks
  getAudioTracks = () => this.tracks
  /**
   * A clone counts as a stream of its own, so it must be stopped separately.
   */
  clone = () => new FakeStream('clone')
}

/**
 * One node plays every part in the audio graph; `connect` returns it so that calls can be chained.
 */
const node = { connect: () => node, gain: { value: 0 } }
const openKinds = () => streams.filter((stream) => stream.live).map((stream) => stream.kind)

const capture = new DesktopAudioCapture()
/**
 * The parameter is unused, but gives the recorded calls their type.
 */
const getUserMedia = vi.fn(
  async (_constraints?: MediaStreamConstraints) => new FakeStream('microphone') as never,
)
const getDisplayMedia = vi.fn(async () => new FakeStream('system') as never)

beforeEach(() => {
  streams = []
  contexts = []
  mixedSources = []
  vi.clearAllMocks()
  // An arrow function can't be called with `new`. The object returned here becomes the result of
  // `new AudioContext()`.
  vi.stubGlobal('AudioContext', function FakeContext() {
    const context = Object.assign(new EventTarget(), {
      state: 'running',
      close: vi.fn(async () => {}),
      resume: vi.fn(async () => {}),
      createMediaStreamDestination: () => ({ stream: new FakeStream('mixed') }),
      createMediaStreamSource(stream: unknown) {
        mixedSources.push(stream)
        return node
      },
      createGain: () => node,
    })
    contexts.push(context)
    return context
  })
  vi.stubGlobal('MediaStream', function SystemTrackAlone() {})
  // A new object for each test drops a replaced `getUserMedia` that the last test left behind. It
  // must be configurable to be defined again.
  Object.defineProperty(navigator, 'mediaDevices', {
    configurable: true,
    value: { getUserMedia, getDisplayMedia },
  })
})
afterEach(() => vi.unstubAllGlobals())

/**
 * Looks up `getUserMedia` at each call, and so reaches the replacement once it is installed.
 */
const request = (constraints?: MediaStreamConstraints) => navigator.mediaDevices.getUserMedia(constraints)

it('serves microphone requests from one shared mix, and closes everything on teardown', async () => {
  const startSystemAudio = vi.fn(async () => ({ granted: true as const }))
  vi.stubGlobal('recordingApi', { startSystemAudio })
  const tearDown = capture.installSessionMixing({ deviceId: 'A' })
  // The requests overlap, yet the microphone opens once and each request gets a clone. Device A
  // from the installation wins over the B that was asked for.
  await Promise.all([request({ audio: { deviceId: 'B' } }), request()])
  expect(getUserMedia.mock.calls).toEqual([[{ audio: { deviceId: { exact: 'A' } }, video: false }]])
  expect(getDisplayMedia).toHaveBeenCalledExactlyOnceWith({ video: false, audio: true })
  expect(startSystemAudio).toHaveBeenCalledBefore(getDisplayMedia)
  expect(openKinds()).toEqual(['microphone', 'system', 'mixed', 'clone', 'clone'])
  capture.teardownSessionMixing()
  // The second teardown must have no effect: the context is closed once.
  tearDown?.()
  expect(openKinds()).toEqual([])
  expect(contexts.map((context) => context.close.mock.calls.length)).toEqual([1])
  expect(navigator.mediaDevices).toHaveProperty('getUserMedia', getUserMedia)
})

it('mixes the default microphone if the chosen one is gone', async () => {
  // The browser's error when no device matches an `exact` constraint.
  getUserMedia.mockRejectedValueOnce(new DOMException('Gone', 'OverconstrainedError'))
  capture.installSessionMixing({ deviceId: 'A' })
  await request()
  expect(getUserMedia).toHaveBeenLastCalledWith({ audio: true, video: false })
  expect(openKinds()).toEqual(['microphone', 'system', 'mixed', 'clone'])
})

it.each([{ audio: true, video: true }, { audio: false }])(
  'passes other requests through: %o',
  async (asked) => {
    capture.installSessionMixing()
    await request(asked)
    expect(getUserMedia).toHaveBeenCalledExactlyOnceWith(asked)
    expect(getDisplayMedia).not.toHaveBeenCalled()
  },
)

it.each([
  ['is refused', async () => Promise.reject(new Error('Refused')), 'Refused'],
  [
    'has no sound',
    async () => new FakeStream('system', 'none') as never,
    'System audio capture was not granted',
  ],
  [
    'ends at once',
    async () => new FakeStream('system', 'ended') as never,
    'System audio capture was not granted',
  ],
  ['never comes', () => new Promise<never>(() => {}), 'No answer within 3000 ms'],
])('records only the microphone when the system audio %s', async (_, answer, message) => {
  // Fake time lets the 3000 ms limit pass at once.
  vi.useFakeTimers()
  getDisplayMedia.mockImplementationOnce(answer)
  const onError = vi.fn()
  capture.installSessionMixing({ onError })
  const wanted = { audio: { noiseSuppression: false } }
  const opened = request(wanted)
  await vi.advanceTimersByTimeAsync(3000)
  await opened
  await request(wanted)
  vi.useRealTimers()
  expect(onError.mock.calls.map(([error]) => (error as Error).message)).toEqual([message])
  expect(getDisplayMedia).toHaveBeenCalledOnce()
  // The first call opened the microphone for the mix. Both requests then open their own with the
  // caller's constraints, and the second doesn't ask for system audio again.
  expect(getUserMedia.mock.calls.slice(1)).toEqual([[wanted], [wanted]])
  // The mix's own microphone is closed, which leaves two. System streams are left out because the
  // one without a track can't be stopped.
  expect(openKinds().filter((kind) => kind !== 'system')).toEqual(['microphone', 'microphone'])
})

it('waits less long for system audio after a request without an answer, until one is answered', async () => {
  vi.useFakeTimers()
  const limits: string[] = []
  const onError = (error: unknown) => void limits.push((error as Error).message)
  // The first round is answered to restore the full limit, since an earlier test leaves a request
  // without an answer. The second round then waits 3000 ms, and the third 1000 ms.
  for (const isAnswered of [true, false, false, true]) {
    if (!isAnswered) getDisplayMedia.mockImplementationOnce(() => new Promise<never>(() => {}))
    capture.installSessionMixing({ onError })
    const opened = request()
    await vi.advanceTimersByTimeAsync(3000)
    await opened
  }
  expect(limits).toEqual(['No answer within 3000 ms', 'No answer within 1000 ms'])
  capture.teardownSessionMixing()
  vi.useRealTimers()
})

it('keeps the microphone, and reports it once, when the system audio stops during the recording', async () => {
  const onError = vi.fn()
  capture.installSessionMixing({ onError })
  await request()
  const system = streams.find(({ kind }) => kind === 'system')!
  // Both events announce the same loss, so only one report is expected.
  system.end('mute')
  system.end()
  expect(onError.mock.calls).toEqual([[new Error('System audio stopped')]])
  expect(openKinds()).toContain('clone')
  capture.teardownSessionMixing()
})

it.each(['microphone', 'system audio'])('closes the %s that opens after the teardown', async (late) => {
  // The promise replaces this placeholder at once, so the test decides when the device opens.
  let open: (stream: never) => void = () => {}
  const opening = new Promise<never>((resolve) => (open = resolve))
  const asked = late === 'microphone' ? getUserMedia : getDisplayMedia
  asked.mockImplementationOnce(() => opening)
  const onError = vi.fn()
  capture.installSessionMixing({ onError })
  const answer = request({ audio: true })
  // The teardown must come while the device is still opening, not before it was asked for.
  await vi.waitFor(() => expect(asked).toHaveBeenCalled())
  capture.teardownSessionMixing()
  open(new FakeStream(late) as never)
  // The waiting request is rejected and the late stream is stopped. A teardown is no failure, so
  // `onError` stays silent.
  await expect(answer).rejects.toMatchObject({ name: 'AbortError' })
  expect(openKinds()).toEqual([])
  expect(onError).not.toHaveBeenCalled()
})

it('switches to the default microphone when its own is unplugged, and reports when there is none', async () => {
  vi.useFakeTimers()
  vi.spyOn(console, 'error').mockReturnValue()
  const onMicrophoneChange = vi.fn()
  capture.installSessionMixing({ deviceId: 'usb', onMicrophoneChange })
  await request()
  const missing = new Error('No microphone')
  // Two attempts fail before the fake's normal answer returns, so the replacement is found on the
  // third.
  getUserMedia.mockRejectedValueOnce(missing).mockRejectedValueOnce(missing)
  // The microphone is the first stream opened.
  streams[0]?.end()
  await vi.advanceTimersByTimeAsync(0)
  // False reports that no microphone is left, and true that one was found again.
  expect(onMicrophoneChange.mock.calls).toEqual([[false]])
  await vi.advanceTimersByTimeAsync(6000)
  expect(onMicrophoneChange.mock.calls).toEqual([[false], [true]])
  // Two sources made up the original mix; the third is the new microphone, joined to the same mix.
  expect(mixedSources).toHaveLength(3)
  expect(mixedSources[2]).toBe(streams.at(-1))
  expect(getUserMedia.mock.lastCall).toEqual([{ audio: true }])

  capture.teardownSessionMixing()
  expect(openKinds()).toEqual([])
  vi.useRealTimers()
})

it('resumes after an audio device fails', async () => {
  vi.useFakeTimers()
  capture.installSessionMixing()
  await request()
  const [context] = contexts
  context!.state = 'suspended' // by the browser
  context!.dispatchEvent(new Event('statechange'))
  await vi.advanceTimersByTimeAsync(600)
  // The fake `resume` leaves the state suspended, so a second attempt follows within 600 ms. Once
  // the state is running, 5000 ms more bring no further call.
  expect(context!.resume).toHaveBeenCalledTimes(2)
  context!.state = 'running'
  await vi.advanceTimersByTimeAsync(5000)
  expect(context!.resume).toHaveBeenCalledTimes(2)
  vi.useRealTimers()
  capture.teardownSessionMixing()
})
