import { useLayoutEffect, useMemo } from 'react'
import { useStore } from 'zustand'
import { createTabsController, type TabsController, type TabsState } from './tabs-controller'

export type SessionTabs = TabsState & TabsController

/** The tabs of a session's workspace. The actions keep their identity for as long as the session is shown. */
export function useSessionTabs(sessionId: string): SessionTabs {
  const controller = useMemo(() => createTabsController(sessionId), [sessionId])
  // Before the views' own effects, which may report a run that has already finished.
  useLayoutEffect(() => controller.follow(), [controller])
  return { ...useStore(controller.store), ...controller }
}
