/*
 * Drives the recording SDK from a bare page. Query parameters choose the service and the worker,
 * one SDK instance is built from them, its callbacks are mirrored into a visible log, and buttons
 * call its operations. `window.sdkPage` is assigned in the last statement, so once it exists the
 * callbacks and buttons are in place.
 */
import { randomSessionId } from '@common/session-id.ts'
import { loadWorkerScript, prepareRecorders, ZozivoZOV, type AudioStore, type RecordingOptions } from '..'

const query = new URLSearchParams(location.search)
const service = query.get('service') ?? 'http://127.0.0.1:4810'

/** Survives a reload, like the application's own store. */
const audioStore: AudioStore = {
  async put(sessionId, fileName, file) {
    await (await caches.open(sessionId)).put(`/${fileName}`, new Response(file))
  },
  async list(sessionId) {
    const requests = await (await caches.open(sessionId)).keys()
    // Cache keys come back as absolute URLs, so `/a.bin` returns as origin plus `/a.bin`; the
    // slice drops the leading slash that `put` added.
    return requests.map(({ url }) => new URL(url).pathname.slice(1))
  },
  async get(sessionId, fileName) {
    const found = await (await caches.open(sessionId)).match(`/${fileName}`)
    return found ? found.blob() : null
  },
}

/**
 * Presence alone counts: `?worker` and `?worker=0` both turn it on.
 */
const useWorker = query.has('worker')
const sdk = new ZozivoZOV({
  baseUrl: `${service}/voice/v1`,
  accessToken: 'token-1',
  audioStore,
  useWorker,
  workerScriptUrl: useWorker ? await loadWorkerScript() : undefined,
})
prepareRecorders()

/** State exposed to the tests. */
const page = {
  sdk,
  start,
  /** The samples that the recorder was given. */
  heard: [] as Float32Array[],
  events: [] as string[],
}
declare global {
  interface Window {
    sdkPage?: typeof page
  }
}

function start(options: Partial<RecordingOptions> = {}) {
  // The options are spread last, so a test can override any default, including the random session
  // id.
  return sdk.startRecording({ templates: [], sessionId: randomSessionId(), version: 'v2', ...options })
}

const element = <T extends HTMLElement>(id: string) => document.getElementById(id) as T
const show = (event: string) => {
  page.events.push(event)
  element('events').prepend(`${new Date().toLocaleTimeString()} ${event}\n`)
}

sdk.registerCallback('onAudioEvent', (event) => {
  if (event.type === 'frame_processed') {
    const { frame } = event.data
    page.heard.push(frame)
    // The peak starts at 0 and ignores negative samples: a frame of -0.6, 0.2, 0.4 shows 0.4.
    element<HTMLMeterElement>('level').value = frame.reduce((peak, sample) => Math.max(peak, sample), 0)
  } else if (event.type === 'chunk_ready') {
    show(`chunk_ready ${event.data.fileName}`)
  } else show(`${event.type} ${JSON.stringify(event.data)}`)
})
sdk.registerCallback('onUploadEvent', ({ type, data }) => show(`${type} ${JSON.stringify(data)}`))
sdk.registerCallback('onRecordingStateChange', ({ type, data }) =>
  show(`${type} ${JSON.stringify(data ?? {})}`),
)
sdk.registerCallback('onSessionEvent', ({ type, data }) => show(`${type} ${JSON.stringify(data)}`))
sdk.registerCallback('onError', ({ error }) => show(`${error.code}: ${error.message}`))
let tokens = 1
// The SDK starts with `token-1`, so the first request is answered with `token-2`.
sdk.registerCallback('onTokenRequired', ({ resolve }) => resolve(`token-${++tokens}`))

const buttons: Record<string, () => unknown> = {
  start,
  pause: () => sdk.pauseRecording(),
  resume: () => sdk.resumeRecording(),
  stop: () => sdk.endRecording(),
  retry: () => sdk.retryFailedUploads(),
  discard: () => sdk.cancelSession(),
}
for (const [id, press] of Object.entries(buttons))
  element(id).addEventListener('click', () => {
    // `press` is called without arguments, so the click event never reaches `start` as options.
    // `Promise.resolve` also admits handlers that return nothing, which log "done".
    void Promise.resolve(press()).then((result) => show(`${id}: ${JSON.stringify(result ?? 'done')}`))
  })
window.sdkPage = page
