/*
 * Tests the desktop capture, and through it the inherited browser behaviour, with fakes for the
 * host and for two navigator properties. One capture instance serves all the tests, so the
 * clean-up resets what surrounds it: the host object, the navigator properties and the recorded
 * calls.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { DesktopAudioCapture } from './audio-capture'

const capture = new DesktopAudioCapture()
const stop = vi.fn()
const getUserMedia = vi.fn(async () => ({ getTracks: () => [{ stop }] }))
const status = Object.assign(new EventTarget(), { state: 'prompt' })
/**
 * Plain assignment cannot replace these navigator properties. Marking them configurable lets later
 * tests define them again.
 */
const browser = (value: object) => {
  for (const [name, object] of Object.entries(value))
    Object.defineProperty(navigator, name, { configurable: true, value: object })
}
afterEach(() => {
  delete window.recordingApi
  browser({ mediaDevices: undefined, permissions: undefined })
  // Clears the calls but keeps the implementations, so getUserMedia still returns its fake stream.
  vi.clearAllMocks()
})

it('requests the microphone permission from the host, and falls back to the browser', async () => {
  browser({ mediaDevices: { getUserMedia }, permissions: { query: async () => status } })
  const startSystemAudio = vi
    .fn()
    .mockResolvedValueOnce({ granted: true })
    .mockResolvedValueOnce({ granted: false, error: 'no', errorType: 'denied' })
    .mockRejectedValueOnce(new Error('gone'))
  window.recordingApi = { startSystemAudio }
  expect(await capture.requestPermission()).toBe('granted')
  expect(await capture.requestPermission()).toBe('denied')
  expect(getUserMedia).not.toHaveBeenCalled()
  // The host's rejection leads to the browser's request. Its track is stopped again, and 'prompt'
  // is the state that the permission query reports.
  expect(await capture.requestPermission()).toBe('prompt')
  expect(stop).toHaveBeenCalledOnce()
})

it('returns a neutral state when neither the host nor the browser can report the permission', async () => {
  expect(await capture.queryPermission()).toBe('unsupported')
  expect(await capture.requestPermission()).toBe('unsupported')
  expect(await capture.getMicrophonePermission()).toBe('unknown')
  expect(await capture.enumerateInputs()).toEqual([])
  expect(capture.installSessionMixing()).toBeUndefined()
  capture.onDevicesChanged(() => {})()
  capture.onPermissionChange(() => {})()
})

it('opens the chosen microphone without audio processing', async () => {
  browser({ mediaDevices: { getUserMedia } })
  await capture.start({ deviceId: 'A' })
  const raw = { echoCancellation: false, noiseSuppression: false, autoGainControl: false }
  expect(getUserMedia).toHaveBeenCalledWith({ audio: { ...raw, deviceId: { exact: 'A' } } })
})

it('reports permission changes until unsubscribed', async () => {
  browser({ permissions: { query: async () => status } })
  const [heard, early] = [vi.fn(), vi.fn()]
  const remove = capture.onPermissionChange(heard)
  capture.onPermissionChange(early)()
  // The listener is attached in a promise callback, so one turn must pass before a change can be
  // heard.
  await Promise.resolve()
  const change = (state: string) => {
    status.state = state
    status.dispatchEvent(new Event('change'))
  }
  change('granted')
  remove()
  change('denied')
  expect(heard.mock.calls).toEqual([['granted']])
  expect(early).not.toHaveBeenCalled()
})
