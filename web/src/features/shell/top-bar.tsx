/*
 * Shows up to two buttons beside the logo, chosen from the recording session's state and the
 * current page. A busy session gets a way back unless its page is open, and a new session is
 * offered as long as no recording can still be ended. While a finished recording is being
 * processed on another page, both can therefore appear.
 */
import { Plus } from 'lucide-react'
import { useState } from 'react'
import { useLocation, useNavigate } from 'react-router'
import { AnalyticsEvent, AnalyticsEventType } from '@/core/enums'
import { recordingSession, useAppStore } from '@/core/store'
import { telemetry } from '@/core/telemetry'
import { Button, ButtonWrapper, Logo, singleClick } from '@/core/ui'
import { isRecordingEndable, isSessionBusy, useRecordingSession } from '@/features/recording/engine'

/** Leads to a new session, also while the last one is processed, and back to the one that is at work. */
export function TopBar() {
  const isBusy = useAppStore((state) => isSessionBusy(recordingSession(state)))
  const isLive = useAppStore((state) => isRecordingEndable(recordingSession(state)))
  const isElsewhere = useLocation().pathname !== '/new-session'
  return (
    <div className="flex h-12 shrink-0 items-center gap-2 border-b bg-surface px-5">
      <Logo className="mr-auto" />
      {isBusy && isElsewhere && <CurrentSessionButton />}
      {!isLive && <NewSessionButton />}
    </div>
  )
}

function CurrentSessionButton() {
  const navigate = useNavigate()
  return (
    <Button variant="outline" size="sm" onClick={() => void navigate('/new-session')}>
      <span aria-hidden className="size-2 rounded-full bg-recording" />
      Current session
    </Button>
  )
}

function NewSessionButton() {
  const navigate = useNavigate()
  const { createSession } = useRecordingSession()
  const [isCreating, setIsCreating] = useState(false)
  // An empty language list means that the preferences have not arrived; the button shows as
  // loading until they do.
  const preferencesKnown = useAppStore((state) => state.userLevelPreferences.input_languages.length > 0)
  const begin = async () => {
    setIsCreating(true)
    telemetry.track({
      name: AnalyticsEvent.SCRIBEWEB_SIDEBAR_CLICKS,
      type: AnalyticsEventType.NEW_SESSION,
    })
    useAppStore.getState().setAutoStartRecording(false)
    // The promise is kept rather than awaited at once, so that the page changes while the session
    // is still being created. Awaiting it after the navigation keeps the button loading until the
    // creation is done, which holds off a second one.
    const creation = createSession({ force: true })
    // The next patient need not wait for the service.
    void navigate('/new-session')
    await creation
    setIsCreating(false)
  }
  return (
    <ButtonWrapper
      variant="outline"
      size="sm"
      isLoading={isCreating || !preferencesKnown}
      onClick={singleClick(() => void begin())}
    >
      <Plus />
      New session
    </ButtonWrapper>
  )
}
