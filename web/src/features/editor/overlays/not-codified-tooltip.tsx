/*
 * Shows an explanation above a marked element once the pointer has stayed on it for 300 ms. The
 * container's listeners pass what is under the pointer to `moveTo`, which restarts the timer when
 * the anchor changes; the timer then stores the anchor's box, and the component renders only while
 * there is one. The box is measured once, so a scroll, press or key hides the tooltip.
 */
import { BookOpenCheck } from 'lucide-react'
import { useEffect, useState, type RefObject } from 'react'
import { createPortal } from 'react-dom'

const SHOW_AFTER_MS = 300
const WIDTH = 280
const MARGIN = 8

/**
 * `least` wins if the two limits cross: in a window narrower than 296 px, the tooltip's left edge
 * stays at 8.
 */
const clamp = (value: number, least: number, most: number) => Math.max(least, Math.min(most, value))

function anchorOf(target: EventTarget | null): Element | null {
  const marked = target instanceof Element ? target.closest('.not-codified, [data-not-codified]') : null
  return marked?.querySelector('.not-codified') ?? marked
}

/** Explains the highlight on a clinical term that has no code yet. */
export function NotCodifiedTooltip({ containerRef }: { containerRef: RefObject<HTMLElement | null> }) {
  const [anchorBox, setAnchorBox] = useState<DOMRect>()

  useEffect(() => {
    const container = containerRef.current!
    let anchor: Element | null = null
    let timer: ReturnType<typeof setTimeout> | undefined
    const moveTo = (next: Element | null) => {
      // Moving between the children of one anchor must not restart the delay.
      if (next === anchor) return
      anchor = next
      clearTimeout(timer)
      setAnchorBox(undefined)
      if (next)
        timer = setTimeout(
          () => next.isConnected && setAnchorBox(next.getBoundingClientRect()),
          SHOW_AFTER_MS,
        )
    }
    const hide = () => moveTo(null)

    const listening = new AbortController()
    // Scroll events of inner elements don't bubble, but the window still gets them while
    // capturing.
    const options = { capture: true, signal: listening.signal }
    container.addEventListener('mouseover', ({ target }) => moveTo(anchorOf(target)), options)
    // Leaving for another part of the same anchor keeps the tooltip. Outside the page
    // `relatedTarget` is null, which hides it.
    container.addEventListener(
      'mouseout',
      ({ relatedTarget }) => anchorOf(relatedTarget) === anchor || hide(),
      options,
    )
    container.addEventListener('pointerdown', hide, options)
    container.addEventListener('keydown', hide, options)
    window.addEventListener('scroll', hide, options)
    return () => {
      listening.abort()
      clearTimeout(timer)
    }
  }, [containerRef])

  if (!anchorBox) return null
  // With a window of 1000 px and an anchor at 900, 892 is cut to 712, and the arrow moves to 202
  // to stay below the anchor's start.
  const left = clamp(anchorBox.left - MARGIN, MARGIN, window.innerWidth - MARGIN - WIDTH)
  return createPortal(
    <div
      role="tooltip"
      className="pointer-events-none fixed z-70 animate-fade-in rounded-lg border bg-raised p-3 shadow-overlay"
      style={{ left, bottom: window.innerHeight - anchorBox.top + 10, width: WIDTH }}
    >
      <p className="flex items-center gap-2 font-medium">
        <span className="grid size-6 place-items-center rounded-sm bg-warning-soft text-warning-strong">
          <BookOpenCheck className="size-3.5" />
        </span>
        Match to a standard term
      </p>
      <p className="mt-1.5 text-xs text-ink-soft">
        Standard clinical terms ensure this entry is interpreted consistently and accurately reflected in
        reports and shared health records.
      </p>
      <span
        className="absolute -bottom-1.5 size-2.5 rotate-45 border-r border-b bg-raised"
        style={{ left: clamp(anchorBox.left + 14 - left, 12, 258) }}
      />
    </div>,
    document.body,
  )
}
