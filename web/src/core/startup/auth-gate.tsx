import { useState, type ReactNode } from 'react'
import { useLocation } from 'react-router'
import { useOnlineStatus } from '../ui/use-online-status'
import { FullScreenLoader } from './full-screen-loader'
import { ConfigFailedScreen, UnknownUserScreen } from './gate-screens'
import { useOnboardingCheck } from './use-onboarding-check'
import { useStartRoute } from './use-start-route'
import type { UserSources } from './user-sources'
import { useWhoAmI } from './who-am-i'

/** Pages that are shown without knowing the user. */
export const AUTH_GATE_BYPASS_ROUTES = ['/nalvoscribe', '/integrations', '/mic-permission', '/settings/print']

export const isAuthGateBypassed = (path: string) =>
  AUTH_GATE_BYPASS_ROUTES.some((route) => path === route || path.startsWith(`${route}/`))

/** Shows the application only to a user who is known, and says what is wrong when that can't be found out. */
export function AuthGate({ children, config, ...sessions }: UserSources & { children?: ReactNode }) {
  const { pathname } = useLocation()
  const enabled = !isAuthGateBypassed(pathname)
  const online = useOnlineStatus()
  const whoAmI = useWhoAmI(enabled)
  const onboarding = useOnboardingCheck(config, pathname)
  const known = enabled && whoAmI.checked && !onboarding.loading && !onboarding.unknown
  useStartRoute(known, onboarding.onboarded, sessions)
  const [reconnecting, setReconnecting] = useState(false)

  const reconnect = async () => {
    setReconnecting(true)
    try {
      await Promise.all([whoAmI.refetch(), config.data || config.refetch()])
    } finally {
      setReconnecting(false)
    }
  }

  if (!enabled) return children
  const userUnknown = !whoAmI.loading && !whoAmI.uuid && (whoAmI.failed || !online)
  if (userUnknown || reconnecting) return <UnknownUserScreen onRetry={reconnect} />
  if (whoAmI.loading || !whoAmI.checked || onboarding.loading) return <FullScreenLoader />
  if (onboarding.unknown) return <ConfigFailedScreen onRetry={config.refetch} />
  // Pages act as soon as they are shown, so a user on the way to the onboarding must not see another one.
  return onboarding.onboarded ? children : <FullScreenLoader />
}
