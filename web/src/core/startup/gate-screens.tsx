import { CloudAlert, LogIn, UserRoundX } from 'lucide-react'
import { useState } from 'react'
import { logout } from '../request'
import { useAppStore } from '../store'
import { Button } from '../ui/button'
import { FullPageNotice } from './full-page-notice'
import { OfflineScreen } from './offline-screen'
import { RetryScreen } from './retry-screen'

export function UnknownUserScreen({ onRetry }: { onRetry: () => Promise<unknown> }) {
  // The "session expired" warning is in the store, and no other page is mounted to show it.
  const warning = useAppStore((state) => (state.warningType === 'error' ? state.warningMessage : undefined))
  // The sign-out clears the store while this screen still shows.
  const [shown, setShown] = useState(warning)
  if (warning && warning !== shown) setShown(warning)
  return shown ? <SignedOutScreen message={shown} /> : <OfflineScreen onRetry={onRetry} />
}

export function SignedOutScreen({ message }: { message: string }) {
  return (
    <FullPageNotice icon={<UserRoundX />} title={message} text="The login page opens in a moment.">
      <Button onClick={() => void logout()}>
        <LogIn />
        Log in
      </Button>
    </FullPageNotice>
  )
}

/** Shown between the sign-out and the login page. It fades in late, so it is only seen when that is slow. */
export const LeavingScreen = () => (
  <div className="animate-fade-in [animation-delay:1s] [animation-fill-mode:backwards]">
    <SignedOutScreen message="You are signed out" />
  </div>
)

export function ConfigFailedScreen({ onRetry }: { onRetry: () => Promise<unknown> }) {
  return (
    <RetryScreen
      icon={<CloudAlert />}
      title="Your settings couldn't be loaded"
      text="NalvoScribe can't start without them. Check your connection and try again."
      retryLabel="Try again"
      retryingLabel="Trying again…"
      onRetry={onRetry}
    />
  )
}
