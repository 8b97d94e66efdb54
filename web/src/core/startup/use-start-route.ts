import { useEffect, useRef } from 'react'
import { useLocation, useNavigate } from 'react-router'
import { sessionRoute } from '@/core/app-constants'
import { isBlankSession, recordingSessionId, sessionOf, useAppStore } from '../store'
import { useLatest } from '../ui/use-latest'

export interface LatestSession {
  getLatestSessionId: () => Promise<string | null>
  loadSessionDetails: (sessionId: string) => Promise<unknown>
}

/** The page to open on start-up: the session being recorded, else the latest one unless that is empty, else a new one. */
async function firstPage({ getLatestSessionId, loadSessionDetails }: LatestSession): Promise<string> {
  if (recordingSessionId()) return '/new-session'
  const latest = await getLatestSessionId()
  if (!latest) return '/new-session'
  // The session page retries whatever fails to load here.
  await loadSessionDetails(latest).catch(() => null)
  // A start from the tray may have begun another session meanwhile
  const isFree = sessionOf(latest) && isBlankSession(sessionOf(latest)) && window.location.pathname === '/'
  if (!isFree) return sessionRoute(latest)
  // Its page replaces it if it is of an earlier day
  const store = useAppStore.getState()
  store.setRecordingSessionId(latest)
  store.setNewSessionId(latest)
  return '/new-session'
}

/** Redirects to the start page or the onboarding once the user is known. */
export function useStartRoute(known: boolean, onboarded: boolean, latestSession: LatestSession) {
  const { pathname, search } = useLocation()
  const navigate = useNavigate()
  const firstVisit = useRef<'open' | 'routing' | 'done'>('open')
  const latest = useLatest(latestSession)

  useEffect(() => {
    if (!known) return
    if (!onboarded) {
      void navigate(`/onboarding${search}`, { replace: true })
    } else if (pathname === '/' && firstVisit.current === 'done') {
      void navigate('/new-session', { replace: true })
    } else if (pathname === '/' && firstVisit.current === 'open') {
      firstVisit.current = 'routing'
      void firstPage(latest.current)
        .catch(() => '/new-session')
        .then((page) => {
          firstVisit.current = 'done'
          // A recording started from the tray may have navigated elsewhere meanwhile. The rendered path lags behind
          // until that page's code is loaded.
          if (window.location.pathname === '/') void navigate(page, { replace: true })
        })
    }
  }, [known, onboarded, pathname, search, navigate, latest])
}
