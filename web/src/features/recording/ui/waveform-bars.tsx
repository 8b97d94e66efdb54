/*
 * Draws sound levels as a row of bars, with the latest at the right. React renders only the number
 * of bars; each batch of levels then sets height, visibility and opacity directly on the elements.
 * A change in that number subscribes again, so that the listener works with the current count.
 */
import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import { cn } from '@/core/ui'

type LevelListener = (levels: readonly number[]) => void

export interface WaveformBarsProps {
  /** Subscribes to levels from 0 to 1, the latest last, and returns the unsubscribe function. */
  subscribe: (listener: LevelListener) => () => void
  maxBars?: number
  maxHeightPx?: number
  /** As many bars as the container has room for. */
  fillWidth?: boolean
  /** Dots where there is no sound yet. */
  idleDots?: boolean
  className?: string
}

const BAR_PX = 2.5
const GAP_PX = 2
const IDLE_PX = 2

/** Levels arrive 15 times a second, so the bars are updated in place, without re-rendering. */
export function WaveformBars({
  subscribe,
  maxBars = 35,
  maxHeightPx = 32,
  fillWidth = false,
  idleDots = false,
  className,
}: WaveformBarsProps) {
  const container = useRef<HTMLDivElement>(null)
  // 0 until the container is measured, so a filled row starts without bars; the layout effect
  // corrects this before the first paint.
  const [fitting, setFitting] = useState(0)
  const count = fillWidth ? fitting : maxBars

  useLayoutEffect(() => {
    const element = container.current
    if (!fillWidth || !element) return undefined
    // The last bar needs no gap after it, so one gap is added to the width. For 100 px, 102 / 4.5
    // gives 22 bars, which take 97 px.
    const measure = () => setFitting(Math.floor((element.clientWidth + GAP_PX) / (BAR_PX + GAP_PX)))
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(element)
    return () => observer.disconnect()
  }, [fillWidth])

  useEffect(
    () =>
      subscribe((levels) => {
        const bars = Array.from(container.current?.children ?? []).slice(0, count) as HTMLElement[]
        // Aligns the ends of both lists. With 50 levels and 35 bars it is 15, which skips the
        // oldest; with 10 levels it is -25, so the first 25 bars find no level.
        const offset = levels.length - bars.length
        for (const [index, bar] of bars.entries()) {
          const level = levels[offset + index]
          const height = level === undefined ? IDLE_PX : Math.max(IDLE_PX, Math.min(1, level) * maxHeightPx)
          bar.style.height = `${height}px`
          bar.style.visibility = level === undefined && !idleDots ? 'hidden' : 'visible'
          bar.style.opacity = level === undefined && idleDots ? '0.3' : '1'
        }
      }),
    [subscribe, count, maxHeightPx, idleDots],
  )

  return (
    <div
      ref={container}
      aria-hidden
      className={cn('flex h-full w-full items-center justify-end overflow-hidden', className)}
      style={{ gap: GAP_PX }}
    >
      {Array.from({ length: count }, (_, index) => (
        <span
          key={index}
          className="shrink-0 rounded-full bg-current"
          style={{ width: BAR_PX, height: IDLE_PX }}
        />
      ))}
    </div>
  )
}
