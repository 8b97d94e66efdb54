import { isRecordingEndable, type SessionContent } from '@/core/store'

export { isRecordingEndable }

/** Whether this page is recording or processing the session. Its state in the store is then newer than the server's. */
export const isSessionBusy = (session: SessionContent | null | undefined): boolean =>
  isRecordingEndable(session) || session?.phase === 'processing'

/** Whether the session was prepared, but no recording of it was ever started. */
export const waitsForRecording = (session: SessionContent | undefined): session is SessionContent =>
  session?.phase === 'idle' && ['', 'init'].includes(session.user_status)
