import { useEffect, useState } from 'react'
import { MEANT_MOVE_PX } from './use-meant-move'

const REST_MS = 500

let last = { at: -Infinity, x: -Infinity, y: -Infinity }
const notePointer = ({ type, clientX: x, clientY: y }: MouseEvent) => {
  // A resting hand trembles
  if (type !== 'mousemove' || Math.hypot(x - last.x, y - last.y) >= MEANT_MOVE_PX)
    last = { at: performance.now(), x, y }
}
for (const type of ['mousemove', 'mousedown', 'mouseup', 'wheel'] as const)
  document.addEventListener(type, notePointer, { capture: true, passive: true })

/** Resolves once the pointer rests. What appears by itself moves the lines below it, and a click would hit another. */
export const pointerRest = () =>
  new Promise<void>((resolve) => {
    const check = () => {
      const wait = last.at + REST_MS - performance.now()
      if (wait > 0) setTimeout(check, wait)
      else resolve()
    }
    check()
  })

/** The value as it was when the pointer last rested. */
export function useAtRest<T>(value: T): T {
  const [settled, setSettled] = useState(value)
  useEffect(() => {
    let isWanted = true
    void pointerRest().then(() => isWanted && setSettled(value))
    return () => void (isWanted = false)
  }, [value])
  return settled
}
