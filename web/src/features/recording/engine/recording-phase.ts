import { isRecordingEndable, type SessionContent } from '@/core/store'

export { isRecordingEndable }

/** Whether this page is recording or processing the session. Its state in the store is then newer than the server's. */
export const isSessionBusy = (session: SessionContent | null | undefined): boolean =>
  isRecordingEndable(session) || session?.phase === 'processing'

/** Whether the session was prepared, but no recording of it was ever started. */
export const wasNeverRecorded = (session: SessionContent | undefined): session is SessionContent =>
  session?.phase === 'idle' && ['', 'init'].includes(session.user_status)

/** A session that was recorded stays "init" when the "recording_started" patch did not reach the service. */
export const isNotEnded = (userStatus: unknown) => userStatus === 'recording_started' || userStatus === 'init'
