import { useEffect, useRef } from 'react'
import type { WhatsAppAutoSendPrefs } from '@bridge/contract.ts'
import { fieldText } from '@common/outside-data.ts'
import { useDesktopSettings, useWhatsAppStatus } from '@/core/platform'
import { useAppStore } from '@/core/store'
import { isPermissionError, useFirebaseAuth, useToday } from '@/features/queue'
import { sendAutomatically } from './auto-sender'
import { watchCompletedAppointments } from './watch-completed'

/** Null until the host has responded, so that nothing is sent on a guess. */
function useAutoSendPrefs() {
  const desktopSettings = useDesktopSettings()
  const prefs = useRef<WhatsAppAutoSendPrefs | null>(null)
  useEffect(() => {
    desktopSettings.getWhatsAppAutoSendPrefs().then(
      (response) => (prefs.current ??= response),
      () => {},
    )
    return desktopSettings.onWhatsAppPrefsUpdated((updated) => (prefs.current = updated))
  }, [desktopSettings])
  return prefs
}

/** While WhatsApp is connected, sends the prescription of each appointment that is completed. Renders nothing. */
export function RxAutoSendWatcher() {
  const prefs = useAutoSendPrefs()
  const isConnected = useWhatsAppStatus().status === 'connected'
  const { isAuthenticated, forceReAuth } = useFirebaseAuth()
  const doctorOid = useAppStore((state) => fieldText(state.loggedInUserDetails?.oid))
  const workspaceId = useAppStore((state) => fieldText(state.loggedInUserDetails?.['b-id']))
  const dayStart = useToday()

  useEffect(() => {
    if (!isConnected || !isAuthenticated || !doctorOid || !workspaceId) return undefined
    let isClosed = false
    // At most once until the server responds: a permission error that outlasts a new sign-in must not loop.
    let mayReAuth = true
    async function reAuthenticate(): Promise<void> {
      if (!mayReAuth) return console.error('[RxAutoSend] re-authentication failed')
      mayReAuth = false
      await forceReAuth()
      if (!isClosed) stop = open()
    }
    const open = () =>
      watchCompletedAppointments({
        workspaceId,
        doctorOid,
        dayStart,
        onPrimed: () => (mayReAuth = true),
        onCandidate: (id) => void sendAutomatically(id, prefs.current),
        onError(error) {
          console.error('[RxAutoSend] listener error:', error)
          if (isPermissionError(error)) void reAuthenticate()
        },
      })
    let stop = open()
    return () => {
      isClosed = true
      stop()
    }
  }, [isConnected, isAuthenticated, doctorOid, workspaceId, dayStart, forceReAuth, prefs])

  return null
}
