/*
 * Renders the transcript step of the upload dialog and checks what becomes of pasted text when the
 * dialog unmounts, the request fails or the session gets another id. processTranscript is a mock,
 * while the draft store and createSession are real, so the tests reopen the dialog by session id
 * and read the text area again.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react'
import { afterEach, expect, it, vi } from 'vitest'
import { watchToasts } from '@/core/stand-ins.testing'
import { recordingSessionId, type SessionPatient } from '@/core/store'
import { createSession, dropFailedCreation } from '@/features/recording/engine'
import { standInSdk } from '@/features/recording/engine/sdk.testing'
import { resetStore, setSession } from '../session.testing'
import { UploadDialog } from './upload-dialog'
import { processTranscript } from './uploads'

const sdk = standInSdk()
vi.mock('@/features/recording/engine/sdk-provider', () => ({ getSDK: () => sdk }))
// Swaps processTranscript alone and keeps the rest of the module, which the dialog and its voice
// step import as well.
vi.mock('./uploads', async (load) => ({ ...(await load<object>()), processTranscript: vi.fn() }))

afterEach(() => {
  cleanup()
  vi.restoreAllMocks()
})

const open = (sessionId: string) =>
  render(<UploadDialog open onOpenChange={() => {}} initialStep="transcript" sessionId={sessionId} />)
const pastedText = () => screen.getByRole<HTMLTextAreaElement>('textbox').value

/**
 * dispatchEvent returns false when a listener has called preventDefault, so false means that the
 * browser would ask before leaving.
 */
const mayLeave = () => dispatchEvent(new Event('beforeunload', { cancelable: true }))

it('asks before a quit loses pasted text', async () => {
  resetStore()
  const { unmount } = open('s0')
  expect(mayLeave()).toBe(true)
  fireEvent.change(screen.getByRole('textbox'), { target: { value: 'Cough for three days' } })
  expect(mayLeave()).toBe(false)
  unmount()
  // Polled, because the hold is released through a promise and so ends a little after the unmount.
  await expect.poll(mayLeave).toBe(true)
})

it('finishes an upload before a quit, and keeps the text of a failed one for a doctor who has moved on', async () => {
  resetStore()
  setSession({ patient_details: { username: 'Asha' } as SessionPatient })
  const toasts = watchToasts()
  // Takes over the promise's resolve function, so the test decides when processTranscript answers.
  // Resolving with a string means failure; null would mean success.
  let fail = (_message: string) => {}
  vi.mocked(processTranscript).mockReturnValue(new Promise((resolve) => (fail = resolve)))

  const { unmount } = open('s1')
  fireEvent.change(screen.getByRole('textbox'), { target: { value: 'Cough for three days' } })
  fireEvent.click(screen.getByRole('button', { name: 'Generate notes' }))
  // The dialog is gone while the request is pending, so the failure has to arrive as a toast, and
  // the patient's name tells which session it concerns.
  unmount()
  const next = open('s2')
  // The dialog for s2 has no text, so the pending request of s1 is what holds the page.
  expect(mayLeave()).toBe(false)
  fail('The service is busy.')
  await expect.poll(() => toasts).toEqual(['Asha: The service is busy.'])
  // The failure is stored in the draft of s1, so the dialog open for s2 shows neither its text nor
  // its alert.
  expect([pastedText(), screen.queryByRole('alert')]).toEqual(['', null])
  next.unmount()

  open('s1')
  expect([pastedText(), screen.getByRole('alert').textContent]).toEqual([
    'Cough for three days',
    'The service is busy.',
  ])
})

it('takes the pasted text along when the doctor tries a refused session again, but not to the next one', async () => {
  resetStore()
  const { createSession: request } = sdk.sessions
  request.mockResolvedValueOnce({ success: false, error: {} } as never)
  await createSession()
  const failed = open(recordingSessionId())
  fireEvent.change(screen.getByRole('textbox'), { target: { value: 'Cough for three days' } })
  failed.unmount()

  dropFailedCreation()
  const data = { session_id: 'from-server', created_at: '1', expires_at: '', upload_url: { url: 'form' } }
  request.mockResolvedValueOnce({ success: true, data })
  // The text was stored while the session had its earlier id. It is found under 'from-server'
  // because drafts are keyed by firstIdOf, which leads both ids to the same entry.
  const again = open((await createSession())!)
  expect(pastedText()).toBe('Cough for three days')
  again.unmount()

  // A forced creation begins a separate session with a first id of its own, so its draft starts
  // empty.
  open((await createSession({ force: true }))!)
  expect(pastedText()).toBe('')
})
