/*
 * Checks the ways out of the dialog: typing on must not answer it, its button drops the failed
 * session, and Escape stays on the page. The store is filled by hand with a session called
 * "failed" that counts as the one being recorded.
 */
import { cleanup, render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { MemoryRouter } from 'react-router'
import { afterEach, expect, it } from 'vitest'
import { pastSessions } from '@services/sample/past-sessions.ts'
import { connectStandIns, renderPage } from '@/core/stand-ins.testing'
import { recordingSessionId, sessionOf, useAppStore } from '@/core/store'
import { configureSDK } from '@/features/recording/engine'
import { CreateSessionFailedDialog } from './create-session-failed-dialog'

afterEach(cleanup)

it('is not answered by the rest of a sentence that was being typed', async () => {
  useAppStore.getState().setRecordingSessionId('failed')
  render(
    <MemoryRouter>
      <CreateSessionFailedDialog error={{ code: 'create_session_failed', message: 'No connection.' }} />
    </MemoryRouter>,
  )
  // Contains spaces and an Enter, either of which would press a focused button. The id is still
  // there afterwards only if the focus was on no button.
  await userEvent.keyboard('for two days{Enter}')
  expect(recordingSessionId()).toBe('failed')

  await userEvent.click(screen.getByRole('button', { name: 'Start new session' }))
  expect(recordingSessionId()).toBe('')
})

// In the first row the failed session itself has the patient, so the history is not consulted. In
// the second it has none, and the latest session is a waiting patient's.
it.each([
  ['for a patient who was chosen', 'failed'],
  ['while the latest patient waits', pastSessions[0]!.id],
])('leads to no other session when it is closed %s', async (_when, sessionId) => {
  await connectStandIns()
  configureSDK()
  const { setSessionV2Content, setRecordingSessionId } = useAppStore.getState()
  const patient_details = { oid: 'p1', username: 'Meera', age: 31, biologicalSex: 'F' }
  setSessionV2Content('failed', {})
  setSessionV2Content(sessionId, { patient_details })
  setRecordingSessionId('failed')
  const error = { code: 'create_session_failed', message: 'No connection.' } as const
  const { currentUrl } = renderPage(<CreateSessionFailedDialog error={error} />, '/new-session')
  await userEvent.keyboard('{Escape}')
  // There, "Try again" is offered
  await expect.poll(() => sessionOf('failed')?.ui.selected_tab).toBe('transcript')
  // Checked after the tab has changed, when the dialog has finished leaving. Earlier, the address
  // would be unchanged in any case.
  expect(currentUrl()).toBe('/new-session')
})
