import { AudioQualityBadge, RecordingDurationButton } from '@/features/recording/ui'

/** What is known of a finished session's recording. */
export const SessionAudio = ({ sessionId }: { sessionId: string }) => (
  <div className="flex items-center gap-3">
    <AudioQualityBadge sessionId={sessionId} />
    <RecordingDurationButton sessionID={sessionId} />
  </div>
)
