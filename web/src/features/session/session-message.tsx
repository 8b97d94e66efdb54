/*
 * Shows the warning kept in the app store when it is meant for one of the session's screens, and
 * clears it after a delay or on Dismiss. Both ways call the same store action, which makes the
 * message disappear by emptying its source.
 */
import { CircleCheck, TriangleAlert, X } from 'lucide-react'
import { useEffect } from 'react'
import { useAppStore } from '@/core/store'
import { Button, cn } from '@/core/ui'

const SCREENS = ['start_session', 'recording', 'template', 'output_summary']
const CLOSES_AFTER_MS = 2000

const looks = {
  success: 'border-success-line bg-success-soft text-success-strong',
  warning: 'border-warning-line bg-warning-soft text-warning-strong',
  error: 'border-danger-line bg-danger-soft text-danger-strong',
}

/** The store's warning, as far as it concerns a session. It floats above the page and leaves by itself. */
export function SessionMessage() {
  const message = useAppStore((state) => state.warningMessage)
  const screen = useAppStore((state) => state.warningScreen) ?? ''
  // A warning without a screen, or for another one, isn't shown here. The text is the key, so a
  // different text mounts a new message with a full delay, while the same text again keeps the
  // running timer.
  return message && SCREENS.includes(screen) ? <Message key={message} text={message} /> : null
}

function Message({ text }: { text: string }) {
  const type = useAppStore((state) => state.warningType) ?? 'warning'
  const action = useAppStore((state) => state.warningAction)
  // Only a missing value falls back to 2000 ms; a 0 is kept and closes the message almost at once.
  const closesAfter = useAppStore((state) => state.warningAutoCloseMs) ?? CLOSES_AFTER_MS
  const close = useAppStore((state) => state.clearWarningInfo)

  useEffect(() => {
    const timer = setTimeout(close, closesAfter)
    // Without this, the timer of a message that was dismissed early could clear the one that
    // follows it.
    return () => clearTimeout(timer)
  }, [closesAfter, close])

  const Icon = type === 'success' ? CircleCheck : TriangleAlert
  return (
    <div className="pointer-events-none absolute inset-x-0 bottom-6 z-30 flex justify-center px-6">
      <div
        role={type === 'error' ? 'alert' : 'status'}
        className={cn(
          'pointer-events-auto flex max-w-xl items-center gap-3 rounded-lg border py-2 pr-2 pl-3 shadow-overlay',
          looks[type],
        )}
      >
        <Icon aria-hidden className="size-4 shrink-0" />
        <p className="font-medium">{text}</p>
        {action}
        <Button variant="quiet" size="icon-sm" aria-label="Dismiss" onClick={close}>
          <X />
        </Button>
      </div>
    </div>
  )
}
