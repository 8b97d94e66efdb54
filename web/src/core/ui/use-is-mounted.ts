import { useCallback, useEffect, useRef } from 'react'

/** For checking, after an `await`, that the component that started the work is still on screen. */
export function useIsMounted(): () => boolean {
  const mounted = useRef(false)
  useEffect(() => {
    mounted.current = true
    return () => {
      mounted.current = false
    }
  }, [])
  return useCallback(() => mounted.current, [])
}
