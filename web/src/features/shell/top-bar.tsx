import { Plus } from 'lucide-react'
import { useState } from 'react'
import { useLocation, useNavigate } from 'react-router'
import { AnalyticsEvent, AnalyticsEventType } from '@/core/enums'
import { useAppStore } from '@/core/store'
import { telemetry } from '@/core/telemetry'
import { Button, ButtonWrapper, Logo } from '@/core/ui'
import { isSessionBusy, useRecordingSession } from '@/features/recording/engine'
import { recordingSession } from './recording-session'

/** Leads to a new session, or back to the one that is recorded. */
export function TopBar() {
  const isBusy = useAppStore((state) => isSessionBusy(recordingSession(state)))
  const isElsewhere = useLocation().pathname !== '/new-session'
  return (
    <div className="flex h-12 shrink-0 items-center justify-between border-b bg-surface px-5">
      <Logo />
      {isBusy ? isElsewhere && <CurrentSessionButton /> : <NewSessionButton />}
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
  const begin = async () => {
    setIsCreating(true)
    telemetry.track({
      name: AnalyticsEvent.SCRIBEWEB_SIDEBAR_CLICKS,
      type: AnalyticsEventType.NEW_SESSION,
    })
    await createSession({ force: true })
    setIsCreating(false)
    void navigate('/new-session')
  }
  return (
    <ButtonWrapper variant="outline" size="sm" isLoading={isCreating} onClick={() => void begin()}>
      <Plus />
      New session
    </ButtonWrapper>
  )
}
