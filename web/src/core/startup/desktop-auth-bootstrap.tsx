import type { SetupPayload } from '@bridge/contract.ts'
import { useEffect, useState, type ReactNode } from 'react'
import { setHostConfig } from '../hosts'
import { getAuthTokens, getHost, getNetwork, getPlatform, type TokenPair } from '../platform'
import { setTransport } from '../request'
import { telemetry } from '../telemetry'
import { FullScreenLoader } from './full-screen-loader'

const READY_AFTER_MS = 10_000

console.warn('[platform] getHost():', getHost(), '| isDesktop:', getHost() === 'desktop')

const storeToken = ({ accessToken, refreshToken }: TokenPair | SetupPayload) =>
  setHostConfig({ auth_token: accessToken ?? undefined, refresh_token: refreshToken ?? undefined })

/**
 * On the desktop, requests go through the host and carry the host's token. This delays rendering until both are in
 * place.
 */
export function DesktopAuthBootstrap({ children }: { children?: ReactNode }) {
  const isDesktop = getHost() === 'desktop'
  const [ready, setReady] = useState(!isDesktop)

  useEffect(() => {
    const tokens = getAuthTokens()
    console.warn('[bootstrap] getHost=', getHost(), ' isDesktop=', isDesktop, ' tokenAvailable=', !!tokens)
    if (!isDesktop) return undefined
    let cancelled = false
    let setupSeen = false

    const network = getNetwork()
    if (network) setTransport(network)

    const timer = setTimeout(() => {
      telemetry.error(new Error('Desktop auth bootstrap timed out'), {
        domain: 'auth',
        component: 'auth_bootstrap',
      })
      setReady(true)
    }, READY_AFTER_MS)
    const becomeReady = () => {
      if (cancelled) return
      clearTimeout(timer)
      setReady(true)
    }

    // The host also pushes its setup after each refresh, so the subscription outlives the start.
    const unsubscribe = getPlatform().hostBridge.onSetup((setup) => {
      if (!setup.accessToken) return
      setupSeen = true
      storeToken(setup)
    })

    void (async () => {
      try {
        const pair = await tokens?.getTokens()
        // The pair was read before any setup message arrived, so a setup message is newer.
        if (pair && !setupSeen && !cancelled) storeToken(pair)
      } catch {
        // A request without a token gets a 401, which triggers a refresh or a sign-out.
      }
      becomeReady()
    })()

    return () => {
      cancelled = true
      clearTimeout(timer)
      unsubscribe()
    }
  }, [isDesktop])

  return ready ? children : <FullScreenLoader />
}
