// @vitest-environment node
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { sleep } from '@common/sleep.ts'
import { CallbackRegistry } from '../callbacks'
import type { RecorderConfig } from '../contracts'
import { TransportError } from '../errors'
import type { SessionRecord } from '../protocol/records'
import type { ProtocolRequest, ProtocolResponse } from '../protocol/transport'
import type { CallbackPayloads } from '../types'
import { ChunkedRecorder } from './chunked-recorder'
import { Mp3Encoder } from './mp3-encoder'
import { VadClient } from './vad-client'

const session = {} as SessionRecord
/**
 * The name ends up in the URL, so a test can tell which form an upload used.
 */
const form = (name: string) => ({ uploadData: { url: `https://storage.invalid/${name}`, fields: {} } })
/**
 * One frame of 1024 samples from a continuous sine wave. It depends on the frame number alone, so
 * the expected audio can be made again later.
 */
const speech = (frame: number) =>
  Float32Array.from({ length: 1024 }, (_, i) => 0.3 * Math.sin((frame * 1024 + i) / 9))

let events: CallbackRegistry
let discarded: AbortController
let uploads: ProtocolRequest[]
/**
 * Looked up at each request, so a test can change the answer in the middle of a recording.
 */
let respond: (request: ProtocolRequest) => Promise<ProtocolResponse>
let happened: string[]
const refreshUploadUrl = vi.fn<RecorderConfig['refreshUploadUrl']>()
const keepFile = vi.fn<RecorderConfig['keepFile']>()
const done: ProtocolResponse = { status: 204, headers: {}, data: { success: 'OK' } }

beforeEach(() => {
  events = new CallbackRegistry()
  discarded = new AbortController()
  uploads = []
  respond = async () => done
  happened = []
  // By default there is no fresh form, and the store takes no file, so what fails stays in memory.
  refreshUploadUrl.mockReset().mockResolvedValue(null)
  keepFile.mockReset().mockResolvedValue(false)
  // Upload events and error codes go into one list, in the order they were sent. Audio events are
  // not in it.
  events.register('onUploadEvent', ({ type, data }) => happened.push(`${type} ${JSON.stringify(data)}`))
  events.register('onError', ({ error }) => happened.push(error.code))
  vi.spyOn(console, 'error').mockImplementation(() => {})
})
afterEach(() => {
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
  vi.useRealTimers()
})

/** A recorder whose frames and cuts are driven by the test. */
async function record(config: Partial<RecorderConfig> = {}, workerScriptUrl?: string) {
  // Replaced once the recorder registers its consumers on the fake microphone below.
  let hear: (frame: Float32Array) => void = () => {}
  let cut: () => void = () => {}
  const microphone = {
    setOnRawFrame: (consumer: typeof hear) => (hear = consumer),
    setOnClipPoint: (consumer: typeof cut) => (cut = consumer),
    init: async () => {},
    start: () => {},
    pause: () => {},
    destroy: async () => {},
    reset: () => {},
  }
  const transport = {
    request: (request: ProtocolRequest) => {
      uploads.push(request)
      return respond(request)
    },
    setAuthToken: () => {},
    destroy: () => {},
  }
  // Without a worker script, encoding and uploading run on the page.
  const workerConfig = { forceMainThread: !workerScriptUrl, workerScriptUrl }
  const recorder = new ChunkedRecorder(
    { events, transport, workerConfig },
    microphone as unknown as VadClient,
  )
  recorder.initialize(session, {
    upload: form('first'),
    storageProvider: 'aws',
    uploadHeaders: {},
    sessionId: 'sc-1',
    earlierFiles: 0,
    refreshUploadUrl,
    keepFile,
    signal: discarded.signal,
    ...config,
  })
  await recorder.start()
  // Counts on across calls: after say(30), the next call starts with frame 30.
  let frames = 0
  const say = (count: number) => {
    for (let i = 0; i < count; i++) hear(speech(frames++))
  }
  // Wrapped, so that a call reaches the consumer registered at that time.
  return { recorder, say, cut: () => cut() }
}

const sentNames = () => uploads.map((request) => request.uploadFileName)
const bytesOf = async (blob: Blob | null | undefined) => new Uint8Array(await blob!.arrayBuffer())
/**
 * The expected file for frames `from` up to, but not including, `to`, encoded in one go. The tests
 * compare bytes, so a chunk with a lost, repeated or foreign frame does not match.
 */
const encodeAtOnce = async (from: number, to: number) => {
  const encoder = await Mp3Encoder.load()
  const samples = new Float32Array((to - from) * 1024)
  for (let i = from; i < to; i++) samples.set(speech(i), (i - from) * 1024)
  encoder.add(samples)
  return encoder.finish()
}

it('uploads each chunk as it is cut, and the rest on stop', async () => {
  const ready: CallbackPayloads['onAudioEvent'][] = []
  events.register('onAudioEvent', (event) => ready.push(event))
  const { recorder, say, cut } = await record()
  say(30)
  cut()
  // Nothing was said since the last cut, so this one must add no chunk: the total stays at 2.
  cut()
  say(20)
  expect(await recorder.stop()).toEqual({ failedUploads: [], totalFiles: 2 })
  expect(sentNames()).toEqual(['1.mp3', '2.mp3'])
  expect(await bytesOf(uploads[0]?.uploadBlob)).toEqual(await encodeAtOnce(0, 30))
  expect(await bytesOf(uploads[1]?.uploadBlob)).toEqual(await encodeAtOnce(30, 50))
  // The form had no fields; the recorder adds the content type.
  expect(uploads[0]?.uploadFormFields).toEqual({ 'Content-Type': 'audio/mpeg' })
  expect(ready.map((event) => event.type)).toEqual(['chunk_ready', 'chunk_ready'])
  expect(happened.at(-1)).toBe('progress {"successCount":2,"totalCount":2}')
})

it('creates a chunk’s file in a later task than the cut', async () => {
  const { recorder, say, cut } = await record()
  say(1)
  cut()
  // Lets a microtask pass, but no new task. `keepFile` is called as soon as a file exists, so it
  // shows when that happens.
  await Promise.resolve()
  expect(keepFile).not.toHaveBeenCalled()
  await recorder.stop()
  expect(keepFile).toHaveBeenCalledOnce()
})

it('continues the file numbering of a session that was recorded before', async () => {
  const { recorder, say } = await record({ earlierFiles: 4 })
  say(1)
  // The numbering goes on after the 4 earlier files, while the total counts this recording alone.
  expect(await recorder.stop()).toEqual({ failedUploads: [], totalFiles: 1 })
  expect(sentNames()).toEqual(['5.mp3'])
})

it('refreshes an expired upload form once, and reuses it for later chunks', async () => {
  refreshUploadUrl.mockResolvedValue(form('fresh'))
  respond = async ({ url }) => {
    // Only the first form is refused. Chunk 1 must succeed on its second try, and chunks 2 to 4
    // must use the fresh form without asking for another.
    if (url.endsWith('first')) throw new TransportError('expired')
    return done
  }
  const { recorder, say, cut } = await record()
  for (const _ of [1, 2, 3]) {
    say(1)
    cut()
  }
  say(1)
  expect(await recorder.stop()).toEqual({ failedUploads: [], totalFiles: 4 })
  expect(refreshUploadUrl).toHaveBeenCalledTimes(1)
  expect(uploads.at(-1)?.url).toMatch(/fresh$/)
})

it('uploads one file at a time, and none that waited for a failed one', async () => {
  const { recorder, say, cut } = await record()
  let fail: (error: Error) => void = () => {}
  // The upload hangs until the test calls `fail`.
  respond = () => new Promise((_, reject) => (fail = reject))
  for (const _ of [1, 2, 3]) {
    say(1)
    cut()
  }
  // All three files are made while the first upload still hangs, so encoding does not wait for
  // uploading.
  await vi.waitFor(() => expect(keepFile).toHaveBeenCalledTimes(3))
  expect(sentNames()).toEqual(['1.mp3'])
  fail(new TransportError('timed out'))
  await vi.waitFor(() => expect(happened.at(-1)).toContain('"totalCount":3'))
  respond = async () => done
  say(1)
  // Chunks 2 and 3 fail along with the first and are never requested. Chunk 4, cut after the
  // failure, gets its own try.
  expect(await recorder.stop()).toEqual({ failedUploads: ['1.mp3', '2.mp3', '3.mp3'], totalFiles: 4 })
  expect(sentNames()).toEqual(['1.mp3', '4.mp3'])
})

it('keeps what was not uploaded, in memory only while the store has no copy', async () => {
  respond = () => Promise.reject(new TransportError('offline'))
  // The store takes the first file and refuses the second.
  keepFile.mockImplementation(async (fileName) => fileName === '1.mp3')
  const { recorder, say, cut } = await record()
  say(5)
  cut()
  say(5)
  expect(await recorder.stop()).toEqual({ failedUploads: ['1.mp3', '2.mp3'], totalFiles: 2 })
  const [first, second] = recorder.getFailedBlobData()
  // The name is still reported, but without a blob, since the store has the file.
  expect(first).toEqual({ fileName: '1.mp3', blob: null })
  expect(await bytesOf(second?.blob)).toEqual(await encodeAtOnce(5, 10))
  expect(happened).toContain('failed {"fileName":"2.mp3","error":"offline"}')
})

it('keeps the samples of a chunk that could not be encoded, and encodes them on stop', async () => {
  const { recorder, say, cut } = await record()
  say(10)
  // Fails once only, so the encoding on stop can succeed.
  vi.spyOn(Mp3Encoder.prototype, 'finish').mockImplementationOnce(() => {
    throw new Error('out of memory')
  })
  cut()
  // Nothing was awaited since the cut: the failure is reported at once.
  expect(happened).toEqual(['failed {"fileName":"1.mp3","error":"MP3 encoding failed"}'])
  expect(await recorder.stop()).toEqual({ failedUploads: ['1.mp3'], totalFiles: 1 })
  // The file that is encoded on stop is not uploaded; it is handed over with the failed ones.
  expect(uploads).toEqual([])
  expect(await bytesOf(recorder.getFailedBlobData()[0]?.blob)).toEqual(await encodeAtOnce(0, 10))
})

it('reports the limit once it has kept what was said, refuses more, and continues when the limit is lifted', async () => {
  // Files 499 and 500 fit. The third cut reaches the limit, yet frame 2 is kept as 501.mp3. Frame
  // 3 is refused, and after the limit is lifted frame 4 becomes 502.mp3.
  const { recorder, say, cut } = await record({ earlierFiles: 498 })
  for (let i = 0; i < 4; i++) {
    say(1)
    cut()
  }
  expect(happened.filter((line) => line === 'chunk_limit_reached')).toHaveLength(1)
  recorder.forceAllowMoreChunks()
  say(1)
  expect(await recorder.stop()).toEqual({ failedUploads: [], totalFiles: 4 })
  expect(sentNames()).toEqual(['499.mp3', '500.mp3', '501.mp3', '502.mp3'])
  expect(await bytesOf(uploads.at(-2)?.uploadBlob)).toEqual(await encodeAtOnce(2, 3))
  expect(await bytesOf(uploads.at(-1)?.uploadBlob)).toEqual(await encodeAtOnce(4, 5))
})

it('lifts the limit when a recording that has reached it is resumed', async () => {
  const { recorder, say, cut } = await record({ earlierFiles: 500 })
  say(1)
  cut()
  recorder.pause()
  // Resuming has the effect that `forceAllowMoreChunks` has in the test above: the second frame is
  // accepted.
  recorder.resume()
  say(1)
  expect(await recorder.stop()).toEqual({ failedUploads: [], totalFiles: 2 })
})

it('keeps the end of a recording that is stopped at the limit, without reporting that', async () => {
  const { recorder, say, cut } = await record({ earlierFiles: 499 })
  say(1)
  cut()
  // Left over after file 500 was cut. Stopping turns it into one more file, and as the recording
  // is over, no limit is reported.
  say(1)
  expect(await recorder.stop()).toEqual({ failedUploads: [], totalFiles: 2 })
  expect(happened).not.toContain('chunk_limit_reached')
})

it('never cuts a chunk too long to encode, whatever the service allows', () => {
  const vadClient = new VadClient(
    { prefChunkLength: 10, despChunkLength: 20, maxChunkLength: 25, samplingRate: 16_000 },
    events,
  )
  const transport = {
    request: () => respond({} as ProtocolRequest),
    setAuthToken: () => {},
    destroy: () => {},
  }
  const recorder = new ChunkedRecorder(
    { events, transport, workerConfig: { forceMainThread: true } },
    vadClient,
  )
  // Asks for more than the recorder allows.
  recorder.updateChunkLengths({ maxChunkLength: 30 })
  // Starts at 1 to count the frame that makes the cut, for which the loop body does not run.
  let frames = 1
  while (!vadClient.processVadFrame(1)) frames++
  // 421 frames of 1024 samples, which is less than the 30 seconds asked for.
  expect((frames * 1024) / 16_000).toBe(26.944)
})

it('emits no more events for a discarded recording', async () => {
  // The upload settles only when it is aborted, so the first chunk is still under way at the
  // discard.
  respond = ({ signal }) =>
    new Promise((_, reject) => signal?.addEventListener('abort', () => reject(new Error())))
  const { recorder, say, cut } = await record()
  say(1)
  cut()
  await vi.waitFor(() => expect(uploads).toHaveLength(1))
  // This chunk is cut, but its file would be made in a later task, which comes after the discard.
  say(1)
  cut()
  discarded.abort()
  recorder.reset()
  await sleep(0) // the second chunk's turn
  expect(uploads.map(({ signal }) => signal?.aborted)).toEqual([true])
  // Called for the first chunk only.
  expect(keepFile).toHaveBeenCalledOnce()
  expect(happened).toEqual([])
  expect(refreshUploadUrl).not.toHaveBeenCalled()
})

it('keeps no file of a recording that is discarded while its leftovers are encoded', async () => {
  const { recorder, say, cut } = await record()
  say(1)
  // Makes the cut fail, so that the chunk's samples are left for `stop` to encode.
  vi.spyOn(Mp3Encoder.prototype, 'finish').mockImplementationOnce(() => {
    throw new Error('out of memory')
  })
  // Bound before the spy is set, so that the mock below can call the real loader and not itself.
  const makeEncoder = Mp3Encoder.load.bind(Mp3Encoder)
  const load = vi.spyOn(Mp3Encoder, 'load')
  cut()
  // Waits for the load that follows the failed cut. Otherwise that one would use up the mock meant
  // for `stop`.
  await vi.waitFor(() => expect(load).toHaveResolved(), 20_000)
  // The discard falls in the middle of `stop`, while it waits for its encoder. The encoder works,
  // so the encoding itself does not prevent the file from being kept.
  load.mockImplementationOnce(() => {
    discarded.abort()
    recorder.reset()
    return makeEncoder()
  })
  await recorder.stop()
  // Shows that `stop` did get as far as loading an encoder; without this the last check could pass
  // for nothing.
  expect(load).toHaveBeenCalledTimes(2)
  expect(keepFile).not.toHaveBeenCalled()
})

it('refuses a plain URL as its upload target', async () => {
  await expect(record({ upload: 'https://storage.invalid' })).rejects.toThrow(
    'Upload payload is required for chunked recording',
  )
})

it('encodes on the page the chunks that the worker never responded to', async () => {
  const posted: { type: string; fileName?: string }[] = []
  // Becomes the page's message listener, through which the test speaks as the worker.
  let toPage: (event: { data: unknown }) => void = () => {}
  class FakeSharedWorker extends EventTarget {
    port = {
      addEventListener: (_: string, listener: typeof toPage) => (toPage = listener),
      start: () => {},
      close: () => {},
      postMessage: (message: { type: string; fileName?: string }) => posted.push(message),
    }
  }
  vi.stubGlobal('SharedWorker', FakeSharedWorker)
  const { recorder, say, cut } = await record({}, 'blob:worker')
  say(4)
  cut()
  say(4)
  cut()
  // The worker answers for the first chunk only and stays silent about the second.
  toPage({ data: { type: 'chunk_encoded', fileName: '1.mp3', chunkData: [Uint8Array.of(1)] } })
  toPage({ data: { type: 'upload_success', fileName: '1.mp3' } })
  // Set just before `stop`, so that its wait for the silent worker passes without 30 real seconds.
  vi.useFakeTimers()
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const stopping = recorder.stop()
  await vi.advanceTimersByTimeAsync(30_000)
  // Restored before `stop` is awaited, so that timers set from here on really fire.
  vi.useRealTimers()
  expect(await stopping).toEqual({ failedUploads: ['2.mp3'], totalFiles: 2 })
  expect(posted.map((message) => message.type)).toEqual([
    'compress_and_upload',
    'compress_and_upload',
    'wait_for_all_uploads',
    'terminate',
  ])
  // The samples of frames 4 to 7 were still on the page, which encoded them itself.
  expect(await bytesOf(recorder.getFailedBlobData()[0]?.blob)).toEqual(await encodeAtOnce(4, 8))
})

it('falls back to the page when the worker script does not run', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const made: EventTarget[] = []
  class FakeSharedWorker extends EventTarget {
    /**
     * A port that never answers, as if the script had not run.
     */
    port = { addEventListener: () => {}, start: () => {}, close: () => {}, postMessage: () => {} }
    constructor() {
      super()
      made.push(this)
    }
  }
  vi.stubGlobal('SharedWorker', FakeSharedWorker)
  const { recorder, say, cut } = await record({}, 'blob:worker')
  say(4)
  cut()
  // Set after the cut, so that the load it sees is the one that the worker's error causes.
  const load = vi.spyOn(Mp3Encoder, 'load')
  made[0]?.dispatchEvent(new Event('error'))
  await vi.waitFor(() => expect(load).toHaveResolved(), 20_000)
  say(4)
  expect(await recorder.stop()).toEqual({ failedUploads: ['1.mp3'], totalFiles: 2 })
  // The first chunk went to the worker and counts as failed, with its file made on the page. The
  // second is both encoded and uploaded by the page.
  expect(sentNames()).toEqual(['2.mp3'])
  expect(await bytesOf(recorder.getFailedBlobData()[0]?.blob)).toEqual(await encodeAtOnce(0, 4))
})
