import { useCallback } from 'react'
import { useLocation, useNavigate } from 'react-router'
import { AnalyticsEvent, type AnalyticsEventType } from '@/core/enums'
import { focusMainContent } from '@/core/input'
import { telemetry } from '@/core/telemetry'
import { useLatest } from '@/core/ui'
import { closeSidebarSheet } from '../frame/sidebar-state'

export const trackSidebarClick = (type: AnalyticsEventType) =>
  telemetry.track({ name: AnalyticsEvent.SCRIBEWEB_SIDEBAR_CLICKS, type })

/**
 * Navigates to a page, and takes a keyboard user's focus along. The function is stable, so it re-renders no list rows.
 */
export function useOpenPage(): (address: string) => void {
  const { pathname, search } = useLocation()
  const router = useLatest({ navigate: useNavigate(), current: pathname + search })
  return useCallback(
    (address) => {
      closeSidebarSheet()
      const { navigate, current } = router.current
      // Also to the page on screen: another one may be loading
      void navigate(address, { replace: address === current })
      focusMainContent()
    },
    [router],
  )
}

/** The session that the page "/session" shows; null on any other page. */
export function useOpenSessionId(): string | null {
  const { pathname, search } = useLocation()
  return pathname === '/session' ? new URLSearchParams(search).get('id') : null
}
