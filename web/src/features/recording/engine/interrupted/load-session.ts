/*
 * Opens a session for a page and, once it is known to exist, lets an interrupted recording of it
 * resume in the background.
 */
import { changeSession, sessionOf, useAppStore } from '@/core/store'
import { setTelemetrySession } from '@/core/telemetry'
import { resumeInterruptedRecording } from './interrupted-recordings'
import { hasPendingCancel } from './pending-cancels'
import { isRecentlyLoaded, readForPage } from '../session/session-loader'

/**
 * Loads an existing session into the store. False when the service doesn't have it, so the caller must show
 * another.
 */
export async function loadSession(sessionId: string): Promise<boolean> {
  if (hasPendingCancel(sessionId)) return false
  const exists = isRecentlyLoaded(sessionId) || (await load(sessionId))
  // Not awaited, since sending audio and waiting for notes may take long.
  if (exists) void resumeInterruptedRecording(sessionId)
  return exists
}

async function load(sessionId: string): Promise<boolean> {
  const store = useAppStore.getState()
  // A session whose details came earlier still counts as existing if this read fails, for example
  // offline. Without them, a failed read gives false too.
  const wasKnown = Boolean(sessionOf(sessionId)?.created_at)
  if (!wasKnown) {
    store.setSessionV2Content(sessionId, { phase: 'idle' })
    store.setSessionV2Ui(sessionId, { loading: true })
  }
  try {
    await readForPage(sessionId)
    setTelemetrySession(sessionId)
  } catch (error) {
    console.error('loadSession error:', error)
  }
  // Also reached after a failed read, so that the page doesn't stay in its loading state.
  changeSession(sessionId, ({ ui }) => ({ ui: { ...ui, loading: false, poll_status: 'idle' } }))
  return wasKnown || Boolean(sessionOf(sessionId)?.created_at)
}
