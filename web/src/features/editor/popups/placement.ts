const GAP = 4
const VIEWPORT_MARGIN = 8

interface Size {
  width: number
  height: number
}

/** Below the anchor, or above it when it does not fit below and there is more room above. */
export function placePopup(
  anchor: Pick<DOMRect, 'top' | 'bottom' | 'left' | 'right'>,
  popup: Size,
  viewport: Size,
  align: 'left' | 'right',
) {
  const below = viewport.height - anchor.bottom - GAP - VIEWPORT_MARGIN
  const above = anchor.top - GAP - VIEWPORT_MARGIN
  const upward = popup.height > below && above > below
  const room = upward ? above : below
  const left = align === 'right' ? anchor.right - popup.width : anchor.left
  return {
    top: upward ? undefined : anchor.bottom + GAP,
    bottom: upward ? viewport.height - anchor.top + GAP : undefined,
    left: Math.max(VIEWPORT_MARGIN, Math.min(left, viewport.width - VIEWPORT_MARGIN - popup.width)),
    maxHeight: popup.height > room ? Math.max(0, room) : undefined,
  }
}
