/*
 * Gives the shared retry screen its wording for an unreachable server. The attempts, including the
 * automatic one once online, are made there.
 */
import { WifiOff } from 'lucide-react'
import { RetryScreen } from './retry-screen'

export function OfflineScreen({ onRetry }: { onRetry: () => Promise<unknown> }) {
  return (
    <RetryScreen
      icon={<WifiOff />}
      title="You're offline"
      text="We can't reach the server right now. Check your connection and try again — your session is still active."
      retryLabel="Reconnect"
      retryingLabel="Reconnecting…"
      onRetry={onRetry}
    />
  )
}
