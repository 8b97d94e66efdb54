import { act, cleanup, fireEvent, render, screen } from '@testing-library/react'
import { MemoryRouter } from 'react-router'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { PlatformProvider } from '@/core/platform/react'
import { watchToasts } from '@/core/stand-ins.testing'
import { useAppStore, type SessionContent } from '@/core/store'
import { note } from '../session.testing'
import { SessionHeader } from './session-header'
import { standInSdk } from '@/features/recording/engine/sdk.testing'

let sdk: ReturnType<typeof standInSdk>
vi.mock('@/features/recording/engine/sdk-provider', () => ({ getSDK: () => sdk }))

const store = useAppStore.getState
const press = (name: string) => fireEvent.click(screen.getByRole('button', { name }))

/**
 * The session has to be in the store before the render, since the header takes its phase and
 * patient from there and not from props.
 */
function show(session: Partial<SessionContent>, isAnotherSessionActive = false) {
  store().setSessionV2Content('s1', session)
  render(
    <PlatformProvider>
      <MemoryRouter>
        <SessionHeader
          sessionId="s1"
          isPastSession
          isAnotherSessionActive={isAnotherSessionActive}
          microphoneSelector={null}
        />
      </MemoryRouter>
    </PlatformProvider>,
  )
}

beforeEach(() => {
  sdk = standInSdk()
  // The second argument replaces the state instead of merging into it, so keys that a test added
  // are gone as well.
  useAppStore.setState(useAppStore.getInitialState(), true)
})
afterEach(cleanup)

it('starts nothing while another session is recording, and says why', () => {
  show({ phase: 'idle' }, true)
  press('Start transcribing')
  expect(store().warningMessage).toBe(
    'Another recording session is active. Please end it before starting a new one.',
  )
  // The button stays enabled on purpose: a disabled one would take no click and could not give the
  // reason.
  expect(screen.getByRole('button', { name: 'Start transcribing' })).toHaveProperty('disabled', false)
})

it.each([
  ['recording', ['s1']],
  // The host ended it while the confirmation was open.
  ['processing', []],
] as const)('asks before a discard; confirmed in phase %s, it cancels %j', (phase, cancelled) => {
  show({ phase: 'recording', context: [note('context')] })
  press('Discard session')
  screen.getByText('This also deletes its notes and session context.')
  expect(sdk.cancelSession).not.toHaveBeenCalled()
  // The phase changes behind the open dialog, so the confirmation has to act on the phase of that
  // moment. In "recording" the SDK is told to cancel and "s1" leaves the store; in "processing"
  // neither happens.
  act(() => store().setSessionV2Content('s1', { phase }))
  press('Discard this session')
  expect(sdk.cancelSession.mock.calls.map(([sessionId]) => sessionId)).toEqual(cancelled)
  expect('s1' in store().sessionV2ContentById).toBe(cancelled.length === 0)
})

it("asks with the visit's date before a discard: it may be the last one, open during today's recording", () => {
  show({ phase: 'output', created_at: '2026-01-11T10:20:00' }, true)
  press('Discard session')
  expect(screen.getByRole('alertdialog').textContent).toContain('11 Jan, 10:20 AM')
})

it('warns when a recording without a patient follows a discarded one that had one', () => {
  const toasts = watchToasts()
  const patient_details = { oid: 'p1', username: 'Ravi Sample', age: 46, biologicalSex: 'M' as const }
  store().setRecordingSessionId('s1')
  show({ phase: 'recording', patient_details })
  press('Discard session')
  press('Discard this session')
  // The discard removed the entry of "s1", so the same id comes back here as a new recording
  // without patient details.
  act(() => {
    store().setRecordingSessionId('s1')
    store().setSessionV2Content('s1', { phase: 'recording' })
  })
  expect(toasts).toEqual(['This recording has no patient'])
})

it('says whom a recording is for if a typed note of theirs is published: the next patient may sit there already', () => {
  const toasts = watchToasts()
  const patient_details = { oid: 'p1', username: 'Ravi Sample', age: 46, biologicalSex: 'M' as const }
  // One successful publish target is enough for the note to count as published, which is what
  // brings up the toast.
  const published = note('Note 1', { publish: { emr_webhook: { status: 'success' } } })
  show({ phase: 'idle', patient_details, documents: [published] })
  press('Start transcribing')
  expect(toasts).toEqual(['The recording is for Ravi Sample'])
})
