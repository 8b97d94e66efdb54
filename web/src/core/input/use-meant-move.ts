import { useEffect, useRef } from 'react'

export const MEANT_MOVE_PX = 8

/**
 * For a list whose highlight follows both the pointer and the keys. Tells whether the pointer was moved on purpose since
 * the last key: a list also opens or scrolls under it, and a hand that lies on the mouse while the other one types "1" and
 * Tab must not choose "1½ tablets".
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

/**
 * For the current row of such a list. A row under the pointer may be cut off at the list's edge, and stays so: if the list
 * scrolled, a click on the way to another row would choose the one below.
 */
export function showCurrentRow(row: Element | null | undefined): void {
  if (row && !row.matches(':hover')) row.scrollIntoView({ block: 'nearest' })
}
