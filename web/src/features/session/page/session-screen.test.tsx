/*
 * Checks when the empty-queue card may cover the session, using the real store and a stubbed page
 * that renders only a text.
 */
import { act, cleanup, render, screen } from '@testing-library/react'
import { afterEach, expect, it, vi } from 'vitest'
import { useAppStore } from '@/core/store'
import { SessionScreen } from './session-screen'

vi.mock('./session-page', () => ({ SessionPage: () => 'The session' }))
afterEach(cleanup)

const store = useAppStore.getState()

it.each([
  ['a recording', () => store.setSessionV2Content('s1', { phase: 'recording' })],
  ['a finished session', () => store.setSessionV2Content('s1', { phase: 'output' })],
  ['a typed context', () => store.setDocSaveStatus('s1', 'context', 'typing')],
])('an emptied queue covers a blank new session, but not %s', (_name, work) => {
  // The cases share one store, so each first wipes what the one before left in 's1'.
  store.clearSessionV2Content('s1')
  store.setSessionV2Content('s1', {})
  store.setRecordingSessionId('s1')
  store.setSidebarActiveTab('my_queue')
  store.setQueueCount(0)
  const page = render(<SessionScreen />)
  expect(screen.getByRole('heading').textContent).toBe('Select a clinic and doctor')
  // A session from the route is never covered, although the queue is still empty and 's1' still
  // blank. Without the id, only the work applied next brings the page back.
  page.rerender(<SessionScreen sessionId="s2" />)
  screen.getByText('The session')
  page.rerender(<SessionScreen />)
  act(work)
  screen.getByText('The session')
})
