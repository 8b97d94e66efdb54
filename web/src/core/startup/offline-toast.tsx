/*
 * Mirrors the online status in a single toast and renders nothing itself.
 */
import { useEffect } from 'react'
import * as toast from '../ui/toast'
import { useOnlineStatus } from '../ui/use-online-status'

/**
 * Showing and dismissing must use the same id, or the toast would outlast the outage.
 */
const id = 'offline-indicator'

/** Shows a persistent toast while the page is offline. */
export function OfflineToast() {
  const online = useOnlineStatus()
  useEffect(() => {
    if (online) toast.dismiss(id)
    else
      toast.warning("You're offline", {
        id,
        description: 'Changes will sync when you reconnect.',
        untilDismissed: true,
      })
  }, [online])
  return null
}
