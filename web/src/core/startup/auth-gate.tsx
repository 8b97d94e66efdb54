import { useState, type ReactNode } from 'react'
import { useLocation } from 'react-router'
import { useOnlineStatus } from '../ui/use-online-status'
import { useScribeConfig } from '../user-config'
import { FullScreenLoader } from './full-screen-loader'
import { ConfigFailedScreen, LeavingScreen, UnknownUserScreen } from './gate-screens'
import { useOnboardingCheck } from './use-onboarding-check'
import { useStartRoute, type LatestSession } from './use-start-route'
import { useWhoAmI } from './who-am-i'

/** Public pages, shown without checking the user. */
const AUTH_GATE_BYPASS_ROUTES = ['/nalvoscribe', '/integrations', '/mic-permission', '/settings/print']

const isBypassed = (path: string) =>
  AUTH_GATE_BYPASS_ROUTES.some((route) => path === route || path.startsWith(`${route}/`))

interface AuthGateProps {
  children?: ReactNode
  /** Finds the session to open on start-up. */
  latestSession: LatestSession
}

/** Renders the application only once the user is known, and an error screen if that check fails. */
export function AuthGate({ children, latestSession }: AuthGateProps) {
  const { pathname } = useLocation()
  const enabled = !isBypassed(pathname)
  const online = useOnlineStatus()
  const whoAmI = useWhoAmI(enabled)
  const config = useScribeConfig({ enabled })
  const onboarding = useOnboardingCheck(config, pathname)
  const known = enabled && whoAmI.checked && !onboarding.loading && !onboarding.unknown && !onboarding.emptied
  useStartRoute(known, onboarding.onboarded, latestSession)

  // Keeps the retry screen mounted until its retry finishes, whatever state the queries are in meanwhile.
  const [retrying, setRetrying] = useState<'user' | 'config' | null>(null)
  const retry = async (what: 'user' | 'config') => {
    setRetrying(what)
    try {
      await Promise.all([what === 'user' && whoAmI.refetch(), !config.data && config.refetch()])
    } finally {
      setRetrying(null)
    }
  }

  if (!enabled) return children
  const userUnknown = !whoAmI.loading && !whoAmI.uuid && (whoAmI.failed || !online)
  if (userUnknown || retrying === 'user') return <UnknownUserScreen onRetry={() => retry('user')} />
  if (whoAmI.loading || !whoAmI.checked) return <FullScreenLoader />
  if (onboarding.emptied) return <LeavingScreen />
  if (onboarding.unknown || retrying) return <ConfigFailedScreen onRetry={() => retry('config')} />
  // Pages have side effects on mount, so none may render while the user is being redirected to the onboarding.
  return onboarding.loading || !onboarding.onboarded ? <FullScreenLoader /> : children
}
