/*
 * Assembles the screen of one session and holds what its parts share. `useSessionTabs` supplies
 * the tabs and their actions, which go to the tab bar, the body and the footer. The body fills
 * `views` with the handles of its mounted views, and note removal, saving and the footer receive
 * the same object. The footer mode is worked out once and decides both the footer and the button
 * of the error panels.
 */
import { memo, useEffect, useState } from 'react'
import { useSession } from '@/core/store'
import { AskAiTabBarButton } from '@/features/askai'
import { hasSuccessfulTranscript, registerWorkspace } from '@/features/note'
import { useSessionPhaseFlags } from '@/features/recording/ui'
import { AddNoteMenu, WorkspaceFooter } from '../on-demand'
import { NoteTabBar } from '../tabs/note-tab-bar'
import { useSessionTabs } from '../tabs/use-session-tabs'
import { SessionBodyPane } from './session-body-pane'
import { useErrorAction } from './use-error-action'
import { useNoteRemoval } from './use-note-removal'
import { useFooterMode } from './tab-state'
import { useSaveOnTabChange, type TabViews } from './use-save-on-tab-change'

/** The tab strip, the active tab's view and the footer of one session. */
export const SessionWorkspace = memo(function SessionWorkspace({ sessionId }: { sessionId: string }) {
  const tabs = useSessionTabs(sessionId)
  const { activeTab, streamAgUiRun, handleAddNote } = tabs
  // The initialiser runs once, so the map and the ref keep their identity while the workspace is
  // mounted. Views change them in place, which causes no render; a new object on each render would
  // lose the handles already stored.
  const [views] = useState<TabViews>(() => ({ notes: new Map(), context: { current: null } }))
  const { showAddButton, showConvertOption } = useSessionPhaseFlags(sessionId)
  const isTranscriptUsable = useSession(sessionId, (session) => hasSuccessfulTranscript(session?.transcript))
  const footerMode = useFooterMode(sessionId, activeTab)
  // `requestManualStream` is what the button calls, with the active note's id, when a note has to
  // be generated again.
  const errorAction = useErrorAction(sessionId, footerMode, activeTab, tabs.requestManualStream)
  // It stays mounted: a review or a publish must survive a change of tab.
  const [needsFooter, setNeedsFooter] = useState(false)
  // The footer is first mounted when a mode other than `none` appears. From then on it receives
  // `none` as a mode and is not unmounted.
  if (!needsFooter && footerMode !== 'none') setNeedsFooter(true)

  const removal = useNoteRemoval(tabs, views)
  useSaveOnTabChange(tabs.store, views)
  // The arrow hands the result of `registerWorkspace` to React as the effect's cleanup, so a
  // changed callback replaces the registration.
  useEffect(
    () => registerWorkspace(sessionId, { streamTemplate: streamAgUiRun, addBlankNote: handleAddNote }),
    [sessionId, streamAgUiRun, handleAddNote],
  )

  return (
    <div className="flex min-h-0 flex-1 flex-col bg-surface">
      <NoteTabBar
        tabs={tabs.tabs}
        activeTabId={activeTab}
        onTabChange={(tabId) => {
          // A manual request that no view has consumed yet is dropped when the doctor picks a tab,
          // before the change, so that it does not start a run later.
          tabs.clearStreamTrigger()
          tabs.setActiveTab(tabId)
        }}
        onRenameTab={(tabId, name) => void tabs.handleRenameTab(tabId, name)}
        onDeleteTab={removal.removeTab}
        showAddButton={showAddButton}
        trailing={<AskAiTabBarButton sessionId={sessionId} />}
        renderAddPopoverContent={(close) => (
          <AddNoteMenu
            sessionId={sessionId}
            tabs={tabs}
            close={close}
            showConvertOption={showConvertOption && isTranscriptUsable}
          />
        )}
      />
      <SessionBodyPane sessionId={sessionId} tabs={tabs} views={views} errorAction={errorAction} />
      {removal.dialog}
      {needsFooter && <WorkspaceFooter sessionId={sessionId} mode={footerMode} tabs={tabs} views={views} />}
    </div>
  )
})
