import {
  useEffect,
  useEffectEvent,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  type ReactNode,
  type Ref,
  type RefObject,
} from 'react'
import { createPortal } from 'react-dom'
import { cn } from '@/core/ui'
import { placePopup } from './placement'
import { visibleBoundsOf } from './scroll-geometry'

const STABLE_MIN_WIDTH = 220

export interface AnchoredDropdownProps {
  anchorRef: RefObject<Element | null>
  open: boolean
  /** The window was resized, or the anchor has left the page. */
  onDismiss?: () => void
  className?: string
  align?: 'left' | 'right'
  width?: number
  /** As wide as the anchor, but at least 220 px, whatever it holds. */
  stableWidth?: boolean
  /** May be narrower than the anchor. */
  fitContent?: boolean
  children: ReactNode
  ref?: Ref<HTMLDivElement>
}

/** A panel that follows its anchor, rendered outside the editor so that no scroll container clips it. */
export function AnchoredDropdown({ open, ...props }: AnchoredDropdownProps) {
  return open ? <OpenDropdown {...props} /> : null
}

function OpenDropdown({
  anchorRef,
  onDismiss,
  className,
  align = 'left',
  width,
  stableWidth,
  fitContent,
  children,
  ref,
}: Omit<AnchoredDropdownProps, 'open'>) {
  const popupRef = useRef<HTMLDivElement>(null)
  useImperativeHandle(ref, () => popupRef.current!, [])

  // Writes styles directly, so that scrolling renders nothing
  const place = useEffectEvent(() => {
    const anchor = anchorRef.current
    const popup = popupRef.current
    if (!popup) return
    const { style } = popup
    if (!anchor?.isConnected) {
      style.visibility = 'hidden'
      return
    }
    const rect = anchor.getBoundingClientRect()
    const fixedWidth = width ?? (stableWidth ? Math.max(rect.width, STABLE_MIN_WIDTH) : undefined)
    style.width = px(fixedWidth)
    style.minWidth = px(fixedWidth === undefined && !fitContent ? rect.width : undefined)

    // Lifting the height limit to measure resets the scroll offsets inside
    const scrolled = [popup, ...popup.querySelectorAll('[data-option-rows]')].map(
      (box) => [box, box.scrollTop] as const,
    )
    style.maxHeight = ''
    const size = { width: popup.offsetWidth, height: popup.offsetHeight }
    const placement = placePopup(rect, size, { width: window.innerWidth, height: window.innerHeight }, align)
    for (const side of ['top', 'bottom', 'left', 'maxHeight'] as const) style[side] = px(placement[side])
    for (const [box, scrollTop] of scrolled) box.scrollTop = scrollTop

    const visible = visibleBoundsOf(anchor)
    style.visibility = rect.bottom < visible.top || rect.top > visible.bottom ? 'hidden' : ''
  })
  const dismiss = useEffectEvent(() => onDismiss?.())

  useLayoutEffect(() => place())

  useEffect(() => {
    // An anchor that mounted together with the popup had no element during the layout effect
    place()
    const onResize = () => dismiss()
    const onScroll = ({ target }: Event) => {
      if (target instanceof Node && popupRef.current?.contains(target)) return
      if (anchorRef.current?.isConnected) place()
      else dismiss()
    }
    window.addEventListener('scroll', onScroll, true)
    window.addEventListener('resize', onResize)
    return () => {
      window.removeEventListener('scroll', onScroll, true)
      window.removeEventListener('resize', onResize)
    }
  }, [anchorRef])

  return createPortal(
    <div
      ref={popupRef}
      data-editor-popup
      data-no-print
      className={cn(
        'pointer-events-auto fixed z-60 w-max max-w-[calc(100vw-16px)] overflow-y-auto overscroll-contain',
        'rounded-lg border bg-raised text-sm text-ink shadow-overlay',
        className,
      )}
    >
      {children}
    </div>,
    document.body,
  )
}

const px = (pixels?: number) => (pixels === undefined ? '' : `${pixels}px`)
