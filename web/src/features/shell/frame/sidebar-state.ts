import { useSyncExternalStore } from 'react'
import { create } from 'zustand'

/** On wide screens the sidebar is a column or an icon rail; on narrow ones a sheet that is closed at first. */
export const useSidebarState = create(() => ({ isExpanded: true, isSheetOpen: false }))

export const setSidebarExpanded = (isExpanded: boolean) => useSidebarState.setState({ isExpanded })
export const closeSidebarSheet = () => useSidebarState.setState({ isSheetOpen: false })

/** Below Tailwind's `md` breakpoint. */
const narrowScreen = () => window.matchMedia('(width < 48rem)')

function followScreen(onChange: () => void): () => void {
  const query = narrowScreen()
  query.addEventListener('change', onChange)
  return () => query.removeEventListener('change', onChange)
}

export const useIsNarrowScreen = () => useSyncExternalStore(followScreen, () => narrowScreen().matches)

export function useIsSidebarCollapsed(): boolean {
  const isExpanded = useSidebarState((state) => state.isExpanded)
  return !useIsNarrowScreen() && !isExpanded
}
