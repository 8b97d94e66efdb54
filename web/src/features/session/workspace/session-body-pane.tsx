/*
 * Lays out the body of one session: the tab panels, and the processing, error and loading states
 * around them. The flags are worked out in order, and loading comes last because it gives way to
 * the other two. Notes and streams stay mounted and are hidden while inactive, and so does the
 * Records tab once opened; the context and transcript panels exist only while their tab is active
 * and neither an error nor the skeleton is shown.
 */
import { useEffect, useState, type ReactNode } from 'react'
import { useAppStore } from '@/core/store'
import { cn, SessionBodySkeleton } from '@/core/ui'
import type { ErrorAction } from '@/features/editor/status'
import { showsError, useSessionPhaseFlags } from '@/features/recording/ui'
import {
  DocumentTabView,
  ProcessingPanel,
  RecordsTab,
  SessionContextTab,
  SessionErrorPanel,
  StreamTabView,
} from '../on-demand'
import { isProcessingTab, isStreamTab } from '../tabs/session-tab'
import type { SessionTabs } from '../tabs/use-session-tabs'
import { TranscriptTab } from '../transcript/transcript-tab'
import type { TabViews } from './use-save-on-tab-change'
import { WarningToast } from './warning-toast'
import './session-body-pane.css'

interface SessionBodyPaneProps {
  sessionId: string
  tabs: SessionTabs
  /**
   * Handles of the mounted views. The workspace creates the object once, and the note views and
   * the context tab fill it through their refs.
   */
  views: TabViews
  errorAction: ErrorAction | null
}

/** The active tab's view, and the session-wide states that are shown beside it or instead of it. */
export function SessionBodyPane({ sessionId, tabs, views, errorAction }: SessionBodyPaneProps) {
  // `streamTrigger` names one document. Only the view with that id receives its mode and the
  // others get null, so a manual request cannot start a run in another mounted note.
  const { activeTab, mountedDocIds, streamTrigger } = tabs
  const { phase, error, uiLoading } = useSessionPhaseFlags(sessionId)
  const isStreaming = isStreamTab(activeTab)
  const isProcessing = isProcessingTab(activeTab) && phase === 'processing'
  // A stream tab shows neither the session's error nor the skeleton, whatever the phase is.
  const hasError = !isStreaming && showsError({ phase, error }, activeTab)
  // With `uiLoading` true on a processing tab in phase `processing`, the processing panel is shown
  // and the skeleton is not.
  const isLoading = !isStreaming && !isProcessing && !hasError && uiLoading
  useRecordsFlag(activeTab === 'records')
  // Once opened it stays mounted, so that the doctor returns to the same record.
  const [wasRecordsOpened, setRecordsOpened] = useState(false)
  // Setting state during render is sound here because the condition turns false at once. React
  // renders again before it shows anything, so the panel is there on the first visit.
  if (activeTab === 'records' && !wasRecordsOpened) setRecordsOpened(true)

  // A note gets the error action only while it is active and no session error is shown, which
  // keeps the same button from appearing twice. The error panel is a narrow column if the active
  // tab is a mounted note, so that the note stays readable beside it, and otherwise takes the free
  // width.
  return (
    <div data-print-content className="relative isolate flex min-h-0 flex-1">
      {wasRecordsOpened && (
        <TabPanel isActive={activeTab === 'records' && !isLoading}>
          <RecordsTab sessionId={sessionId} />
        </TabPanel>
      )}
      {/* Not before the details have loaded: they say whether the session has a context document. */}
      {activeTab === 'context' && !hasError && !isLoading && (
        <TabPanel>
          <SessionContextTab ref={views.context} sessionId={sessionId} />
        </TabPanel>
      )}
      {tabs.activeStreamTabs.map((tab) => (
        <TabPanel key={tab.id} isActive={tab.id === activeTab} noteId={tabs.streamDocIds.get(tab.id) ?? ''}>
          <StreamTabView
            sessionId={sessionId}
            tab={tab}
            handles={views.notes}
            onStreamFinished={tabs.handleStreamFinished}
            onStreamDocumentId={tabs.handleStreamDocumentId}
          />
        </TabPanel>
      ))}
      {mountedDocIds.map((docId) => (
        <TabPanel key={docId} isActive={docId === activeTab} noteId={docId}>
          <DocumentTabView
            sessionId={sessionId}
            docId={docId}
            handles={views.notes}
            streamTrigger={streamTrigger?.docId === docId ? streamTrigger.mode : null}
            onStreamTriggerConsumed={tabs.clearStreamTrigger}
            errorAction={docId === activeTab && !hasError ? errorAction : null}
          />
        </TabPanel>
      ))}
      {activeTab === 'transcript' && !hasError && !isLoading && (
        <TabPanel>
          <TranscriptTab sessionId={sessionId} errorAction={errorAction} />
        </TabPanel>
      )}
      {isProcessing && <ProcessingPanel />}
      {hasError && (
        <div
          data-no-print
          className={cn(
            'flex flex-col overflow-y-auto',
            mountedDocIds.includes(activeTab) ? 'w-80 shrink-0 border-l' : 'flex-1',
          )}
        >
          <SessionErrorPanel sessionId={sessionId} action={errorAction} />
        </div>
      )}
      {isLoading && (
        <div data-no-print className="flex-1">
          <SessionBodySkeleton />
        </div>
      )}
      <WarningToast />
    </div>
  )
}

/** Inactive panels stay mounted, so that a note keeps streaming. Print finds a note by `data-note-id`. */
function TabPanel(props: { isActive?: boolean; noteId?: string; children: ReactNode }) {
  // `isActive` defaults to true for the panels that are mounted only while active. Below, `||
  // undefined` removes an attribute altogether: React would write a false `data-no-print` as the
  // text "false", and a selector on the attribute's presence would still match.
  const { isActive = true, noteId, children } = props
  return (
    <div
      role="tabpanel"
      hidden={!isActive}
      aria-hidden={!isActive || undefined}
      data-no-print={!isActive || undefined}
      data-note-id={noteId}
      className="flex min-h-0 min-w-0 flex-1 flex-col"
    >
      {children}
    </div>
  )
}

/** The sidebar makes room for the Records tab. */
function useRecordsFlag(isActive: boolean): void {
  // The cleanup also runs on unmount, so leaving the session from the Records tab does not leave
  // the flag set.
  useEffect(() => {
    const { setIsRecordsTabActive } = useAppStore.getState()
    setIsRecordsTabActive(isActive)
    return () => setIsRecordsTabActive(false)
  }, [isActive])
}
