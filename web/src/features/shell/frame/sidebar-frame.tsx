/*
 * Lays out the sidebar and the page for two kinds of screen. From the md breakpoint up, the
 * sidebar is a column with a draggable edge or a narrow rail; below it, a sheet over the page,
 * opened from a header bar. The width comes from useSidebarWidth, and the collapsed and sheet
 * flags from the shared sidebar store, so code elsewhere can close the sheet.
 */
import { PanelLeft } from 'lucide-react'
import type { CSSProperties, ReactNode } from 'react'
import { Button, cn } from '@/core/ui'
import { closeSidebarSheet, useIsSidebarCollapsed, useSidebarState } from './sidebar-state'
import { useRoomForAssistant } from './use-room-for-assistant'
import { MAX_WIDTH, MIN_WIDTH, useSidebarWidth } from './use-sidebar-width'

/** The sidebar beside the page. Both come in as elements, so dragging the width re-renders neither. */
export function SidebarFrame({ sidebar, children }: { sidebar: ReactNode; children: ReactNode }) {
  const { width, handle } = useSidebarWidth()
  // Always false on narrow screens, so the sheet has the full sidebar width even if the column was
  // collapsed.
  const isCollapsed = useIsSidebarCollapsed()
  const isSheetOpen = useSidebarState((state) => state.isSheetOpen)
  useRoomForAssistant()
  // A closed sheet is hidden by CSS only and stays mounted, so the sidebar keeps its state.
  // Backdrop and sheet share z-30, and the sheet is on top because it comes later. The drag handle
  // takes no room: its 7px are cancelled by margins of -6px and -1px.
  return (
    <>
      <header className="flex h-14 shrink-0 items-center gap-2 border-b bg-surface px-3 md:hidden">
        <Button
          variant="quiet"
          size="icon"
          aria-label="Toggle sidebar"
          onClick={() => useSidebarState.setState({ isSheetOpen: !isSheetOpen })}
        >
          <PanelLeft />
        </Button>
        <img src="/assets/nalvo-logo-desktop.svg" alt="logo" width={90} height={85} className="h-10" />
      </header>
      <div className="relative flex min-h-0 flex-1">
        {isSheetOpen && (
          <div
            aria-hidden
            className="absolute inset-0 z-30 bg-backdrop md:hidden"
            onClick={closeSidebarSheet}
          />
        )}
        <aside
          aria-label="Sidebar"
          style={{ '--sidebar-width': `${width}px` } as CSSProperties}
          className={cn(
            'flex shrink-0 flex-col border-r bg-surface max-md:absolute max-md:inset-y-0 max-md:z-30',
            isCollapsed ? 'w-13' : 'w-(--sidebar-width)',
            !isSheetOpen && 'max-md:hidden',
          )}
        >
          {sidebar}
        </aside>
        {!isCollapsed && (
          <div
            role="slider"
            aria-label="Sidebar width"
            aria-valuenow={width}
            aria-valuemin={MIN_WIDTH}
            aria-valuemax={MAX_WIDTH}
            tabIndex={0}
            {...handle}
            className="z-10 -mr-1.5 -ml-px w-[7px] shrink-0 cursor-col-resize border-l-2 border-transparent outline-none hover:border-primary focus-visible:border-primary active:border-primary max-md:hidden"
          />
        )}
        <main className="flex min-w-0 flex-1 flex-col overflow-auto">{children}</main>
      </div>
    </>
  )
}
