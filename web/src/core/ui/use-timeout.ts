import { useEffect, useEffectEvent } from 'react'

/** Calls back once `isActive` has been true for `ms`, unless the component has unmounted. */
export function useTimeout(isActive: boolean, ms: number, onElapsed: () => void): void {
  const elapse = useEffectEvent(onElapsed)
  useEffect(() => {
    if (!isActive) return undefined
    const timer = setTimeout(() => elapse(), ms)
    return () => clearTimeout(timer)
  }, [isActive, ms])
}
