import { useEffect, useSyncExternalStore, type ReactNode } from 'react'
import { useLocation } from 'react-router'
import { AnalyticsEvent } from '@/core/enums'
import { useFocusRecovery } from '@/core/input'
import { getHost, getStorage } from '@/core/platform'
import { ErrorBoundary, FullScreenLoader } from '@/core/startup'
import { useAppStore } from '@/core/store'
import { telemetry } from '@/core/telemetry'
import { onDemand } from '@/core/ui'
import { useAppConfigFetch } from '@/core/user-config'
import { finishPendingWithdrawals } from '@/features/note'
import { prepareRecorders, resumeInterruptedRecordings } from '@/features/recording/engine'
import { SidebarFrame } from './frame/sidebar-frame'
import { TopBannerStrip } from './frame/top-banner-strip'
import { watchUnsavedTyping } from './lost-typing'
import { PENDING_MODAL_KEY } from './pending-modal'
import { useHostCommands } from './use-host-commands'
import { useHostReports } from './use-host-reports'
import { usePendingUnlinkReplay } from './use-pending-unlink-replay'
import { useRecordingShortcuts } from './use-recording-shortcuts'
import { useUnloadGuard } from './use-unload-guard'

const AppSidebar = onDemand(async () => (await import('./sidebar/app-sidebar')).AppSidebar)
const QueueFeed = onDemand(async () => (await import('./queue/queue-feed')).QueueFeed)
const LogoutPrompt = onDemand(async () => (await import('./logout-prompt')).LogoutPrompt)

// An error in the sidebar or the tray feed must not crash a running recording's screen.
const sidebar = (
  <ErrorBoundary fallback={<p className="p-4 text-danger">The sidebar failed. Reload to get it back.</p>}>
    <AppSidebar />
  </ErrorBoundary>
)
const trayFeed = (
  <ErrorBoundary fallback={false}>
    <QueueFeed />
  </ErrorBoundary>
)
const logoutPrompt = (
  <ErrorBoundary fallback={false}>
    <LogoutPrompt />
  </ErrorBoundary>
)

/** The frame around every page, and the only place that exchanges recording commands and status with the host. */
export function AppShell({ children }: { children: ReactNode }) {
  const { pathname } = useLocation()
  const hydrated = useSyncExternalStore(
    useAppStore.persist.onFinishHydration,
    useAppStore.persist.hasHydrated,
  )
  // No session can be created without the doctor's preferences, whatever page is shown.
  useAppConfigFetch()
  useHostCommands()
  useHostReports()
  useRecordingShortcuts()
  useUnloadGuard()
  useFocusRecovery()
  usePendingUnlinkReplay()
  useEffect(trackInstall, [])
  useEffect(watchUnsavedTyping, [])
  // The speech detector takes seconds to load; the doctor's first recording must not wait for it.
  useEffect(() => void requestIdleCallback(prepareRecorders, { timeout: 3000 }), [])
  useEffect(() => AppSidebar.preload(), [])
  useKeptModal()
  useEffect(() => {
    if (!hydrated) return
    resumeInterruptedRecordings()
    finishPendingWithdrawals()
  }, [hydrated])

  if (!hydrated) return <FullScreenLoader />
  return (
    <div className="flex h-dvh flex-col">
      <TopBannerStrip />
      {isWithoutFrame(pathname) ? (
        <div className="flex min-h-0 flex-1 flex-col overflow-auto">{children}</div>
      ) : (
        <SidebarFrame sidebar={sidebar}>{children}</SidebarFrame>
      )}
      {trayFeed}
      {logoutPrompt}
    </div>
  )
}

/** Pages that need the whole window. */
const WITHOUT_FRAME = ['/', '/nalvoscribe', '/onboarding', '/mic-permission', '/settings/print']
const isWithoutFrame = (path: string) =>
  WITHOUT_FRAME.some((page) => path === page || path.startsWith(`${page}/`))

/** Once for each installation. */
function trackInstall(): void {
  const key = 'nalvo_install_tracked'
  const { local } = getStorage()
  if (getHost() !== 'desktop' || local.get(key)) return
  telemetry.track({ name: AnalyticsEvent.SCRIBEWEB_DESKTOP_INSTALL })
  local.set(key, '1')
}

/** Remembers "?modal=" for the sidebar, which opens the dialog and may not be mounted yet. */
function useKeptModal(): void {
  const { search } = useLocation()
  useEffect(() => {
    const modal = new URLSearchParams(search).get('modal')
    if (modal !== null) getStorage().session.set(PENDING_MODAL_KEY, modal)
  }, [search])
}
