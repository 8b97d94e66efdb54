/*
 * Shows one item at a time on a sliding track, moved by a timer or by the buttons. Position and
 * animation flag form one state, so a jump changes both together. The cycle is slide, wait on the
 * copy for the slide to end, jump without animation, then switch animation back on. A single item
 * neither rotates nor shows controls.
 */
import { ChevronLeft, ChevronRight } from 'lucide-react'
import { useEffect, useState, type ReactNode } from 'react'
import { Button, cn } from '@/core/ui'

/**
 * Must match the `duration-500` class on the track: a shorter wait would cut the slide off with
 * the jump.
 */
const SLIDE_MS = 500

interface TestimonialCarouselProps<T> {
  items: readonly T[]
  renderItem: (item: T, index: number) => ReactNode
  /** 0 stops the rotation. */
  autoRotateMs?: number
  pauseOnHover?: boolean
  showControls?: boolean
  className?: string
}

/**
 * Loops seamlessly: the track has a copy of the opposite item at each end, and jumps back from there unseen.
 */
export function TestimonialCarousel<T>({
  items,
  renderItem,
  autoRotateMs = 5000,
  pauseOnHover = true,
  showControls = true,
  className,
}: TestimonialCarouselProps<T>) {
  const count = items.length
  // Positions count slides on the track, not items: 1 is the first item, 0 the copy of the last.
  const [{ position, isAnimated }, setTrack] = useState({ position: 1, isAnimated: true })
  const [isHovered, setIsHovered] = useState(false)
  // With three items, slides 0 to 4 show items 2, 0, 1, 2, 0.
  const itemAt = (slide: number) => (slide - 1 + count) % count
  const isOnCopy = position === 0 || position === count + 1
  const rotates = autoRotateMs > 0 && count > 1 && !(pauseOnHover && isHovered)

  useEffect(() => {
    if (!isAnimated) {
      // The jump must be painted before transitions are switched back on.
      let frame = requestAnimationFrame(() => {
        frame = requestAnimationFrame(() => setTrack({ position, isAnimated: true }))
      })
      return () => cancelAnimationFrame(frame)
    }
    if (!isOnCopy && !rotates) return undefined
    // From copy 0 the track jumps to `count`, from `count + 1` to 1. This runs even while
    // hovering, since a pause stops only the rotation and must not leave the track on a copy.
    const timer = isOnCopy
      ? setTimeout(setTrack, SLIDE_MS, { position: position === 0 ? count : 1, isAnimated: false })
      : setTimeout(setTrack, autoRotateMs, { position: position + 1, isAnimated })
    return () => clearTimeout(timer)
  }, [position, isAnimated, isOnCopy, rotates, autoRotateMs, count])

  function move(by: number) {
    // Ignoring clicks on a copy or during the jump keeps the position between 0 and `count + 1`.
    if (isAnimated && !isOnCopy) setTrack({ position: position + by, isAnimated })
  }

  if (!count) return null
  // Slides are as wide as the track and `gap-4` adds 16px, so position 2 moves the track by 200% +
  // 32px. The two lengths have to change together.
  return (
    <div className={cn('min-w-0', className)}>
      <div
        className="overflow-hidden"
        onPointerEnter={() => setIsHovered(true)}
        onPointerLeave={() => setIsHovered(false)}
      >
        <div
          className={cn('flex gap-4', isAnimated && 'transition-transform duration-500 ease-out')}
          style={{ transform: `translateX(calc(${-position} * (100% + 16px)))` }}
        >
          {Array.from({ length: count + 2 }, (_, slide) => (
            <div key={slide} aria-hidden={slide !== position} className="w-full shrink-0">
              {renderItem(items[itemAt(slide)]!, itemAt(slide))}
            </div>
          ))}
        </div>
      </div>
      {showControls && count > 1 && (
        <div data-repeats className="mt-3 flex items-center justify-center gap-2">
          <Button variant="quiet" size="icon-sm" aria-label="Previous" onClick={() => move(-1)}>
            <ChevronLeft />
          </Button>
          {items.map((_, index) => (
            <span
              key={index}
              aria-current={index === itemAt(position)}
              className="size-2 rounded-full bg-line aria-[current=true]:bg-primary"
            />
          ))}
          <Button variant="quiet" size="icon-sm" aria-label="Next" onClick={() => move(1)}>
            <ChevronRight />
          </Button>
        </div>
      )}
    </div>
  )
}
