import type { SessionContent } from './session-types'

/** At the limit of its length a recording waits for the doctor to say whether it goes on. */
const isAtLimit = ({ phase, error }: SessionContent) =>
  phase === 'error' && error?.code === 'chunk_limit_reached'

/** Whether a session has a recording that an end would finish. */
export const isRecordingEndable = (session: SessionContent | null | undefined): boolean =>
  !!session && (session.phase === 'recording' || session.phase === 'paused' || isAtLimit(session))

/** The service refused to create this session, so it only has its local id. */
export const wasNeverCreated = (session: SessionContent | undefined): boolean =>
  session?.error?.code === 'create_session_failed' && !session.created_at
