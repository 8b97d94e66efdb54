import type { SessionContent } from './session-types'

/** A recording that reaches its length limit waits for the doctor to decide whether to continue. */
const isAtLimit = ({ phase, error }: SessionContent) =>
  phase === 'error' && error?.code === 'chunk_limit_reached'

/** Whether the session has a recording in progress that can be ended. */
export const isRecordingEndable = (session: SessionContent | null | undefined): boolean =>
  !!session && (session.phase === 'recording' || session.phase === 'paused' || isAtLimit(session))

/** Opened from the history, but not ended there: another computer may still be recording it. */
export const mayRecordElsewhere = (session: SessionContent | undefined): boolean =>
  session?.phase === 'output' && session.user_status === 'recording_started'

/** The service refused to create this session, so it only has its local id. */
export const wasNeverCreated = (session: SessionContent | undefined): boolean =>
  session?.error?.code === 'create_session_failed' && !session.created_at

/** Whether the doctor has put nothing into the session that waits to be recorded. True also if there is none. */
export const isBlankSession = (session: SessionContent | undefined): boolean =>
  !session ||
  (session.phase === 'idle' &&
    !session.patient_details &&
    !session.ui.patient_being_linked &&
    !session.documents.length &&
    !session.ui.save_status_by_doc['context'] &&
    !session.context.some(({ content }) => content?.trim()) &&
    // Linked past sessions and attachments
    !Object.values(session.session_context).some((links) => Array.isArray(links) && links.length > 0))

/** The same for a session that may have a patient. */
export const isUnwrittenSession = (session: SessionContent | undefined): boolean =>
  isBlankSession(session && { ...session, patient_details: null })
