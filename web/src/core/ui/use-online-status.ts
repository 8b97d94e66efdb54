/*
 * Follows the browser's online state as an external store and logs each change event before React
 * is told to read the state again.
 */
import { useSyncExternalStore } from 'react'
import { telemetry } from '../telemetry'

/**
 * Counts as online where there is no `navigator`.
 */
const isOnline = () => globalThis.navigator?.onLine ?? true

/**
 * Defined outside the hook so that its identity is stable; a new function on each render would
 * make React subscribe again.
 */
function subscribe(changed: () => void) {
  const update = () => {
    telemetry.log({
      name: 'network_status_change',
      properties: { status: isOnline() ? 'online' : 'offline' },
    })
    changed()
  }
  window.addEventListener('online', update)
  window.addEventListener('offline', update)
  return () => {
    window.removeEventListener('online', update)
    window.removeEventListener('offline', update)
  }
}

/** Whether the browser reports that it is online. */
export const useOnlineStatus = (): boolean => useSyncExternalStore(subscribe, isOnline, () => true)
