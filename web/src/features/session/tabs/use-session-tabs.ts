import { useLayoutEffect, useMemo } from 'react'
import { useStore } from 'zustand'
import { isStreamTab, type SessionTab } from './session-tab'
import { createTabsController, type TabsController, type TabsState } from './tabs-controller'

export type SessionTabs = TabsState & TabsController & { activeStreamTabs: SessionTab[] }

/**
 * The tabs of a session's workspace. The actions have a stable identity for as long as the session is shown.
 */
export function useSessionTabs(sessionId: string): SessionTabs {
  const controller = useMemo(() => createTabsController(sessionId), [sessionId])
  // Before the views' own effects, which may report a run that has already finished.
  useLayoutEffect(() => controller.follow(), [controller])
  const state = useStore(controller.store)
  return { ...state, ...controller, activeStreamTabs: state.pendingTabs.filter(({ id }) => isStreamTab(id)) }
}
