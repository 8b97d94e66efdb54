import { useAppStore } from '@/core/store'
import { isRecordingLive } from './live-recording'
import { isSigningOut, logout } from './sign-out'
import { refreshHitNetworkError, refreshUserToken } from './token-refresh'

const SIGN_OUT_AFTER_MS = 2500
const EXPIRED = 'Your session has expired. Please log in again.'

let scheduled = false

type Hold = () => boolean | Promise<boolean>
const holds: Hold[] = []

/** `hold` is called just before an expired login is signed out. If it returns true, the doctor has to log out. */
export function addExpiredSignOutHold(hold: Hold): void {
  holds.push(hold)
}

/**
 * The login is no longer valid: tells the doctor why and signs out shortly after. A live recording prevents that, even
 * one that starts during the delay.
 */
export function handleAuthDead(message = EXPIRED): void {
  if (refreshHitNetworkError() || isRecordingLive() || scheduled || isSigningOut()) return
  scheduled = true
  useAppStore.getState().setWarningInfo({ message, type: 'error', screen: 'recording' })
  setTimeout(() => void signOutUnlessRecording(message), SIGN_OUT_AFTER_MS)
}

const CONFIRMED_MS = 60_000
let confirmedAt = -Infinity

/** A 403 may refuse only one patient or session. It ends the login if the account refuses to renew that too. */
export async function handleForbidden(): Promise<void> {
  if (performance.now() - confirmedAt < CONFIRMED_MS) return
  if (await refreshUserToken()) confirmedAt = performance.now()
  else handleAuthDead()
}

async function signOutUnlessRecording(message: string): Promise<void> {
  try {
    let isHeld = false
    // Every hold is asked, since each tells the doctor what would be lost.
    for (const hold of holds) if (!isRecordingLive() && (await hold())) isHeld = true
    if (isRecordingLive()) {
      const { warningMessage, clearWarningInfo } = useAppStore.getState()
      if (warningMessage === message) clearWarningInfo()
    } else if (!isHeld) {
      await logout()
    }
  } catch (error) {
    console.error('Auth-dead logout failed:', error)
  } finally {
    scheduled = false
  }
}
