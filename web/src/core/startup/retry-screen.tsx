/*
 * Offers a retry and a logout while something needed is missing. The button and an effect both
 * lead to `retry`, which allows one attempt at a time. A successful attempt changes nothing here,
 * so the parent has to replace this screen.
 */
import { LogOut, RefreshCw } from 'lucide-react'
import { useEffect, useRef, useState, type ReactNode } from 'react'
import { logout } from '../request'
import { Button } from '../ui/button'
import { cn } from '../ui/cn'
import { useLatest } from '../ui/use-latest'
import { useOnlineStatus } from '../ui/use-online-status'
import { FullPageNotice } from './full-page-notice'

interface RetryScreenProps {
  icon: ReactNode
  title: string
  text: string
  retryLabel: string
  retryingLabel: string
  onRetry: () => Promise<unknown>
}

/** Replaces the application while something it needs can't be loaded, and retries automatically once online. */
export function RetryScreen({ icon, title, text, retryLabel, retryingLabel, onRetry }: RetryScreenProps) {
  const online = useOnlineStatus()
  // The ref changes at once, whereas `retrying` changes with the next render, so a second call in
  // between is still turned away.
  const running = useRef(false)
  const [retrying, setRetrying] = useState(false)

  const retry = async () => {
    if (running.current) return
    running.current = true
    setRetrying(true)
    try {
      await onRetry()
    } catch {
      // The screen stays, so the user can retry again.
    } finally {
      running.current = false
      setRetrying(false)
    }
  }

  // Going through the ref keeps `retry`, which is new on each render, out of the dependencies.
  // Otherwise a failed attempt would re-render and start the next one. The effect also runs on
  // mount, so an online page retries immediately.
  const latestRetry = useLatest(retry)
  useEffect(() => {
    if (online) void latestRetry.current()
  }, [online, latestRetry])

  return (
    <FullPageNotice icon={icon} title={title} text={text}>
      <Button disabled={retrying} aria-busy={retrying} onClick={() => void retry()}>
        <RefreshCw className={cn(retrying && 'animate-spin')} />
        {retrying ? retryingLabel : retryLabel}
      </Button>
      <Button variant="outline" onClick={() => void logout()}>
        <LogOut />
        Logout
      </Button>
    </FullPageNotice>
  )
}
