import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { CallbackRegistry } from '../callbacks'
import type { DetectorOptions } from './speech-detector'
import { VadClient, type ChunkingConfig } from './vad-client'

const lengths = { prefChunkLength: 10, despChunkLength: 20, maxChunkLength: 25, samplingRate: 16_000 }
const frame = new Float32Array(1024)

describe('chunk boundaries', () => {
  const framesUntilCuts = (
    speech: (frame: number) => boolean,
    cuts: number,
    config: ChunkingConfig = lengths,
  ) => {
    const client = new VadClient(config, new CallbackRegistry())
    const found: number[] = []
    for (let i = 0; found.length < cuts && i < 2000; i++)
      if (client.processVadFrame(speech(i) ? 1 : 0)) found.push(i + 1)
    return found
  }
  const quiet = (from: number, length: number) => (i: number) => i < from || i >= from + length

  it.each([
    ['unbroken speech, at the longest length', () => true, [392, 783]],
    ['at 15 s when that is the longest', () => true, [236, 471], { ...lengths, maxChunkLength: 15 }],
    ['a long silence after 10 s', quiet(160, 30), [168]],
    ['not in a silence that began before, until 10 s are counted', quiet(140, 40), [158]],
    ['not in 7 quiet frames between 10 and 20 s', quiet(200, 7), [392]],
    ['in 2 quiet frames after 20 s', quiet(320, 2), [322]],
    // A silence of 2 frames carries 2 over to the next chunk's count; one of 8 carries 5.
    ['the next cut counts part of a short silence', quiet(320, 2), [322, 322 + 390]],
    ['the next cut counts part of a long silence', quiet(160, 8), [168, 168 + 387]],
  ])('%s', (_, speech, expected, config?: ChunkingConfig) => {
    expect(framesUntilCuts(speech, expected.length, config)).toEqual(expected)
  })
})

describe('with a microphone', () => {
  const events = new CallbackRegistry()
  const heard: string[] = []
  const closed: string[] = []
  const getUserMedia = vi.fn<(constraints: MediaStreamConstraints) => Promise<MediaStream>>()
  let ends: (() => void)[] = []
  let detector: DetectorOptions
  const source = {
    start: vi.fn<() => void>(),
    pause: vi.fn<() => Promise<void>>(async () => {}),
    release: vi.fn<() => Promise<void>>(async () => {}),
    connect: vi.fn<(stream: MediaStream) => void>(),
  }
  const client = (() => {
    const created = () => new VadClient(lengths, events, async (options) => ((detector = options), source))
    return { created }
  })()
  const stream = (name: string) => {
    const track = {
      stop: () => closed.push(name),
      addEventListener: (_: string, end: () => void) => ends.push(end),
    }
    return { getTracks: () => [track], getAudioTracks: () => [track], name } as unknown as MediaStream
  }
  const hear = (isSpeech: number) => detector.onFrameProcessed({ isSpeech, notSpeech: 1 - isSpeech }, frame)

  beforeEach(() => {
    vi.useFakeTimers()
    vi.stubGlobal('navigator', { mediaDevices: { getUserMedia } })
    getUserMedia.mockReset().mockImplementation(async ({ audio }) => stream(JSON.stringify(audio)))
    events.register('onAudioEvent', (event) => heard.push(event.type))
    heard.length = closed.length = 0
    ends = []
  })
  afterEach(() => {
    events.removeAll()
    vi.useRealTimers()
    vi.unstubAllGlobals()
  })

  it('falls back to the default microphone when the chosen one is gone, but not when access is denied', async () => {
    const failure = (name: string) => Object.assign(new Error(name), { name })
    getUserMedia.mockRejectedValueOnce(failure('OverconstrainedError'))
    await client.created().init('usb')
    expect(getUserMedia.mock.calls.map(([c]) => c.audio)).toEqual([{ deviceId: { exact: 'usb' } }, true])

    getUserMedia.mockRejectedValueOnce(failure('NotAllowedError'))
    const denied = client.created()
    await expect(denied.init('usb')).rejects.toThrow('NotAllowedError')
    expect(denied.isVadLoading()).toBe(false)
  })

  it('closes a microphone that opens after the recording was abandoned', async () => {
    const vad = client.created()
    const starting = vad.init()
    vad.reset()
    await expect(starting).rejects.toThrow('released')
    expect(closed).toEqual(['true'])
  })

  it('handles frames while recording, including those captured just before a pause or the end', async () => {
    const vad = client.created()
    const frames = vi.fn<(frame: Float32Array) => void>()
    vad.setOnRawFrame(frames)
    await vad.init()
    hear(1)
    expect(frames).toHaveBeenCalledTimes(0)
    vad.start()
    hear(1)
    source.pause.mockImplementationOnce(async () => hear(1))
    vad.pause()
    await vi.advanceTimersByTimeAsync(0)
    hear(1)
    expect(frames).toHaveBeenCalledTimes(2)
    vad.start()
    source.release.mockImplementationOnce(async () => hear(1))
    await vad.destroy()
    expect(frames).toHaveBeenCalledTimes(3)
    expect(closed).toEqual(['true'])
    expect(heard).toHaveLength(5)
  })

  it('warns after each 10 s without speech', async () => {
    const vad = client.created()
    await vad.init()
    vad.start()
    const warnings: number[] = []
    events.register('onAudioEvent', (event) => {
      if (event.type === 'silence_warning') warnings.push(event.data.durationMs)
    })
    for (let second = 0; second <= 40; second++) {
      hear(second === 15 ? 0.5 : 0.49)
      vi.advanceTimersByTime(1000)
    }
    // Silence from 0 to 14 s, and again from 16 s on.
    expect(warnings).toEqual([10_000, 10_000, 10_000])
  })

  it('switches to the default microphone when the chosen one is unplugged, and reports when there is none', async () => {
    const vad = client.created()
    await vad.init('usb')
    vad.start()
    getUserMedia.mockRejectedValueOnce(new Error('No microphone'))
    vi.spyOn(console, 'error').mockReturnValueOnce()
    ends[0]?.()
    await vi.advanceTimersByTimeAsync(0)
    expect(heard).toEqual(['microphone_change'])
    await vi.advanceTimersByTimeAsync(3000)
    expect(heard).toEqual(['microphone_change', 'microphone_change'])
    expect(source.connect).toHaveBeenCalledWith(expect.objectContaining({ name: 'true' }))
    await vad.destroy()
    expect(closed).toEqual(['true'])
  })
})
