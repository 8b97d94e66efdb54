// @vitest-environment node
/**
 * Randomised consultations: every possible event, in random order. Whatever the order, the service must end
 * up with all the audio. SEED=17 runs one order, SEED=1-500 a range. Request timing varies between runs, so a
 * failure may take several runs to reproduce.
 */
import { randomBytes } from 'node:crypto'
import { afterEach, expect, it, onTestFinished, vi } from 'vitest'
import { recordingSessions } from '@services/recording/index.ts'
import { startServices, type Fault } from '@services/server.ts'
import { SessionStore } from '@services/recording/session-store.ts'
import { Mp3Encoder } from './audio/mp3-encoder'
import type { SessionRecord } from './protocol/records'
import { testRecorders, type TestMicrophone } from './test-recorder'
import { ZozivoZOV } from './zozivo-zov'

// Delays run 400 times faster.
vi.mock('@common/sleep.ts', async (load) => {
  const real = await load<typeof import('@common/sleep.ts')>()
  return { ...real, sleep: (ms: number, signal?: AbortSignal) => real.sleep(ms / 400, signal) }
})
afterEach(() => void vi.restoreAllMocks())

interface Consultation {
  id: string
  session: SessionRecord
  /** The sounds of each file. */
  files: number[][]
  /** Spoken since the last cut. */
  open: number[]
  isCancelled: boolean
}

const { SEED } = process.env
const seeds = SEED ? SEED.split('-').map(Number) : [1, 8]
const numbers = Array.from({ length: (seeds[1] ?? seeds[0]!) - seeds[0]! + 1 }, (_, i) => seeds[0]! + i)

it.each(numbers)('loses nothing in order %i', play, 60_000)

async function play(seed: number): Promise<void> {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const random = randomNumbers(seed)
  const pick = <T>(items: readonly T[]): T => items[Math.floor(random() * items.length)]!
  const held = new SessionStore()
  const server = await startServices({ services: recordingSessions(held), port: 0 })
  onTestFinished(() => server.close())
  const sent: Promise<unknown>[] = []
  const stored = new Map<string, Blob>()
  const consultations: Consultation[] = []
  const underWay: Promise<unknown>[] = []
  let live: Consultation | null = null
  let microphones: TestMicrophone[] = []
  let tokens = 0
  let page = {}

  const openPage = () => {
    const own = {}
    page = own
    microphones = []
    /** Nothing runs in a page that has been closed. */
    const whileOpen =
      <Args extends unknown[], T>(work: (...args: Args) => Promise<T>) =>
      (...args: Args) =>
        new Promise<T>((resolve, reject) => {
          if (page !== own) return
          const working = work(...args)
          sent.push(working)
          working.then(
            (response) => page === own && resolve(response),
            (error: Error) => page === own && reject(error),
          )
        })
    const audioStore = {
      put: whileOpen(async (id: string, name: string, file: Blob) => void stored.set(`${id}/${name}`, file)),
      list: async (id: string) => Array.from(stored.keys()).flatMap((key) => key.split(`${id}/`).slice(1)),
      get: async (id: string, name: string) => stored.get(`${id}/${name}`) ?? null,
    }
    const opened = new ZozivoZOV(
      { baseUrl: `${server.url}/voice/v1`, accessToken: `${++tokens}`, useWorker: false, audioStore },
      testRecorders(microphones),
    )
    opened.transport.request = whileOpen(opened.transport.request.bind(opened.transport))
    opened.registerCallback('onTokenRequired', ({ resolve }) => resolve(`${++tokens}`))
    void opened.init()
    return opened
  }
  let sdk = openPage()

  const cut = () => {
    if (live?.open.length) live.files.push(live.open)
    if (live) live.open = []
  }
  const leaveRecording = () => {
    cut()
    live = null
  }
  /** Randomly either waits for the work or continues at once. */
  const maybeWait = async (work: Promise<unknown>) => {
    underWay.push(work)
    if (random() < 0.6) await work
  }
  const isEnded = ({ id }: Consultation) => Boolean(held.get(id)?.end)
  const create = async () => {
    const id = `sc-${randomBytes(14).toString('hex')}`
    const body = { templates: [], session_id: id, upload_type: 'chunked', communication_protocol: 'http' }
    const created = await sdk.createSession(body, 'v2')
    if (!created.success) return null
    const consultation = { id, session: created.data, files: [], open: [], isCancelled: false }
    consultations.push(consultation)
    return consultation
  }
  const finish = async ({ id }: Consultation) => {
    if (!(await sdk.retryFailedUploads(id)).success) return
    await sdk.endSession({ audio_files_sent: 0, audio_files_uploaded: 0 }, id)
  }
  const fail = (path: string, kinds: Partial<Fault>[]) =>
    server.fail({ path, times: Math.ceil(random() * 6), ...pick(kinds) })
  const steer = (action: string) => fetch(`${server.url}/recording-sessions/${action}`, { method: 'POST' })
  const lost = [{ drop: true }, { drop: true, afterWork: true }, { status: 503 }, { delayMs: 20_000 }]

  const events = {
    async start() {
      if (sdk.isRecording()) underWay.push(sdk.endRecording())
      else sdk.clearRecordingState()
      leaveRecording()
      const open = consultations.filter((one) => !one.isCancelled && (!isEnded(one) || random() < 0.2))
      const next = random() < 0.4 && open.length > 0 ? pick(open) : await create()
      if (!next) return
      const started = sdk.startRecordingWithSession(next.session, { version: 'v2' })
      const follow = async () => {
        if ((await started).success) live = next
      }
      await maybeWait(follow())
    },
    speak() {
      const microphone = microphones.findLast((one) => one.isOpen)
      if (!live || !microphone) return
      const sound = Math.floor(random() * 1e6)
      const pause = random() < 0.6
      live.open.push(sound)
      microphone.speak({ pause, frame: frameOf(sound) })
      if (pause) cut()
    },
    pause: () => sdk.pauseRecording(),
    resume: () => sdk.resumeRecording(),
    async stop() {
      leaveRecording()
      await maybeWait(sdk.endRecording())
    },
    async finishLater() {
      const ready = consultations.filter((one) => one !== live && !one.isCancelled)
      if (ready.length > 0) await maybeWait(finish(pick(ready)))
    },
    async cancel() {
      const open = consultations.filter((one) => !isEnded(one))
      if (open.length === 0 || random() < 0.5) return
      const unwanted = pick(open)
      unwanted.isCancelled = true
      if (live === unwanted) live = null
      await maybeWait(sdk.cancelSession(unwanted.id))
    },
    async reload() {
      if (live) live.open = []
      live = null
      underWay.length = 0
      sdk = openPage()
      // Requests that the old page already sent still arrive.
      await Promise.allSettled(sent.splice(0))
    },
    losesUploads: () => fail('/storage/', [...lost, { status: 403 }]),
    losesCalls: () => fail(pick(['/end', '/sessions/']), lost),
    expiresForms: () => steer('expire-forms'),
    expiresToken: () => steer('expire-token'),
  }
  const often = ['speak', 'speak', 'speak', 'speak', 'speak', 'speak', 'resume', 'start', 'stop'] as const
  const names = [...(Object.keys(events) as (keyof typeof events)[]), ...often]

  for (let event = 0; event < 60; event++) {
    await events[pick(names)]()
    await wait(random() < 0.3 ? random() * 30 : 0)
  }
  await Promise.all(underWay)
  leaveRecording()
  await sdk.endRecording()
  expect(microphones.filter((one) => one.isOpen)).toEqual([])

  const encoder = await Mp3Encoder.load()
  for (const consultation of consultations.filter((one) => !one.isCancelled)) {
    for (let tries = 0; !isEnded(consultation) && tries < 300; tries++) await finish(consultation)
    const { end, files } = held.get(consultation.id)!
    const count = consultation.files.length
    expect([files.size, end]).toMatchObject([count, { sent: count, uploaded: count }])
    for (const [index, sounds] of consultation.files.entries()) {
      for (const sound of sounds) encoder.add(frameOf(sound))
      expect(Buffer.compare(files.get(`${index + 1}.mp3`)!, encoder.finish())).toBe(0)
    }
  }
}

const wait = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

const frameOf = (sound: number) =>
  Float32Array.from({ length: 1024 }, (_, i) => Math.sin(i / (5 + (sound % 89))) / (2 + (sound % 13)))

/** A seeded random number generator. */
function randomNumbers(seed: number): () => number {
  let state = seed
  return () => {
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), state | 1)
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61)
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32
  }
}
