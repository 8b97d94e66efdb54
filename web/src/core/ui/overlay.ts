/** Styles and animations shared by overlays. */
export const overlayMotion =
  'data-[state=open]:animate-overlay-in data-[state=delayed-open]:animate-overlay-in data-[state=closed]:animate-overlay-out'

/**
 * Has the same z-index as modalPanel, so document order decides, and a panel mounted later lies on
 * top.
 */
export const floatingPanel = `z-50 rounded-lg border bg-raised text-ink shadow-overlay outline-none ${overlayMotion}`

export const backdrop =
  'fixed inset-0 z-50 bg-backdrop data-[state=open]:animate-fade-in data-[state=closed]:animate-fade-out'

/**
 * The height limit and the flex column let a dialog's body scroll between its fixed header and
 * footer.
 */
export const modalPanel = [
  'fixed top-1/2 left-1/2 z-50 flex max-h-[calc(100dvh-2rem)] w-[calc(100vw-2rem)] flex-col rounded-xl border',
  'bg-raised text-ink shadow-overlay outline-none -translate-x-1/2 -translate-y-1/2',
  overlayMotion,
].join(' ')

/**
 * Positioned relative, so that check marks can be placed against the item's edge.
 */
export const menuItem = [
  'relative flex min-h-8 items-center gap-2 rounded-sm px-2 py-1.5 text-sm outline-none select-none',
  'aria-disabled:pointer-events-none aria-disabled:opacity-50',
  '[&_svg]:size-4 [&_svg]:shrink-0',
].join(' ')
