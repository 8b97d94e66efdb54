/*
 * Runs the recorder on prepared speech and reports the memory it keeps, the time of its tasks and
 * its speed. Short recordings come first, then detector and encoder are timed alone, then one hour
 * of frames is fed by hand twice. Both hours must cut at the same frames, because their times are
 * compared cut by cut. All recordings go through startRecording, which replaces uploads and
 * storage and exposes counters that the loops poll.
 */
import { sleep } from '@common/sleep.ts'
import { ChunkedRecorder } from '@/features/recording/sdk/audio/chunked-recorder'
import { captureFrames, type OpenFrameSource } from '@/features/recording/sdk/audio/frame-source'
import { detectSpeech } from '@/features/recording/sdk/audio/speech-detector'
import { loadSpeechModel } from '@/features/recording/sdk/audio/speech-model'
import { VadClient } from '@/features/recording/sdk/audio/vad-client'
import { CallbackRegistry } from '@/features/recording/sdk/callbacks'
import type { SessionRecord } from '@/features/recording/sdk'
import { ProtocolHttpTransport } from '@/features/recording/sdk/protocol/http-transport'
import type { Bench } from './bench'
import { atLeast, atMost, under } from './targets'
import { median, until } from './timing'

const samplingRate = 16_000
const frameSize = 1024
const frameMs = (frameSize / samplingRate) * 1000
/**
 * A frame lasts 64 ms, so this is 937.5. It gives whole frames only for an even number of minutes:
 * 9375 for ten, 56,250 for the hour.
 */
const framesPerMinute = 60_000 / frameMs

const bench: Bench = {
  title:
    'Recording without network and store: several short visits, then an hour, twice, faster than real time',
  async run({ heldMegabytes, speechUrl }) {
    const wasmMegabytes = watchWasmMemory()
    // Comes before the hours because recordAnHour replaces getUserMedia and leaves it replaced,
    // while these recordings use captureFrames. The sum covers both the held memory and what
    // WebAssembly reserved.
    const left = await recordFiveInARow(async () => (await heldMegabytes()) + wasmMegabytes())
    const speech = await framesOf(speechUrl)
    const alone = await measureAlone(speech)
    const { held, wasm, path, cuts } = await recordAnHour(speech, heldMegabytes, wasmMegabytes)
    const again = await recordAnHour(speech, heldMegabytes, wasmMegabytes)
    // The minimum below pairs cuts by index. An extra cut in the second run throws here, as
    // undefined differs from its frame; one missing there turns the minimum into NaN instead of
    // passing unseen.
    if (again.cuts.some(({ frame }, i) => frame !== cuts[i]?.frame))
      throw new Error('The same speech was cut elsewhere')
    // The work at a cut is the same in both. What only one of them took, the machine did besides.
    const quicker = (part: 'cutMs' | 'fileMs') =>
      cuts.map((cut, i) => Math.min(cut[part], again.cuts[i]?.[part] ?? NaN))
    const cutMs = quicker('cutMs')
    const fileMs = quicker('fileMs')
    const parts = alone.detector + alone.encoder
    return [
      {
        what: 'left by five recordings in a row',
        measured: `${left.toFixed(1)} MB`,
        target: under(2, 'MB', left),
      },
      {
        what: 'most held above the start',
        measured: `${Math.max(...held).toFixed(1)} MB (every 10 minutes: ${held.map((mb) => mb.toFixed(1)).join(', ')})`,
        target: under(10, 'MB', Math.max(...held)),
      },
      {
        what: 'reserved by WebAssembly besides',
        measured: `${wasm.atStart.toFixed(1)} MB at the first frame, ${wasm.atEnd.toFixed(1)} MB at the last`,
        target: atMost(0, 'MB of growth', wasm.atEnd - wasm.atStart),
      },
      {
        what: `longest task of ${cutMs.length} cuts`,
        measured: `${Math.max(...cutMs).toFixed(1)} ms, half of them under ${median(cutMs).toFixed(1)} ms; encoding 25 s at the cut takes ${alone.wholeChunk.toFixed(0)} ms`,
        target: under(16, 'ms', Math.max(...cutMs)),
      },
      {
        what: 'the task after a cut, which makes the file',
        measured: `${Math.max(...fileMs).toFixed(1)} ms at most, half of them under ${median(fileMs).toFixed(1)} ms`,
        target: under(16, 'ms', Math.max(...fileMs)),
      },
      {
        what: 'speed',
        measured: `${(frameMs / path).toFixed(0)} times real time`,
        target: atLeast(80, 'times', frameMs / path),
      },
      {
        what: 'detector and encoder alone',
        measured: `${(frameMs / parts).toFixed(0)} times real time (${alone.detector.toFixed(2)} and ${alone.encoder.toFixed(2)} ms a frame); all of the recorder takes ${((path / parts) * 100).toFixed(0)} % of their time`,
      },
    ]
  },
}
export default bench

/** Gives the megabytes that stay. One more recording comes first, and loads what all of them share. */
async function recordFiveInARow(usedMegabytes: () => Promise<number>): Promise<number> {
  const record = async () => {
    const recording = await startRecording(captureFrames)
    // Twenty-one frames of 64 ms are about 1.3 s of sound.
    await until(() => recording.processed() > 20)
    await recording.stop()
  }
  // Chromium frees a recording's memory only some seconds after its end
  const leastUsed = async () => {
    const used: number[] = []
    for (let second = 0; second < 10; second++) {
      await sleep(1000)
      used.push(await usedMegabytes())
    }
    // Garbage not yet collected only adds to a reading, so the lowest of ten, a second apart, is
    // nearest to what is really kept.
    return Math.min(...used)
  }
  await record()
  const atStart = await leastUsed()
  for (let visit = 0; visit < 5; visit++) await record()
  return (await leastUsed()) - atStart
}

async function recordAnHour(
  speech: Float32Array[],
  heldMegabytes: () => Promise<number>,
  wasmMegabytes: () => number,
) {
  const frames = 60 * framesPerMinute
  // Allocated before the starting memory is read, so its 450 kB do not count as growth of the
  // recording.
  const taskMs = new Float64Array(frames)
  const files: { frame: number; fileMs: number }[] = []
  const atStart = await heldMegabytes()
  // Replaced when the recorder opens its source. If that had not happened by the first frame,
  // nothing would be processed and the check in the loop would throw.
  let hear: (frame: Float32Array) => void = () => {}
  navigator.mediaDevices.getUserMedia = async () => new MediaStream()
  const recording = await startRecording(async ({ onFrame }) => {
    hear = onFrame
    return { start: () => {}, pause: async () => {}, end: async () => {}, connect: () => {} }
  })
  const wasm = { atStart: 0, atEnd: 0 }
  const held: number[] = []
  for (let frame = 0; frame < frames; frame++) {
    const cuts = recording.cuts()
    const start = performance.now()
    // The speech repeats from its start when it runs out. Each frame is a copy, so whatever the
    // recorder does to it leaves the next round's samples intact.
    hear(speech[frame % speech.length]!.slice())
    await nextTask()
    taskMs[frame] = performance.now() - start
    // Frames count from 0, so after frame 7 at least 8 must be processed. Otherwise work would
    // slip into a later frame's time or between the measurements.
    if (recording.processed() <= frame) throw new Error('A frame was processed outside its measured time')
    if (frame === 0) wasm.atStart = wasmMegabytes()
    if (recording.cuts() > cuts) {
      // The task that makes the file may have run already
      const cutEnd = recording.cutEndedAt()
      // Splits the time at the end of the cut. With a start at 100, a cut ended at 104 and the
      // file there at 109, the cut gets 4 ms and the file 5, and no part counts twice in the sum.
      taskMs[frame] = cutEnd - start
      while (recording.files() < recording.cuts()) await nextTask()
      files.push({ frame, fileMs: performance.now() - cutEnd })
    }
    // True six times in the hour, after every 9375 frames. The encoded files are added because the
    // browser keeps them outside the page's own memory.
    if ((frame + 1) % (10 * framesPerMinute) === 0)
      held.push((await heldMegabytes()) + recording.filesHeld() - atStart)
  }
  wasm.atEnd = wasmMegabytes()
  const { failedUploads } = await recording.stop()
  if (failedUploads.length > 0) throw new Error(`${failedUploads.length} files were not uploaded`)
  // The path is the mean cost of a frame, with the file work spread over all frames: 56,250 ms in
  // total would be 1 ms a frame, or 64 times real time.
  return {
    held,
    wasm,
    path: [...taskMs, ...files.map(({ fileMs }) => fileMs)].reduce((sum, ms) => sum + ms, 0) / frames,
    // The frame after a cut sets up the encoder for the next file.
    cuts: files.map((file) => ({ ...file, cutMs: Math.max(...taskMs.subarray(file.frame, file.frame + 2)) })),
  }
}

/** Gives the megabytes that WebAssembly modules have reserved, used or not. Each asks for its buffer at some time. */
function watchWasmMemory(): () => number {
  const { prototype } = WebAssembly.Memory
  // Keeps the native getter under another object. Reading the buffer from the prototype itself
  // after the replacement would call the new getter again without end.
  const original = Object.defineProperties({}, Object.getOwnPropertyDescriptors(prototype))
  const seen = new WeakSet<WebAssembly.Memory>()
  // Weak references, so that watching does not keep a memory alive that its module has dropped.
  const memories: WeakRef<WebAssembly.Memory>[] = []
  Object.defineProperty(prototype, 'buffer', {
    get(this: WebAssembly.Memory): unknown {
      if (!seen.has(this)) memories.push(new WeakRef(this))
      seen.add(this)
      return Reflect.get(original, 'buffer', this)
    },
  })
  // Reading the buffer here passes through the new getter too, but these memories are already in
  // the seen set, so the list does not grow. A collected memory counts as 0.
  return () => memories.reduce((sum, memory) => sum + (memory.deref()?.buffer.byteLength ?? 0), 0) / 1e6
}

async function framesOf(url: string): Promise<Float32Array[]> {
  const file = await (await fetch(url)).arrayBuffer()
  // Decoding resamples to the context's rate, so the file may have any rate. Only the first
  // channel is used.
  const samples = (await new OfflineAudioContext(1, 1, samplingRate).decodeAudioData(file)).getChannelData(0)
  // Drops an incomplete last frame: 2500 samples give two frames and leave 452 out.
  return Array.from({ length: Math.floor(samples.length / frameSize) }, (_, i) =>
    samples.slice(i * frameSize, (i + 1) * frameSize),
  )
}

/** Milliseconds a frame, and for a chunk of 25 s in one go. */
async function measureAlone(speech: Float32Array[]) {
  const model = (await loadSpeechModel())()
  const { Mp3Encoder } = await import('@/features/recording/sdk/audio/mp3-encoder')
  const encoder = await Mp3Encoder.load()
  const average = async (work: (frame: Float32Array) => unknown) => {
    // An untimed round first, so that warming up does not weigh on the average of the four timed
    // ones.
    for (const frame of speech) await work(frame)
    const start = performance.now()
    for (let round = 0; round < 4; round++) for (const frame of speech) await work(frame)
    return (performance.now() - start) / (4 * speech.length)
  }
  const detector = await average(model)
  const encoding = await average((frame) => encoder.add(frame))
  encoder.restart()
  const start = performance.now()
  // 391 frames of 64 ms are 25.02 s, the longest chunk the recorder is set to allow. Shorter
  // speech would give fewer frames.
  for (const frame of speech.slice(0, 391)) encoder.add(frame)
  encoder.finish()
  return { detector, encoder: encoding, wholeChunk: performance.now() - start }
}

/** The real recorder, save for the network and the store. */
async function startRecording(openSource: OpenFrameSource) {
  // Loaded ahead, so that the wait for the model does not fall into the recording.
  await loadSpeechModel()
  const events = new CallbackRegistry()
  let cuts = 0
  let cutEndedAt = 0
  let processed = 0
  const files: WeakRef<Blob>[] = []
  events.register('onAudioEvent', ({ type }) => {
    if (type === 'frame_processed') processed++
  })
  const vadClient = new VadClient(
    { prefChunkLength: 10, despChunkLength: 20, maxChunkLength: 25, samplingRate },
    events,
    (options) => detectSpeech(options, openSource),
  )
  // Every handler set from here on is wrapped, so this must precede the recorder that receives the
  // client. The original is bound because it is called without its object.
  const setOnClipPoint = vadClient.setOnClipPoint.bind(vadClient)
  vadClient.setOnClipPoint = (cut) =>
    setOnClipPoint(() => {
      cuts++
      cut()
      // Taken when the handler returns; work it leaves for later tasks belongs to the file's time.
      cutEndedAt = performance.now()
    })
  const transport = new ProtocolHttpTransport({})
  const recorder = new ChunkedRecorder(
    { events, transport, workerConfig: { forceMainThread: true } },
    vadClient,
  )
  recorder.initialize({} as SessionRecord, {
    upload: { uploadData: { url: 'https://storage.invalid', fields: { key: '${filename}' } } },
    storageProvider: 'aws',
    uploadHeaders: {},
    sessionId: 'sc-bench',
    earlierFiles: 0,
    refreshUploadUrl: async () => null,
    // Counts the file but holds it weakly, since a strong reference would itself keep the memory
    // that filesHeld measures.
    keepFile: async (_, file) => {
      files.push(new WeakRef(file))
      return false
    },
    signal: new AbortController().signal,
  })
  await recorder.start()
  // Replaced only after the start, so loading up to then uses the real fetch. From here each
  // request gets an empty success.
  const fetch = window.fetch.bind(window)
  window.fetch = async () => new Response(null, { status: 204 })
  return {
    cuts: () => cuts,
    cutEndedAt: () => cutEndedAt,
    files: () => files.length,
    processed: () => processed,
    async stop() {
      const result = await recorder.stop()
      // Put back only after the stop, whose last uploads still need the replacement. Recordings
      // must therefore not overlap, or one would save the other's replacement as the real fetch.
      window.fetch = fetch
      return result
    },
    /** Megabytes of the encoded files that anything still refers to; the browser keeps them outside the page. */
    filesHeld: () => files.reduce((sum, file) => sum + (file.deref()?.size ?? 0), 0) / 1e6,
  }
}

const channel = new MessageChannel()
// A port listened to with addEventListener delivers nothing until it is started.
channel.port1.start()
/** Lets the page do everything that the frame has caused. */
function nextTask(): Promise<void> {
  // A message is a task of its own, so pending microtasks run before it. Unlike nested timeouts,
  // it is not held back by a minimum delay, which would dominate 56,250 waits.
  return new Promise((resolve) => {
    channel.port1.addEventListener('message', () => resolve(), { once: true })
    channel.port2.postMessage(null)
  })
}
