import { useLocation, useNavigate } from 'react-router'
import { useLatest } from '@/core/ui'
import type { SessionView } from './recording-session'
import { useOpenSessionId } from './sidebar/open-page'

/** What the window shows at the moment, for commands that act on the session on screen. */
export function useSessionView() {
  const { pathname } = useLocation()
  const navigate = useNavigate()
  const view: SessionView = {
    openSessionId: useOpenSessionId(),
    openNewSessionPage: () => {
      if (pathname !== '/new-session') void navigate('/new-session')
    },
  }
  return useLatest(view)
}
