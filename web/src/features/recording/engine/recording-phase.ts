import type { SessionContent } from '@/core/store'

/** Whether a session has a recording that an end would finish. At the chunk limit it only waits for the doctor. */
export function isRecordingEndable(session: SessionContent | null | undefined): boolean {
  if (!session) return false
  const { phase, error } = session
  return (
    phase === 'recording' ||
    phase === 'paused' ||
    (phase === 'error' && error?.code === 'chunk_limit_reached')
  )
}

/** Whether a session is recorded or finished here just now. What the service says of it is older. */
export const isSessionBusy = (session: SessionContent | null | undefined): boolean =>
  isRecordingEndable(session) || session?.phase === 'processing'
