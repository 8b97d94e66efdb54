/*
 * Keeps a width that changes by dragging or with the arrow keys, and holds it in session storage.
 * A drag shows widths in between once per frame and stores just the one at release, while a key
 * press stores its step at once. The ref holds the clean-up of the running drag, so that a
 * release, a second press and an unmount can all end it.
 */
import { useEffect, useRef, useState, type KeyboardEvent, type MouseEvent } from 'react'
import { getStorage } from '@/core/platform'

export const MIN_WIDTH = 220
export const MAX_WIDTH = 480
const DEFAULT_WIDTH = 256
const KEY = 'sidebar-width'
const STEP_BY_KEY: Record<string, number> = { ArrowLeft: -16, ArrowRight: 16 }

const clamp = (width: number) => Math.min(MAX_WIDTH, Math.max(MIN_WIDTH, Math.round(width)))

function storedWidth(): number {
  const width = parseInt(getStorage().session.get(KEY) ?? '', 10)
  // Nothing stored parses to NaN and gives 256, while a stored 900 becomes 480.
  return Number.isNaN(width) ? DEFAULT_WIDTH : clamp(width)
}

/** The sidebar's width, and the handlers of the element that drags it. */
export function useSidebarWidth() {
  const [width, setWidth] = useState(storedWidth)
  const endDrag = useRef(() => {})
  useEffect(() => () => endDrag.current(), [])

  const keep = (chosen: number) => {
    setWidth(chosen)
    getStorage().session.set(KEY, String(chosen))
  }

  const onMouseDown = (start: MouseEvent) => {
    if (start.button !== 0) return
    start.preventDefault()
    endDrag.current()
    // Pressed at x 250 with width 256, a pointer at 300 gives 306.
    const widthAt = ({ clientX }: { clientX: number }) => clamp(width + clientX - start.clientX)
    const { style } = document.body
    const before = { cursor: style.cursor, userSelect: style.userSelect }
    let frame = 0
    const move = (event: globalThis.MouseEvent) => {
      cancelAnimationFrame(frame)
      frame = requestAnimationFrame(() => setWidth(widthAt(event)))
    }
    const release = (event: globalThis.MouseEvent) => {
      // Cancels the waiting frame, which could otherwise put an older width over the final one.
      endDrag.current()
      keep(widthAt(event))
    }
    Object.assign(style, { cursor: 'col-resize', userSelect: 'none' })
    window.addEventListener('mousemove', move)
    window.addEventListener('mouseup', release)
    endDrag.current = () => {
      endDrag.current = () => {}
      cancelAnimationFrame(frame)
      Object.assign(style, before)
      window.removeEventListener('mousemove', move)
      window.removeEventListener('mouseup', release)
    }
  }

  const onKeyDown = ({ key }: KeyboardEvent) => {
    const step = STEP_BY_KEY[key]
    if (step) keep(clamp(width + step))
  }

  return { width, handle: { onMouseDown, onKeyDown } }
}
