import { create } from 'zustand'
import { useMediaQuery } from '@/core/ui'

/** On wide screens the sidebar is a column or an icon rail; on narrow ones a sheet that is closed at first. */
export const useSidebarState = create(() => ({ isExpanded: true, isSheetOpen: false }))

export const setSidebarExpanded = (isExpanded: boolean) => useSidebarState.setState({ isExpanded })
export const closeSidebarSheet = () => useSidebarState.setState({ isSheetOpen: false })

/** Below Tailwind's `md` breakpoint. */
export const useIsNarrowScreen = () => useMediaQuery('(width < 48rem)')

export function useIsSidebarCollapsed(): boolean {
  const isExpanded = useSidebarState((state) => state.isExpanded)
  return !useIsNarrowScreen() && !isExpanded
}
