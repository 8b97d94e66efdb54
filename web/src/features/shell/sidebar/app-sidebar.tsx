/*
 * Builds the sidebar from a header, two tabbed lists and a footer, and hands one collapsed flag
 * down so that they fold together. The header's button and the vitals-grid subscription both write
 * the shared sidebar state, and the change comes back through useIsSidebarCollapsed as a new
 * render. SidebarTabs loads the queue and the session history itself and passes them to the tabs;
 * the search query belongs to the history but is shared with the queue.
 */
import { PanelLeftClose, PanelLeftOpen } from 'lucide-react'
import { useEffect } from 'react'
import { focusMainContent } from '@/core/input'
import { Capability, DesktopOnly } from '@/core/platform'
import { recordingSession, useAppStore, type SidebarTab } from '@/core/store'
import { Button, Hint, Logo, LogoMark, onDemand, Tabs, TabsContent, TabsList, TabsTrigger } from '@/core/ui'
import { isRecordingEndable } from '@/features/recording/engine'
import { SidebarBanner } from '../footer/sidebar-banner'
import { SidebarFooter } from '../footer/sidebar-footer'
import { setSidebarExpanded, useIsSidebarCollapsed } from '../frame/sidebar-state'
import { expandSidebarWhenThereIsRoom } from '../frame/use-room-for-assistant'
import { SessionsTab } from '../history/sessions-tab'
import { useSessionFilters } from '../history/use-session-filters'
import { useSessionHistory } from '../history/use-session-history'
import { QueueTab } from '../queue/queue-tab'
import { useSelectedQueue } from '../queue/use-selected-queue'

/**
 * The dynamic import splits the auto-send code from the sidebar's own chunk; the callback picks
 * the named export out of the loaded module.
 */
const RxAutoSendWatcher = onDemand(
  async () => (await import('@/features/messaging/auto-send')).RxAutoSendWatcher,
)

export function AppSidebar() {
  const isCollapsed = useIsSidebarCollapsed()
  useRoomForVitalsGrid()
  return (
    <>
      <Button size="sm" className="fixed top-2.5 left-2.5 z-40 not-focus:sr-only" onClick={focusMainContent}>
        Skip to main content
      </Button>
      <SidebarHeader isCollapsed={isCollapsed} />
      <SidebarTabs isCollapsed={isCollapsed} />
      <DesktopOnly>
        <SidebarBanner isHidden={isCollapsed} />
      </DesktopOnly>
      <SidebarFooter isCollapsed={isCollapsed} />
      <Capability id="whatsapp-linked-device">
        <RxAutoSendWatcher />
      </Capability>
    </>
  )
}

/** The vitals grid needs the width, so it collapses the sidebar until the doctor leaves the Records tab. */
function useRoomForVitalsGrid(): void {
  // Subscribing directly, instead of selecting the two flags, spares the sidebar a render when
  // they change. The function that subscribe returns doubles as the effect's cleanup.
  useEffect(
    () =>
      useAppStore.subscribe(({ isRecordsTabActive, isVitalsGridOpen }, before) => {
        // The listener runs on every store update. Without this check, an unrelated update while
        // the grid is open would collapse a sidebar that the doctor had just expanded by hand.
        if (isRecordsTabActive === before.isRecordsTabActive && isVitalsGridOpen === before.isVitalsGridOpen)
          return
        // Leaving the tab is tested first because isVitalsGridOpen may still be true at that
        // moment. Closing the grid while staying on the tab matches neither branch, so the width
        // is left alone.
        if (!isRecordsTabActive) expandSidebarWhenThereIsRoom()
        else if (isVitalsGridOpen) setSidebarExpanded(false)
      }),
    [],
  )
}

const SidebarLogo = ({ collapsed }: { collapsed: boolean }) =>
  collapsed ? <LogoMark className="h-6 w-6.5" /> : <Logo />

function SidebarHeader({ isCollapsed }: { isCollapsed: boolean }) {
  // The label names what a click will do. The button passes isCollapsed on as the new expanded
  // value, so true expands and false collapses.
  const label = isCollapsed ? 'Expand sidebar' : 'Collapse sidebar'
  return (
    <div
      className={`flex shrink-0 items-center max-md:hidden ${isCollapsed ? 'flex-col gap-3 py-3' : 'h-12 justify-between pr-2 pl-3'}`}
    >
      <SidebarLogo collapsed={isCollapsed} />
      <Hint text={label} side="right">
        <Button
          variant="quiet"
          size="icon-sm"
          aria-label={label}
          onClick={() => setSidebarExpanded(isCollapsed)}
        >
          {isCollapsed ? <PanelLeftOpen /> : <PanelLeftClose />}
        </Button>
      </Hint>
    </div>
  )
}

/** Owns both lists' data, so that neither is loaded again after a change of tab or a collapse. */
function SidebarTabs({ isCollapsed }: { isCollapsed: boolean }) {
  const tab = useAppStore((state) => state.sidebarActiveTab)
  const queueCount = useAppStore((state) => state.queueCount)
  // Null unless the recording can still be ended. While the queue lists this appointment, the
  // Sessions tab can't be opened from the queue, but it stays enabled if it is already the open
  // one.
  const recordedId = useAppStore((state) =>
    isRecordingEndable(recordingSession(state)) ? state.queueRecordingAppointmentId : null,
  )
  const queue = useSelectedQueue()
  // Once the front desk has closed the visit, only the sessions lead back to its recording
  const isRecordedCardListed = queue.appointments.some(({ id }) => id === recordedId)
  const history = useSessionHistory()
  const filters = useSessionFilters(history.sessions)

  // This return has to stay below the hooks: React needs the same hooks on each render, and they
  // hold the lists' data during a collapse.
  if (isCollapsed) return <div className="flex-1" />
  const panel = 'flex min-h-0 flex-1 flex-col gap-2 pt-2.5'
  return (
    <Tabs
      value={tab}
      onValueChange={(value) => useAppStore.getState().setSidebarActiveTab(value as SidebarTab)}
      className="flex min-h-0 flex-1 flex-col"
    >
      <TabsList aria-label="Lists" className="shrink-0 px-3 *:flex-1 *:justify-center">
        <TabsTrigger value="my_queue">
          Queue
          {queueCount !== null && queueCount > 0 && (
            <span className="h-5 min-w-5 rounded-full bg-primary px-1 text-xs leading-5 text-primary-foreground tabular-nums">
              {queueCount}
            </span>
          )}
        </TabsTrigger>
        <TabsTrigger value="past_sessions" disabled={isRecordedCardListed && tab !== 'past_sessions'}>
          Sessions
        </TabsTrigger>
      </TabsList>
      <TabsContent value="my_queue" tabIndex={-1} className={panel}>
        <QueueTab queue={queue} searchQuery={history.searchQuery} onSearch={history.setSearchQuery} />
      </TabsContent>
      <TabsContent value="past_sessions" tabIndex={-1} className={panel}>
        <SessionsTab history={history} filters={filters} />
      </TabsContent>
    </Tabs>
  )
}
