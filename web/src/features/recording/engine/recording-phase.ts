import { isRecordingEndable, type SessionContent } from '@/core/store'

export { isRecordingEndable }

/** Whether a session is recorded or finished here just now. What the service says of it is older. */
export const isSessionBusy = (session: SessionContent | null | undefined): boolean =>
  isRecordingEndable(session) || session?.phase === 'processing'
