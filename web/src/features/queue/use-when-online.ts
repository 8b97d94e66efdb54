import { useEffect, useEffectEvent } from 'react'

/** The program starts at login, often before the network is up: what failed then is tried again here. */
export function useWhenOnline(retry: () => void): void {
  const onOnline = useEffectEvent(retry)
  useEffect(() => {
    const listener = () => onOnline()
    window.addEventListener('online', listener)
    return () => window.removeEventListener('online', listener)
  }, [])
}
