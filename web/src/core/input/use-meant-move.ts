import { useEffect, useRef } from 'react'

export const MEANT_MOVE_PX = 8

/**
 * For a list whose highlight follows both the pointer and the keys. Tells whether the pointer was moved on purpose since
 * the last key: a list also opens or scrolls under it, and a resting hand trembles.
 */
export function useMeantMove(): () => boolean {
  const pointer = useRef<{ x: number; y: number }>(undefined)
  const atLastKey = useRef<{ x: number; y: number }>(undefined)
  useEffect(() => {
    const listening = new AbortController()
    const options = { capture: true, signal: listening.signal }
    const onMouseMove = ({ clientX: x, clientY: y }: MouseEvent) => {
      pointer.current = { x, y }
      atLastKey.current ??= pointer.current
    }
    window.addEventListener('mousemove', onMouseMove, options)
    window.addEventListener('keydown', () => void (atLastKey.current = pointer.current), options)
    return () => listening.abort()
  }, [])
  return () => {
    const [from, to] = [atLastKey.current, pointer.current]
    return !!from && !!to && Math.hypot(to.x - from.x, to.y - from.y) >= MEANT_MOVE_PX
  }
}

/** For the current row of such a list. A row under the pointer stays where it is, or a click would hit the next one. */
export function showCurrentRow(row: Element | null | undefined): void {
  if (row && !row.matches(':hover')) row.scrollIntoView({ block: 'nearest' })
}
