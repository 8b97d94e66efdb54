import { cleanup, render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { MemoryRouter } from 'react-router'
import { afterEach, expect, it } from 'vitest'
import { recordingSessionId, useAppStore } from '@/core/store'
import { CreateSessionFailedDialog } from './create-session-failed-dialog'

afterEach(cleanup)

it('is not answered by the rest of a sentence that was being typed', async () => {
  useAppStore.getState().setRecordingSessionId('failed')
  render(
    <MemoryRouter>
      <CreateSessionFailedDialog error={{ code: 'create_session_failed', message: 'No connection.' }} />
    </MemoryRouter>,
  )
  await userEvent.keyboard('for two days{Enter}')
  expect(recordingSessionId()).toBe('failed')

  await userEvent.click(screen.getByRole('button', { name: 'Start new session' }))
  expect(recordingSessionId()).toBe('')
})
