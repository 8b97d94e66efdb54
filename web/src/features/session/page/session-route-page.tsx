/*
 * Reads the session id from the URL's query and shows that session in a screen keyed by it, so
 * another id starts a fresh screen. Without an id it logs an error and offers a reload. If the
 * session on screen is renewed, the route gives way to the new-session page.
 */
import { useEffect } from 'react'
import { useNavigate, useSearchParams } from 'react-router'
import { ErrorBoundary, ErrorFallback } from '@/core/startup'
import { telemetry } from '@/core/telemetry'
import { sessionRenewed } from '@/features/recording/engine'
import { SessionScreen } from './session-screen'

/** A session from the history, identified by the URL. */
export function SessionRoutePage() {
  const [search] = useSearchParams()
  const sessionId = search.get('id')
  const navigate = useNavigate()
  useEffect(
    () =>
      sessionRenewed.add((from) => {
        // Replaces the history entry, so that Back doesn't return to the id that was renewed.
        if (from === sessionId) void navigate('/new-session', { replace: true })
      }),
    [sessionId, navigate],
  )
  if (!sessionId) return <SessionWithoutId />
  return (
    <ErrorBoundary>
      <SessionScreen key={sessionId} sessionId={sessionId} />
    </ErrorBoundary>
  )
}

function SessionWithoutId() {
  useEffect(() => {
    telemetry.error(new Error('Session route opened without an id'), {
      domain: 'infra',
      component: 'session_route',
    })
  }, [])
  return <ErrorFallback title="This session could not be opened." onReload={() => window.location.reload()} />
}
