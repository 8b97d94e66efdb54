import { useEffect, useEffectEvent } from 'react'

/** The app starts at login, often before the network is up: whatever failed then is retried here. */
export function useWhenOnline(retry: () => void): void {
  const onOnline = useEffectEvent(retry)
  useEffect(() => {
    const listener = () => onOnline()
    window.addEventListener('online', listener)
    return () => window.removeEventListener('online', listener)
  }, [])
}
