import { useLayoutEffect, type RefObject } from 'react'
import type { StoreApi } from 'zustand'
import type { NoteViewHandle } from '@/features/editor'
import type { ContextViewHandle } from '../context/session-context-tab'
import type { TabsState } from '../tabs/tabs-controller'

/** The handles of the mounted views. */
export interface TabViews {
  /** Note and stream views, by tab id. */
  notes: Map<string, NoteViewHandle>
  context: RefObject<ContextViewHandle | null>
}

/**
 * Saves the tab that is left, whoever changes it: the doctor, the end of processing or the assistant. It runs before
 * React renders the change, while the view is still mounted. A view writes only if something is unsaved.
 */
export function useSaveOnTabChange(tabs: StoreApi<TabsState>, views: TabViews): void {
  useLayoutEffect(
    () =>
      tabs.subscribe(({ activeTab }, { activeTab: left }) => {
        if (activeTab !== left)
          void (left === 'context' ? views.context.current : views.notes.get(left))?.save()
      }),
    [tabs, views],
  )
}
