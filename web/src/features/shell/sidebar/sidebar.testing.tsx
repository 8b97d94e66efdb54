/** The sidebar against the stand-in services. A test file mocks the SDK, the realtime database and its queries. */
import { act } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { vi } from 'vitest'
import { sampleDoctor } from '@services/sample/people.ts'
import { renderPage } from '@/core/stand-ins.testing'
import { defaultPreferences, useAppStore, type SessionContent, type SidebarTab } from '@/core/store'
import { LogoutPrompt } from '../logout-prompt'
import { AppSidebar } from './app-sidebar'

// Replaces the real settings with one line of text that shows while the dialog is open, enough to
// test what opens it.
vi.mock('@/features/settings', () => ({
  SettingsDialog: ({ open }: { open: boolean }) => open && <p>Settings</p>,
}))

export function showSidebar(sidebarActiveTab: SidebarTab, path = '/new-session') {
  // The virtual list needs a scroll area with a height.
  vi.spyOn(HTMLElement.prototype, 'clientHeight', 'get').mockReturnValue(600)
  // The state is set before the render, so the first render already has a user and an input
  // language. Only these keys are replaced; the rest of the store carries over from earlier tests
  // in the file.
  useAppStore.setState({
    sidebarActiveTab,
    loggedInUserDetails: { oid: sampleDoctor.oid, 'b-id': sampleDoctor.workspaceId, fn: 'Asha' },
    userLevelPreferences: { ...defaultPreferences(), input_languages: [{ id: 'en', name: 'English' }] },
  })
  const page = (
    <>
      <AppSidebar />
      <LogoutPrompt />
    </>
  )
  return { ...renderPage(page, path), user: userEvent.setup() }
}

/**
 * Stores the content before the id that points to it, so the recording session is not looked up
 * while empty. A created_at in content overrides the default.
 */
export function setRecordingSession(sessionId: string, content: Partial<SessionContent>): void {
  act(() => {
    useAppStore.getState().setSessionV2Content(sessionId, { created_at: '1', ...content })
    useAppStore.getState().setRecordingSessionId(sessionId)
  })
}
