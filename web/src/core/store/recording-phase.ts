import type { SessionContent } from './session-types'

/** A recording that reaches its length limit waits for the doctor to decide whether to continue. */
const isAtLimit = ({ phase, error }: SessionContent) =>
  phase === 'error' && error?.code === 'chunk_limit_reached'

/** Whether the session has a recording in progress that can be ended. */
export const isRecordingEndable = (session: SessionContent | null | undefined): boolean =>
  !!session && (session.phase === 'recording' || session.phase === 'paused' || isAtLimit(session))

/** The service refused to create this session, so it only has its local id. */
export const wasNeverCreated = (session: SessionContent | undefined): boolean =>
  session?.error?.code === 'create_session_failed' && !session.created_at
