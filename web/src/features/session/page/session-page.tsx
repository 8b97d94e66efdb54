/*
 * Arranges the header, the workspace, the AI side panel and the dialogs around one id: the
 * route's, or else that of the recording session in the store. The recording is followed
 * separately from what is shown, since a past session may be on screen while another one records.
 * Local state holds which dialogs are open, and the header's callbacks change it.
 */
import { useEffect, useState } from 'react'
import { AnalyticsEvent, AnalyticsEventType } from '@/core/enums'
import { markSessionOnScreen, useAppStore, useSession } from '@/core/store'
import { telemetry } from '@/core/telemetry'
import { AskAiSidePanel } from '@/features/askai'
import { isRecordingEndable, useRecordingEvents } from '@/features/recording/engine'
import { MicrophoneSelector } from '@/features/recording/ui'
import type { UploadStep } from '../dialogs/upload-drafts'
import { SessionHeader } from '../header/session-header'
import { CreateSessionFailedDialog, EditDetailsDialog, preloadWhenIdle, UploadDialog } from '../on-demand'
import { SessionWorkspace } from '../workspace/session-workspace'
import { useArrival, useReadOnReturn } from './use-arrival'

/**
 * Created once for the module, so the header gets the same element on each render.
 */
const microphoneSelector = <MicrophoneSelector isMicrophoneSelectorEnabled />

/** The header, the workspace and their dialogs. `sessionId` is the route's id; the new-session route has none. */
export function SessionPage({ sessionId }: { sessionId?: string | undefined }) {
  useArrival(sessionId)
  const recordingId = useAppStore((state) => state.sessionV2Ongoing.recording_session_id)
  // Describes the recording session, not the one on screen. If the route shows 'a' while 'b' is
  // live, isLive is true and the header is told that another session is active.
  const isLive = useSession(recordingId, isRecordingEndable)
  const createError = useSession(recordingId, (session) =>
    session?.error?.code === 'create_session_failed' ? session.error : null,
  )
  // May be an empty string when there is neither a route id nor a recording session; the workspace
  // and the side panel are then left out.
  const shownId = sessionId ?? recordingId
  const [isEditing, setIsEditing] = useState(false)
  // Once opened, the dialog stays mounted: it keeps the picked file and the pasted text while it is closed.
  const [upload, setUpload] = useState<{ step: UploadStep; isOpen: boolean } | null>(null)

  useReadOnReturn(shownId)
  // Whatever this call returns serves as the effect's cleanup, before another id is marked and on
  // unmount.
  useEffect(() => markSessionOnScreen(shownId), [shownId])
  // The function it returns becomes the cleanup, so leaving the page early cancels a preload that
  // is still waiting.
  useEffect(preloadWhenIdle, [])
  const recordingEvents = useRecordingEvents()
  // Depends on the recording being live, so the events stay registered even while the page shows
  // another session. They are removed when the recording stops being live or the page unmounts.
  useEffect(() => {
    if (!isLive) return undefined
    recordingEvents.register()
    return recordingEvents.unregister
  }, [isLive, recordingEvents])

  const addTranscript = () => {
    // Sets the step along with the open flag, because closing changes only the flag and the step
    // of the last visit would otherwise remain.
    setUpload({ step: 'transcript', isOpen: true })
    telemetry.track({ name: AnalyticsEvent.SCRIBEWEB_HOME_CLICKS, type: AnalyticsEventType.ADD_TRANSCRIPT })
  }

  // The key gives each session a workspace with fresh local state. A failed creation is reported
  // only on the route without an id, since a past session has nothing to do with it.
  return (
    <div className="flex min-h-0 flex-1">
      <div className="flex min-w-0 flex-1 flex-col">
        <SessionHeader
          sessionId={shownId}
          isPastSession={Boolean(sessionId)}
          isAnotherSessionActive={isLive && shownId !== recordingId}
          microphoneSelector={microphoneSelector}
          onEditPreferences={() => setIsEditing(true)}
          onUploadVoice={() => setUpload({ step: 'voice', isOpen: true })}
          onAddTranscript={addTranscript}
        />
        {shownId && <SessionWorkspace key={shownId} sessionId={shownId} />}
      </div>
      {shownId && <AskAiSidePanel sessionId={shownId} />}
      {isEditing && <EditDetailsDialog open onOpenChange={setIsEditing} sessionID={shownId} />}
      {upload && (
        <UploadDialog
          open={upload.isOpen}
          onOpenChange={(isOpen) => setUpload((current) => current && { ...current, isOpen })}
          initialStep={upload.step}
          sessionId={shownId}
        />
      )}
      {createError && !sessionId && <CreateSessionFailedDialog error={createError} />}
    </div>
  )
}
