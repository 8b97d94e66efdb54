/*
 * Sets a session's error phase and its error in one change.
 */
import { changeSession, type SessionError } from '@/core/store'

export const setSessionError = (sessionId: string, error: SessionError) =>
  changeSession(sessionId, { phase: 'error', error })
