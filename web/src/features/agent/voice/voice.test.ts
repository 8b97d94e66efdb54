/*
 * Checks recorded messages and live calls at their awkward moments: a microphone that opens too
 * late, a clip cancelled after the stop, an expired token, pauses just short of the limit. The
 * recorder and the microphone are fakes; the microphone opens only when a test lets it, which
 * allows a test to act in between. For the turns the analyser is replaced too, and the test feeds
 * the levels by hand.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { UnauthorizedError } from '../errors'
import { gate } from '../platform.testing'
import { AudioManager } from './audio-manager'
import { VoiceAgent } from './voice-agent'
import { VoiceAudioAnalyser } from './voice-audio-analyser'
import { VoiceTurns, type VoiceAgentState } from './voice-turns'

class FakeRecorder extends EventTarget {
  /**
   * Accepts only the third of the preferred types, so the search has to pass over two.
   */
  static isTypeSupported = (type: string) => type === 'audio/mp4'
  state = 'inactive'
  start() {
    this.state = 'recording'
  }
  stop() {
    this.state = 'inactive'
    const data = new Blob(['clip'], { type: 'audio/mp4' })
    // Emits the data after `stop` has returned, so a `cancel` that follows directly comes before
    // the clip.
    queueMicrotask(() => this.dispatchEvent(Object.assign(new Event('dataavailable'), { data })))
  }
}

/** A microphone that opens when the test says so. */
function slowMicrophone() {
  const track = { stop: vi.fn() }
  const stream = { active: true, getTracks: () => [track], getAudioTracks: () => [track] }
  const { opened, open } = gate()
  const getUserMedia = vi.fn(() => opened.then(() => stream))
  // The method sits on the prototype, because that is where the recording code looks for it first.
  vi.stubGlobal('navigator', { mediaDevices: Object.create({ getUserMedia }) as MediaDevices })
  return { track, open, getUserMedia }
}

beforeEach(() => void vi.stubGlobal('MediaRecorder', FakeRecorder))
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
})

describe('a voice message', () => {
  it.each(['stop', 'cancel', 'destroy'] as const)(
    'releases a microphone that opens after %s',
    async (end) => {
      const { track, open } = slowMicrophone()
      const recorder = new AudioManager()
      const started = recorder.start(() => {})
      // `start` runs up to the opening of the microphone before it returns, so there is already a
      // recording to end.
      recorder[end]()
      open()
      await started
      expect(track.stop).toHaveBeenCalled()
      expect(recorder.getStream()).toBeNull()
    },
  )

  it('releases the microphone when the recorder cannot start', async () => {
    const { track, open } = slowMicrophone()
    vi.spyOn(FakeRecorder.prototype, 'start').mockImplementation(() => {
      throw new Error('No encoder')
    })
    open()
    await expect(new AudioManager().start(() => {})).rejects.toMatchObject({ code: 'RECORDING_ERROR' })
    expect(track.stop).toHaveBeenCalled()
  })

  it("is recorded with the given microphone itself, not with a running recording's mix", async () => {
    const { open, getUserMedia } = slowMicrophone()
    // Stands for the method that a running recording puts on the object itself; the call must not
    // go through it.
    navigator.mediaDevices.getUserMedia = vi.fn()
    open()
    await new AudioManager().start(() => {}, undefined, 'headset')
    // Exactly one call: the named microphone opened, so there was no second attempt with the
    // default one.
    expect(getUserMedia.mock.calls).toMatchObject([[{ audio: { deviceId: { exact: 'headset' } } }]])
  })

  it('is dropped on cancel, and delivered automatically after 15 minutes', async () => {
    slowMicrophone().open()
    vi.useFakeTimers({ now: 5000 })
    const recorder = new AudioManager()
    const onClip = vi.fn()
    await recorder.start(onClip)
    recorder.stop()
    // The first clip is still on its way here and must be dropped.
    recorder.cancel()
    await recorder.start(onClip)
    // 15 × 60 × 1000 ms, the default limit, after which the recording stops by itself.
    await vi.advanceTimersByTimeAsync(900_000)
    // The conversion may finish later than the timer. The duration was fixed before it, so waiting
    // does not change the result.
    await vi.waitFor(() => expect(onClip).toHaveBeenCalled())
    // A single call proves that only the second recording was delivered.
    expect(onClip.mock.calls).toEqual([
      [{ audio: btoa('clip'), format: 'audio/mp4', duration: 900_000, timestamp: 5000 }],
    ])
  })
})

describe('voice mode', () => {
  function createAgent() {
    const endpoints = {
      getVoiceIceServers: vi.fn(() => Promise.reject(new UnauthorizedError('Expired', 401))),
      sendVoiceOffer: vi.fn(),
    }
    const handleRefresh = vi.fn(async () => {})
    const voice = new VoiceAgent({ handleRefresh }, endpoints, async () => ({
      sessionId: 's',
      sessionToken: 't',
    }))
    const onError = vi.fn()
    voice.on('voice:error', onError)
    return { voice, endpoints, handleRefresh, onError }
  }

  it('quietly releases a microphone that opens after a disconnect', async () => {
    const { track, open, getUserMedia } = slowMicrophone()
    const { voice, endpoints, onError } = createAgent()
    const connecting = voice.connect()
    // `connect` fetches the credentials first. Disconnecting before the microphone is requested
    // would test an earlier exit.
    await vi.waitFor(() => expect(getUserMedia).toHaveBeenCalled())
    voice.disconnect()
    open()
    await connecting
    expect(track.stop).toHaveBeenCalled()
    expect([voice.state, endpoints.getVoiceIceServers.mock.calls, onError.mock.calls]).toEqual([
      'idle',
      [],
      [],
    ])
  })

  it('renews its token once, and then fails with one error', async () => {
    const { track, open } = slowMicrophone()
    const { voice, handleRefresh, onError } = createAgent()
    open()
    // Resolves although the call fails, since only missing credentials reject.
    await voice.connect()
    // The first 401 renews the token, the second one ends the call.
    expect(handleRefresh).toHaveBeenCalledOnce()
    expect(onError.mock.calls).toMatchObject([
      [{ message: 'Voice connection failed', cause: { status: 401 } }],
    ])
    expect(voice.state).toBe('error')
    expect(track.stop).toHaveBeenCalled()
  })

  it('tracks whose turn it is', () => {
    vi.useFakeTimers()
    const start = vi.spyOn(VoiceAudioAnalyser.prototype, 'start').mockImplementation(() => {})
    const states: VoiceAgentState[] = ['listening']
    // The last entry is the current state, so the array is also the history.
    const turns = new VoiceTurns({ get: () => states.at(-1)!, set: (state) => states.push(state) }, 8)
    turns.followUser({} as MediaStream)
    turns.followAgent({} as MediaStream)
    // The third argument of `start` is the level callback; the user's analysis was started first.
    const [user, agent] = start.mock.calls.map((call) => call[2])
    // Two pauses of 599 ms, 1198 ms in all, do not end the turn, because speech between them
    // restarts the count.
    for (const pause of [599, 599]) {
      user!(true)
      user!(false)
      vi.advanceTimersByTime(pause)
    }
    expect(states).toEqual(['listening'])
    // Completes the 600 ms of the second pause.
    vi.advanceTimersByTime(1)
    // The first silence leaves "thinking" alone, and the repeated sound adds no second "speaking".
    for (const isSpeaking of [false, true, true, false]) agent!(isSpeaking)
    expect(states).toEqual(['listening', 'thinking', 'speaking', 'listening'])
  })
})
