import { useEffect } from 'react'
import { AnalyticsEvent } from '@/core/enums'
import { isBlankSession, recordingSession, useAppStore } from '@/core/store'
import { telemetry } from '@/core/telemetry'
import { EmptyQueueCard } from './empty-queue-card'
import { SessionPage } from './session-page'

/** The screen of both session routes. Without an id it shows the session that is about to be recorded. */
export function SessionScreen({ sessionId }: { sessionId?: string | undefined }) {
  useEffect(() => telemetry.track({ name: AnalyticsEvent.SCRIBEWEB_HOME }), [])
  const isQueueEmpty = useAppStore((state) => state.sidebarActiveTab === 'my_queue' && state.queueCount === 0)
  const isNewSessionBlank = useAppStore((state) => isBlankSession(recordingSession(state)))
  const hasDoctor = useAppStore((state) => Boolean(state.queueSelection.doctorId))

  // Others can empty the queue at any time, and must not take away what the doctor is working on
  if (isQueueEmpty && !sessionId && isNewSessionBlank)
    return <EmptyQueueCard variant={hasDoctor ? 'no_patients' : 'no_doctor_selected'} />
  return <SessionPage sessionId={sessionId} />
}
