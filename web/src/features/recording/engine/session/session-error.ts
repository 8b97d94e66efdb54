import { changeSession, type SessionContent, type SessionError, type SessionErrorCode } from '@/core/store'

export const setSessionError = (sessionId: string, error: SessionError) =>
  changeSession(sessionId, { phase: 'error', error })

const SENDING_FAILED: (SessionErrorCode | undefined)[] = [
  'upload_failed',
  'retry_failed',
  'end_recording_failed',
  'end_session_failed',
]

/** Whether the service lacks audio of an ended recording, or was not told that it has ended. */
export const hasSendingFailed = ({ error }: SessionContent) => SENDING_FAILED.includes(error?.code)
