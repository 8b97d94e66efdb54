/*
 * Ties two setup toasts to conditions of the screen. Each has a fixed id, by which the effect's
 * cleanup dismisses it as soon as the condition ends or the screen is left.
 */
import { RefreshCw } from 'lucide-react'
import { useEffect, useEffectEvent } from 'react'
import { Button, toast } from '@/core/ui'

export function useFailedChecksWarning(isDue: boolean, onRetry: () => void): void {
  // The caller passes a new function on each render. As an effect event it stays out of the
  // dependencies, so rendering does not restart the timer or dismiss the toast.
  const retry = useEffectEvent(onRetry)
  useEffect(() => {
    if (!isDue) return undefined
    const id = 'onboarding-failed-checks'
    const timer = setTimeout(() => {
      toast.warning("Some checks didn't pass!", {
        id,
        untilDismissed: true,
        description: (
          <>
            <p>You can still continue — NalvoScribe will work, but some features may be limited.</p>
            <Button variant="outline" size="sm" className="mt-2" onClick={() => retry()}>
              <RefreshCw />
              Try again
            </Button>
          </>
        ),
      })
    }, 500)
    // Handles both phases: the timer if the toast is still to come, the toast if it is showing.
    return () => {
      clearTimeout(timer)
      toast.dismiss(id)
    }
  }, [isDue])
}

export function useMicBlockedWarning(isBlocked: boolean): void {
  useEffect(() => {
    if (!isBlocked) return undefined
    const id = 'onboarding-mic-blocked'
    toast.warning('Mic access blocked', {
      id,
      untilDismissed: true,
      description: "NalvoScribe can't record without microphone access.",
    })
    return () => toast.dismiss(id)
  }, [isBlocked])
}
