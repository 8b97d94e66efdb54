/*
 * Tests the recording UI at two levels: tables of inputs for the pure functions that format, grade
 * and choose a footer, and rendered components for focus and microphone choice. The app store is
 * shared by the whole module, so it is reset before each test, and the rendered page, timers and
 * mocks are undone after it.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getPlatform } from '@/core/platform'
import { PlatformProvider } from '@/core/platform/react'
import { useAppStore, type SessionError } from '@/core/store'
import { chosenMicrophone } from '../engine'
import { formatDuration, MicrophoneSelector } from '.'
import { gradeOf } from './audio-quality-badge'
import { RecordingControls } from './recording-controls'
import { footerMode } from './use-session-phase-flags'

beforeEach(() => useAppStore.setState(useAppStore.getInitialState(), true))
afterEach(() => {
  cleanup()
  vi.useRealTimers()
  vi.restoreAllMocks()
})

it.each([
  [0, '00:00'],
  [65.4, '01:05'],
  [59.6, '01:00'],
  [3725, '01:02:05'],
])('formats %s s as %s', (seconds, text) => expect(formatDuration(seconds)).toBe(text))

// The type matters at zero: the text "0" is graded, the number 0 is not. Values above 1 and text
// that is no number get no grade. Just the first word of the label is compared.
it.each([
  ['0.8', 'Good'],
  [0.79, 'Average'],
  [0.59, 'Poor'],
  ['0', 'Poor'],
  [0, undefined],
  ['1.2', undefined],
  ['n/a', undefined],
])('grades the quality %j as %s', (quality, grade) =>
  expect(gradeOf(quality)?.label.split(' ')[0]).toBe(grade),
)

const upload: SessionError = { code: 'upload_failed', message: '' }
const creation: SessionError = { code: 'create_session_failed', message: '' }
const limit: SessionError = { code: 'chunk_limit_reached', message: '' }
// Columns are phase, error, user status, open tab, document status and expected footer. The error
// rows show that the tab counts too: a failed upload leaves the records and context usable, a
// failed session creation does not.
it.each([
  ['error', upload, '', 'records', 'success', 'none'],
  ['error', upload, '', 'note', 'success', 'error'],
  ['error', upload, '', 'context', undefined, 'context'],
  ['error', creation, '', 'context', undefined, 'error'],
  ['error', limit, '', 'transcript', undefined, 'chunk-limit'],
  ['output', null, 'recording_started', 'transcript', undefined, 'transcript-error'],
  ['output', null, 'commit', 'transcript', 'failure', 'transcript-error'],
  ['output', null, 'commit', 'transcript', 'success', 'transcript'],
  ['output', null, 'commit', 'stream:t1', undefined, 'stream'],
  ['output', null, 'commit', 'note', 'in-progress', 'doc-error'],
  ['output', null, 'commit', 'note', 'success', 'document'],
] as const)('in phase %s (%j, %s), %s with status %s has the footer %s', (...row) => {
  const [phase, error, user_status, activeTab, activeDocStatus, mode] = row
  // With an empty document, "in-progress" in the phase "output" counts as failed, hence
  // "doc-error" for the note above.
  const tab = { activeTab, activeDocStatus, isActiveDocEmpty: true, transcriptHasDiagnostics: false }
  expect(footerMode({ phase, error, user_status }, tab)).toBe(mode)
})

it('keeps the focus off "Pause", or a blank typed next would press it again', () => {
  const action = vi.fn()
  const actions = { onEnd: action, onPause: action, onResume: action, onDiscard: action }
  render(<RecordingControls sessionId="s1" isPaused={false} {...actions} />)
  // `fireEvent` returns false when a handler has called `preventDefault`, which is what keeps the
  // browser from moving the focus.
  expect(fireEvent.mouseDown(screen.getByRole('button', { name: 'Pause' }))).toBe(false)
})

it("records with the system's microphone until the doctor chooses one, and while that is gone", async () => {
  const { audioCapture } = getPlatform()
  // An input without a label is how a browser lists microphones before access is granted.
  const inputs = vi.spyOn(audioCapture, 'enumerateInputs').mockResolvedValue([{ deviceId: '', label: '' }])
  let changed = () => {}
  vi.spyOn(audioCapture, 'onDevicesChanged').mockImplementation((handler) => {
    changed = handler
    return () => {}
  })
  // Mounts afresh with an initial store, much as a page load would.
  const start = () => {
    cleanup()
    useAppStore.setState(useAppStore.getInitialState(), true)
    render(
      <PlatformProvider>
        <MicrophoneSelector isMicrophoneSelectorEnabled />
      </PlatformProvider>,
    )
  }
  start()
  await screen.findByText('No microphone access')
  const others = [
    { deviceId: 'default', label: 'Default - Desk microphone' },
    { deviceId: 'phone', label: 'Phone' },
    { deviceId: 'desk', label: 'Desk microphone' },
  ]
  const all = [...others, { deviceId: 'headset', label: 'Headset' }]
  inputs.mockResolvedValue(all)
  changed()
  await screen.findByText('Default - Desk microphone')
  // The default is displayed because it is first in the list, not because it was chosen.
  expect(chosenMicrophone()?.deviceId).toBeUndefined()
  fireEvent.keyDown(await screen.findByText('Default - Desk microphone'), { key: 'Enter' })
  fireEvent.click(await screen.findByRole('menuitemcheckbox', { name: 'Headset' }))

  // With the headset gone the first input is used again, but the choice is kept, so its return
  // below selects it without a click.
  inputs.mockResolvedValue(others)
  changed()
  await screen.findByRole('button', { name: 'Microphone: Default - Desk microphone' })
  inputs.mockResolvedValue(all)
  changed()
  await screen.findByRole('button', { name: 'Microphone: Headset' })
  // The choice has to outlast the reset of the store.
  start()
  await screen.findByRole('button', { name: 'Microphone: Headset' })
})
