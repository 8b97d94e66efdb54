import { cleanup, fireEvent, render, screen } from '@testing-library/react'
import { afterEach, expect, it, vi } from 'vitest'
import { watchToasts } from '@/core/stand-ins.testing'
import type { SessionPatient } from '@/core/store'
import { resetStore, setSession } from '../session.testing'
import { UploadDialog } from './upload-dialog'
import { processTranscript } from './uploads'

vi.mock('./uploads', async (load) => ({ ...(await load<object>()), processTranscript: vi.fn() }))

afterEach(() => {
  cleanup()
  vi.restoreAllMocks()
})

it('reports a failure to a doctor who has moved on, and keeps the pasted text for their return', async () => {
  resetStore()
  setSession({ patient_details: { username: 'Asha' } as SessionPatient })
  const toasts = watchToasts()
  let fail = (_message: string) => {}
  vi.mocked(processTranscript).mockReturnValue(new Promise((resolve) => (fail = resolve)))
  const open = (sessionId: string) =>
    render(<UploadDialog open onOpenChange={() => {}} initialStep="transcript" sessionId={sessionId} />)
  const pastedText = () => screen.getByRole<HTMLTextAreaElement>('textbox').value

  const { unmount } = open('s1')
  fireEvent.change(screen.getByRole('textbox'), { target: { value: 'Cough for three days' } })
  fireEvent.click(screen.getByRole('button', { name: 'Generate notes' }))
  unmount()
  const next = open('s2')
  fail('The service is busy.')
  await expect.poll(() => toasts).toEqual(['Asha: The service is busy.'])
  expect([pastedText(), screen.queryByRole('alert')]).toEqual(['', null])
  next.unmount()

  open('s1')
  expect([pastedText(), screen.getByRole('alert').textContent]).toEqual([
    'Cough for three days',
    'The service is busy.',
  ])
})
