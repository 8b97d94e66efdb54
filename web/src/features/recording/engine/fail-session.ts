/*
 * Puts a session into phase `error` together with its reason.
 */
import { changeSession, type SessionError } from '@/core/store'

export const failSession = (sessionId: string, error: SessionError) =>
  changeSession(sessionId, { phase: 'error', error })
