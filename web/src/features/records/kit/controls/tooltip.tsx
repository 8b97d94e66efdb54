import { useEffect, useRef, useState, type CSSProperties, type PointerEvent, type ReactNode } from 'react'
import { createPortal } from 'react-dom'
import { cn, TooltipContent, TooltipRoot, TooltipTrigger } from '@/core/ui'

interface TooltipProps {
  /** Only text content shows a tooltip. */
  content: ReactNode
  /** False around a child that is focusable itself. */
  focusable?: boolean
  children: ReactNode
}

/** A one-line tooltip while the pointer rests on the child. */
export function Tooltip({ content, focusable = true, children }: TooltipProps) {
  return (
    <TooltipRoot disableHoverableContent>
      {/* Preventing the default keeps the focus from opening the tip. */}
      <TooltipTrigger tabIndex={focusable ? 0 : undefined} onFocus={(event) => event.preventDefault()}>
        <span className="inline-flex">{children}</span>
      </TooltipTrigger>
      {typeof content === 'string' && content && (
        <TooltipContent data-mr-portal side="bottom" sideOffset={5} className="max-w-60 whitespace-nowrap">
          <span className="block truncate">{content}</span>
        </TooltipContent>
      )}
    </TooltipRoot>
  )
}

const DELAY_MS = 300
const HALF_WIDTH = 130
const EDGE = 8
const GAP = 10
const ROOM_NEEDED = 72

/** Centred on the text but inside the window; the arrow keeps pointing at the text. */
export function placeTip({ left, width, top, bottom }: Pick<DOMRect, 'left' | 'width' | 'top' | 'bottom'>) {
  const centre = left + width / 2
  const x = Math.max(EDGE + HALF_WIDTH, Math.min(centre, window.innerWidth - EDGE - HALF_WIDTH))
  const isBelow = window.innerHeight - bottom >= ROOM_NEEDED
  const style: CSSProperties = isBelow
    ? { left: x, top: bottom + GAP }
    : { left: x, bottom: window.innerHeight - top + GAP }
  return { style, isBelow, arrowOffset: centre - x }
}

interface TruncatedTextProps {
  text: string
  className?: string
  /** Shown in place of the text, such as the text with a highlighted match. */
  children?: ReactNode
}

/**
 * One line, with the whole text as a tooltip when it is truncated. Light enough for every row of a long list.
 */
export function TruncatedText({ text, className, children }: TruncatedTextProps) {
  const [tip, setTip] = useState<ReturnType<typeof placeTip> | null>(null)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)

  function showSoon({ currentTarget: line }: PointerEvent) {
    clearTimeout(timer.current)
    timer.current = setTimeout(() => {
      if (line.scrollWidth > line.clientWidth) setTip(placeTip(line.getBoundingClientRect()))
    }, DELAY_MS)
  }
  function hide() {
    clearTimeout(timer.current)
    setTip(null)
  }
  useEffect(() => () => clearTimeout(timer.current), [])
  useEffect(() => {
    if (!tip) return undefined
    const onScroll = () => setTip(null)
    window.addEventListener('scroll', onScroll, true)
    return () => window.removeEventListener('scroll', onScroll, true)
  }, [tip])

  return (
    <span
      className={cn('block min-w-0 truncate', className)}
      onPointerEnter={showSoon}
      onPointerLeave={hide}
      onPointerDown={hide}
    >
      {children ?? text}
      {tip &&
        createPortal(
          <span
            data-mr-portal
            role="tooltip"
            style={tip.style}
            className="pointer-events-none fixed z-60 w-max max-w-65 -translate-x-1/2 rounded-sm bg-ink px-2 py-1 text-xs text-canvas"
          >
            {text}
            <span
              className={cn(
                'absolute size-2 -translate-x-1/2 rotate-45 bg-ink',
                tip.isBelow ? '-top-1' : '-bottom-1',
              )}
              style={{ left: `clamp(12px, 50% + ${tip.arrowOffset}px, 100% - 12px)` }}
            />
          </span>,
          document.body,
        )}
    </span>
  )
}
