/*
 * Tests the single recorder from start to stop against a fake MediaRecorder, microphone and
 * transport. Static fields on the fake choose its type, its data and whether stopping fails, and
 * isOnline decides if uploads succeed. The requests collected in uploads and the calls to
 * stopTrack show what was sent and that the microphone was released. This state is shared by the
 * tests, so it is set back before each one.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { CallbackRegistry } from '../callbacks'
import type { SessionRecord } from '../protocol/records'
import type { ProtocolRequest } from '../protocol/transport'
import { SingleRecorder } from './single-recorder'

class FakeMediaRecorder extends EventTarget {
  static type = 'audio/webm;codecs=opus'
  static recorded = 'sound'
  static stopFails = false
  /**
   * Read when the recorder is constructed, so a test has to set the type before it calls record.
   */
  mimeType = FakeMediaRecorder.type
  state = 'inactive'
  start() {
    this.state = 'recording'
  }
  pause() {
    this.state = 'paused'
  }
  resume() {
    this.state = 'recording'
  }
  stop() {
    this.state = 'inactive'
    const data = new Blob([FakeMediaRecorder.recorded])
    // Data comes before the closing event, as in a browser. Both are dispatched synchronously, so
    // listeners must be attached before stop is called.
    this.dispatchEvent(Object.assign(new Event('dataavailable'), { data }))
    const error = new Error('no disk')
    this.dispatchEvent(
      FakeMediaRecorder.stopFails ? Object.assign(new Event('error'), { error }) : new Event('stop'),
    )
  }
}

const stopTrack = vi.fn<() => void>()
const uploads: ProtocolRequest[] = []
let isOnline = true

beforeEach(() => {
  Object.assign(FakeMediaRecorder, { type: 'audio/webm;codecs=opus', recorded: 'sound', stopFails: false })
  // Emptied in place, because the fake transport keeps pushing to this same array.
  uploads.length = 0
  isOnline = true
  vi.stubGlobal('MediaRecorder', FakeMediaRecorder)
  const stream = { getTracks: () => [{ stop: stopTrack }] }
  vi.stubGlobal('navigator', { mediaDevices: { getUserMedia: async () => stream } })
  stopTrack.mockReset()
})
afterEach(() => vi.unstubAllGlobals())

async function record(): Promise<SingleRecorder> {
  const transport = {
    request: async (request: ProtocolRequest) => {
      // Stored before the offline check, so failed attempts are collected too.
      uploads.push(request)
      if (!isOnline) throw new Error('offline')
      return { status: 204, headers: {}, data: null }
    },
    setAuthToken: () => {},
    destroy: () => {},
  }
  const events = new CallbackRegistry()
  const recorder = new SingleRecorder({ events, transport, workerConfig: { forceMainThread: true } })
  recorder.initialize({} as SessionRecord, {
    upload: { uploadData: { url: 'https://storage.invalid', fields: {} } },
    storageProvider: 'aws',
    uploadHeaders: {},
    sessionId: 'sc-1',
    earlierFiles: 0,
    refreshUploadUrl: async () => null,
    // Reports that the file was not kept elsewhere, so the recorder must hold on to the blob
    // itself after a failed upload.
    keepFile: async () => false,
    signal: new AbortController().signal,
  })
  await recorder.start()
  return recorder
}

// The last row covers a browser that reports no type: the recorder falls back to audio/webm, hence
// "1.webm".
it.each([
  ['audio/webm;codecs=opus', '1.webm'],
  ['audio/mp4', '1.mp4'],
  ['audio/ogg', '1.ogg'],
  ['', '1.webm'],
])('uploads a recording of the type "%s" as %s', async (type, fileName) => {
  FakeMediaRecorder.type = type
  const recorder = await record()
  expect(await recorder.stop()).toEqual({ failedUploads: [], totalFiles: 1 })
  expect(uploads[0]).toMatchObject({ uploadFileName: fileName })
  expect(await uploads[0]?.uploadBlob?.text()).toBe('sound')
  expect(stopTrack).toHaveBeenCalledTimes(1)
})

it('keeps a file that could not be uploaded', async () => {
  isOnline = false
  const recorder = await record()
  expect(await recorder.stop()).toEqual({ failedUploads: ['1.webm'], totalFiles: 1 })
  expect(await recorder.getFailedBlobData()[0]?.blob?.text()).toBe('sound')
})

it('saves what was recorded when the stop fails, and throws only if there is no audio', async () => {
  FakeMediaRecorder.stopFails = true
  // The data event came before the error, so there is audio to save and the error is swallowed.
  expect(await (await record()).stop()).toEqual({ failedUploads: [], totalFiles: 1 })
  // An empty blob is ignored by the recorder, which leaves no audio and lets the error through.
  FakeMediaRecorder.recorded = ''
  await expect((await record()).stop()).rejects.toThrow('MediaRecorder error: no disk')
  // One call for each of the two recordings: the microphone is released even when stop rejects.
  expect(stopTrack).toHaveBeenCalledTimes(2)
})
