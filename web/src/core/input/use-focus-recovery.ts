import { useEffect } from 'react'

// Loaded on demand: the first screen doesn't need it
const load = () => import('./focus-recovery')

/** Call once in each window. See `focus-recovery.ts`. */
export function useFocusRecovery(): void {
  useEffect(() => {
    const started = load().then(({ startFocusRecovery }) => startFocusRecovery())
    return () => void started.then((stop) => stop())
  }, [])
}

export const focusMainContent = () => void load().then((recovery) => recovery.focusMainContent())
