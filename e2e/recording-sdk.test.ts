/*
 * Records speech through the SDK in a page, disturbs the uploads, the page or the audio device on
 * the way, and checks what reached the recording service. `withPage` gives each test its own
 * service, session store and page, and only the opener in `pages` is shared. `sdkPage.heard` holds
 * the audio that the recorder was given: tests wait for its growth, which works on a slow machine
 * too, and `expectSameSound` uses it as the reference for the uploaded files.
 */
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, describe, it, type ExpectStatic } from 'vitest'
import { recordingSessions } from '@services/recording/index.ts'
import { startServices, type ServicesServer } from '@services/server.ts'
import { SessionStore, type StoredSession } from '@services/recording/session-store.ts'
import { openSdkPages, type SdkPages } from './harness/sdk-pages.ts'
import { until } from './harness/until.ts'

/**
 * The part of the SDK's answer that the tests read by name. Other fields are checked through
 * `toMatchObject`.
 */
interface Answer {
  success: boolean
  data: { session_id: string }
}
/** The page's test hooks. */
declare const sdkPage: {
  sdk: {
    endRecording(): Promise<Answer>
    startRecordingWithSession(session: unknown): Promise<Answer>
    pauseRecording(): void
    resumeRecording(): void
  }
  start(): Promise<Answer>
  heard: Float32Array[]
}

let pages: SdkPages
beforeAll(async () => {
  pages = await openSdkPages()
})
afterAll(() => pages.close())

/** Every test has a service and a page of its own, so that they can record at the same time. */
async function withPage(
  test: (page: Page, services: ServicesServer, sessions: SessionStore) => Promise<void>,
  options = '',
) {
  const sessions = new SessionStore()
  // Port 0 lets the system pick a free port, so that services of concurrent tests do not collide.
  const services = await startServices({ services: recordingSessions(sessions), port: 0 })
  const page = await pages.open(services.url, options)
  try {
    await test(page, services, sessions)
  } finally {
    // Runs after a failed test too. The page goes first, so that it does not keep calling a
    // service that has stopped.
    await page.context().close()
    await services.close()
  }
}

const start = (page: Page) => page.evaluate(() => sdkPage.start())
const stop = (page: Page) => page.evaluate(() => sdkPage.sdk.endRecording())
const received = (session: StoredSession) => session.received.map((file) => file.fileName)
const firstChunk = (sessions: SessionStore) =>
  until('the first chunk', () => sessions.list()[0]?.files.has('1.mp3'), 60_000)
/** Waits until the recorder has received this many more seconds of audio, however long that takes. */
const hear = async (page: Page, seconds: number) => {
  // A frame has 1024 samples at 16,000 a second, so one second is 15.625 frames. With 10 frames
  // heard so far, two more seconds wait for 41.25, which the 42nd frame satisfies.
  const frames = (await page.evaluate(() => sdkPage.heard.length)) + (seconds * 16_000) / 1024
  await page.waitForFunction((frames) => sdkPage.heard.length >= frames, frames)
}
/** Stalls one upload until it is released. */
function stallUpload(services: ServicesServer, after = 0) {
  const uploads = () => services.log.filter(({ path }) => path.startsWith('/storage/')).length
  const before = uploads()
  let release = () => {}
  // The executor runs at once, so `release` is the real resolver before the fault is registered.
  const heldUntil = new Promise<void>((resolve) => (release = resolve))
  services.fail({ method: 'POST', path: '/storage/', after, times: 1, heldUntil })
  return { release, arrival: () => until('the stalled upload', () => uploads() > before + after, 60_000) }
}

describe.concurrent('A spoken consultation', () => {
  // Concurrent tests take `expect` from their own context, so that Vitest assigns each assertion
  // to the right test.
  it('is uploaded completely despite failed uploads, an expired form and token, and a stop during an upload', ({
    expect,
  }) =>
    withPage(async (page, services, sessions) => {
      services.fail({ method: 'POST', path: '/storage/', times: 1, status: 503 })
      await start(page)
      await firstChunk(sessions)
      // The first chunk has arrived by now, so the expiry can only hit later requests.
      for (const what of ['forms', 'token'])
        await fetch(`${services.url}/recording-sessions/expire-${what}`, { method: 'POST' })
      // The second chunk is rejected for its expired form, and then stalls.
      const second = stallUpload(services, 1)
      await page.evaluate(() => sdkPage.sdk.pauseRecording())
      await page.waitForTimeout(500)
      await page.evaluate(() => sdkPage.sdk.resumeRecording())
      await second.arrival()
      // More audio is recorded while the second upload hangs, which gives the third file its
      // content.
      await hear(page, 2)
      // Not awaited yet: the stop is to report all three files as uploaded, which cannot happen
      // before the held one is released.
      const stopping = stop(page)
      const session = sessions.list()[0]!
      second.release()
      expect(await stopping).toMatchObject({ success: true, data: { failedUploads: [], totalFiles: 3 } })

      // Proves that each planned failure did occur. Without this, a run in which no fault was met
      // would pass as well.
      expect(services.log.map(({ status }) => status)).toEqual(expect.arrayContaining([503, 403, 401]))
      expect(session.end).toMatchObject({ sent: 3, uploaded: 3, calls: 1 })
      expect(received(session)).toEqual(['1.mp3', '2.mp3', '3.mp3'])
      await expectSameSound(expect, page, services.url, session.id)
    }))

  it('keeps its own counts when the next recording starts during its upload', ({ expect }) =>
    withPage(async (page, services, sessions) => {
      // Wraps `getUserMedia` to collect each track that is opened. The handle refers to the array
      // inside the page, so tracks added after this call are seen too. The original needs `bind`,
      // as it throws when called without its `mediaDevices`.
      const tracks = await page.evaluateHandle(() => {
        const { mediaDevices } = navigator
        const open = mediaDevices.getUserMedia.bind(mediaDevices)
        const tracks: MediaStreamTrack[] = []
        mediaDevices.getUserMedia = async (constraints) => {
          const stream = await open(constraints)
          tracks.push(...stream.getTracks())
          return stream
        }
        return tracks
      })
      const upload = stallUpload(services)
      await start(page)
      await hear(page, 1)
      // The first stop stays pending on its stalled upload while the next recording starts.
      const stopping = stop(page)
      await start(page)
      await upload.arrival()
      await hear(page, 1)
      // Has to finish while the first recording's upload is still held, so neither may wait for
      // the other.
      const second = await stop(page)
      upload.release()
      const results = [second, await stopping]
      const microphones = await tracks.evaluate((all) => all.map((track) => track.readyState))
      expect(results).toMatchObject([{ data: { sessionEnded: true } }, { data: { sessionEnded: true } }])
      expect(microphones).toEqual(['ended', 'ended'])
      expect(sessions.list()).toHaveLength(2)
      for (const session of sessions.list()) {
        // On a busy machine a recording lasts longer, and may have a second chunk
        const sent = received(session).length
        expect(session.end).toMatchObject({ sent, uploaded: sent, calls: 1 })
        // Uploads may finish in any order, hence the sort. One file gives `['1.mp3']` and two give
        // both names, while a third would fail here.
        expect(received(session).sort()).toEqual(['1.mp3', '2.mp3'].slice(0, sent))
      }
    }))

  it('loses no finished chunk when the page reloads before its upload', ({ expect }) =>
    withPage(async (page, services, sessions) => {
      services.fail({ method: 'POST', path: '/storage/', status: 503 })
      const { data: session } = await start(page)
      const isRefused = () =>
        services.log.some(({ path, status }) => path.startsWith('/storage/') && status === 503)
      await until('the first upload', isRefused, 60_000)
      // The copy in the browser's cache outlives the page. Reloading before it is written would
      // lose the chunk with the page's memory.
      await until('its local copy', () => page.evaluate(async () => !!(await caches.match('/1.mp3'))))
      await page.reload()
      await page.waitForFunction(() => 'sdkPage' in window)
      services.clearFaults()
      // Continues the same session with the data from its start. The two files expected below are
      // the one kept from before the reload and the one recorded after it.
      await page.evaluate((session) => sdkPage.sdk.startRecordingWithSession(session), session)
      await hear(page, 1)
      expect(await stop(page)).toMatchObject({ data: { failedUploads: [], totalFiles: 2 } })
      const held = sessions.get(session.session_id)!
      expect(held.end).toMatchObject({ sent: 2, uploaded: 2, calls: 1 })
      expect(received(held).sort()).toEqual(['1.mp3', '2.mp3'])
    }))

  it('keeps recording after an audio device fails', ({ expect }) =>
    withPage(async (page) => {
      await page.evaluate(async () => {
        // The class is replaced before `start`, so that a context created there is caught and can
        // be suspended from outside the SDK.
        const PageContext = AudioContext
        let suspend = () => Promise.resolve()
        window.AudioContext = class extends PageContext {
          constructor(options?: AudioContextOptions) {
            super(options)
            suspend = () => this.suspend()
          }
        }
        await sdkPage.start()
        await suspend() // as the browser does when a device fails
      })
      // `hear` counts from the moment of this call, so it resolves only if new audio arrives after
      // the suspension.
      await expect(hear(page, 2)).resolves.toBeUndefined()
    }))

  it('can be encoded and uploaded by a shared worker', ({ expect }) =>
    withPage(async (page, _services, sessions) => {
      const answers = await page.evaluate(async () => {
        const types: string[] = []
        // Has to be in place before `start`, so that no answer of a worker created there is
        // missed.
        const PageWorker = SharedWorker
        window.SharedWorker = class extends PageWorker {
          constructor(url: string | URL, options?: string | WorkerOptions) {
            super(url, options)
            this.port.addEventListener('message', ({ data }: MessageEvent<{ type: string }>) => {
              types.push(data.type)
            })
          }
        }
        await sdkPage.start()
        // 16 frames are 16,384 samples, just over a second of audio.
        while (sdkPage.heard.length < 16) await new Promise((resolve) => setTimeout(resolve, 50))
        await sdkPage.sdk.endRecording()
        return types
      })
      // The exact list also rules out a second chunk and a repeated answer.
      expect(answers).toEqual(['chunk_encoded', 'upload_success', 'all_uploads_complete'])
      expect(sessions.list()[0]?.end).toMatchObject({ sent: 1, uploaded: 1 })
    }, 'worker'))
})

/** Asserts that the decoded uploads, concatenated, match the microphone input with no gaps or repeats. */
async function expectSameSound(expect: ExpectStatic, page: Page, serviceUrl: string, sessionId: string) {
  // Runs in the page, where the MP3 decoder and the heard audio are. Only numbers and booleans are
  // sent back.
  const files = await page.evaluate(async (folder) => {
    // The encoder adds 1105 samples of delay, and pads its last 576-sample frame.
    const [delay, padding, mp3Frame] = [1105, 1152, 576]
    // Rounds up to whole MP3 frames: 16,000 samples and the padding make 17,152, which is 29.8
    // frames, so 30 frames or 17,280 samples.
    const encodedLength = (samples: number) => Math.ceil((samples + padding) / mp3Frame) * mp3Frame
    // A copy, as the loop below takes frames off the front.
    const unmatched = [...sdkPage.heard]
    const files = []
    for (const number of [1, 2, 3]) {
      const response = await fetch(`${folder}/${number}.mp3`)
      // Decoding resamples to the context's rate, so its 16,000 Hz makes the lengths comparable
      // with the recorded samples.
      const audio = await new OfflineAudioContext(1, 1, 16_000).decodeAudioData(await response.arrayBuffer())
      // Each file takes as many of the next frames as fit; the last one must hold all the rest.
      const samples: number[] = []
      const room = number === 3 ? Infinity : audio.length
      // Adds frames until the predicted length reaches the file's. For a file of 17,856 samples,
      // 15 frames predict 16,704, which is short, and 16 predict exactly 17,856. One more frame of
      // 1024 always adds at least one MP3 frame, so two counts never predict the same length.
      while (unmatched.length > 0 && encodedLength(samples.length) < room) samples.push(...unmatched.shift()!)
      const decoded = audio.getChannelData(0).subarray(delay, delay + samples.length)
      const energy = samples.reduce((sum, sample) => sum + sample ** 2, 0)
      // Samples missing at the end count as silence, so a file that is too short raises the
      // difference instead of yielding `NaN`.
      const difference = samples.reduce((sum, sample, n) => sum + (sample - (decoded[n] ?? 0)) ** 2, 0)
      files.push({
        length: audio.length,
        expectedLength: encodedLength(samples.length),
        hasSound: energy > 1,
        difference: difference / energy,
      })
    }
    return files
  }, `${serviceUrl}/recording-sessions/held/${sessionId}`)
  for (const file of files) {
    // As the third file is assigned all the remaining audio, a lost or repeated piece shows up in
    // its length.
    expect(file.length).toBe(file.expectedLength)
    expect(file.hasSound).toBe(true)
    // The error may hold under 1% of the sound's energy. This is a ratio, so it means something
    // only if there was sound, which the line above makes sure of.
    expect(file.difference).toBeLessThan(0.01)
  }
}
