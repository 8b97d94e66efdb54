/*
 * Retries the appointment unlinks that were still pending when an earlier page went away. It waits
 * for both a known user and a realtime login.
 */
import { useEffect } from 'react'
import { onFirebaseAuthChange } from '@/core/realtime'
import { useAppStore } from '@/core/store'
import { unlinkSessionFromAppointment } from '@/features/recording/engine'
import { pendingUnlinksForUser, removePendingUnlink } from './pending-session-unlinks'

/** Runs once per page load, as soon as the appointments can be written. */
let replayed = false

export function usePendingUnlinkReplay(): void {
  const oid = useAppStore((state) => state.loggedInUserDetails?.oid ?? '')
  useEffect(() => {
    if (!oid) return undefined
    return onFirebaseAuthChange((user) => {
      if (!user || replayed) return
      // Set before the loop, so a repeated login event or a remount can't start a second run.
      replayed = true
      // The unlinks run side by side. One that fails or resolves to false stays pending for a
      // later page load.
      for (const { appointmentId, sessionId } of pendingUnlinksForUser(oid))
        unlinkSessionFromAppointment(appointmentId, sessionId, true).then(
          (unlinked) => {
            if (unlinked) removePendingUnlink(sessionId)
          },
          (error: unknown) => console.error('Failed to replay appointment unlink:', error),
        )
    })
  }, [oid])
}
