import { renderHook } from '@testing-library/react'
import { beforeEach, expect, it, vi } from 'vitest'
import { recordingSessionId, sessionOf, useAppStore, type SessionContent } from '@/core/store'
import { startRecording } from '@/features/recording/engine'
import { standInSdk } from '@/features/recording/engine/sdk.testing'
import { getPlatform } from '@/core/platform'
import { note, resetStore, setSession } from '../session.testing'
import { useErrorRecovery } from './use-error-recovery'

let sdk: ReturnType<typeof standInSdk>
vi.mock('@/features/recording/engine/sdk-provider', () => ({ getSDK: () => sdk }))

/**
 * The handlers look the session up in the store when they are called, so a test may change it
 * between two calls.
 */
const recovery = () => renderHook(() => useErrorRecovery('s1')).result.current
/**
 * Serves both as the state to set and as the state expected after a blocked click.
 */
const atLimit: Partial<SessionContent> = {
  phase: 'error',
  error: { code: 'chunk_limit_reached', message: '' },
}

beforeEach(() => {
  sdk = standInSdk()
  resetStore()
  // Rejects as a browser does without a network, so no test depends on a real request.
  vi.stubGlobal('fetch', () => Promise.reject(new TypeError('Failed to fetch')))
})

it('recommits a reopened session with the number of files that the service has', async () => {
  const data = { status: 'completed', audio_files_received: 7 }
  sdk.getSessionStatus.mockResolvedValue({ success: true, status_code: 200, data })
  // No uploaded chunks are given, as in a reopened session, so the number has to come from the
  // service.
  setSession({ phase: 'output', transcript: [note('t', { status: 'failure', content: '' })] })
  await recovery().handleRecommit()
  // Exactly one call, with the 7 files that the service reported as both sent and uploaded.
  expect(sdk.sessions.endSession.mock.calls).toEqual([
    [{ audio_files_sent: 7, audio_files_uploaded: 7 }, 's1'],
  ])
  expect(sessionOf('s1')).toMatchObject({ phase: 'output', ui: { transcript_loading: { raw: false } } })
})

it('completes the appointment of a recording that is sent on the second attempt', async () => {
  // The appointment id arrives with the session details, which are fetched after the session has
  // been ended.
  const data = { user_status: 'commit', status: 'processed', documents: [], additional_data: { a_id: 'a1' } }
  sdk.sessions.getSessionDetails.mockResolvedValue({ ok: true, status_code: 200, data })
  setSession({ phase: 'error', error: { code: 'upload_failed', message: '' }, uploaded_chunks: ['1.mp3'] })
  await recovery().handleTryAgain()
  expect(useAppStore.getState().completedQueueAppointments).toEqual(['a1'])
})

it('does not end a session whose number of files is unknown', async () => {
  // A failed status request makes the count null, and the session ends in phase `error` with its
  // loading flag cleared.
  sdk.getSessionStatus.mockResolvedValue({ success: false, error: { httpStatus: 503 } })
  setSession({ phase: 'output' })
  await recovery().handleRecommit()
  expect(sdk.sessions.endSession).not.toHaveBeenCalled()
  expect(sessionOf('s1')).toMatchObject({ phase: 'error', ui: { transcript_loading: { raw: false } } })
})

it('does not end a recording of another computer that has not sent any of it yet', async () => {
  // Here the count is known to be 0 and no copy is on this computer, so `recommit` stops at its
  // warning and changes neither the phase nor the error.
  sdk.getSessionStatus.mockResolvedValue({ success: true, data: { audio_files_received: 0 } })
  setSession({ phase: 'output', user_status: 'recording_started' })
  await recovery().handleRecommit()
  expect(sdk.sessions.endSession).not.toHaveBeenCalled()
  expect(sessionOf('s1')).toMatchObject({ phase: 'output', error: null })
})

it('allows a new session after a failed creation', async () => {
  setSession({ phase: 'error', error: { code: 'create_session_failed', message: '' } })
  // `tryAgain` drops a failed creation only if the recorder still holds that session's id.
  useAppStore.getState().setRecordingSessionId('s1')
  await recovery().handleTryAgain()
  expect([recordingSessionId(), sessionOf('s1')]).toEqual(['', undefined])
  expect(sdk.sessions.endSession).not.toHaveBeenCalled()
})

it('continues at the chunk limit only while this session has a running recorder', async () => {
  setSession({ ...atLimit, created_at: new Date().toISOString() })
  // Two clicks are blocked because the recorder holds another session. The third has the right id
  // but no recorder was started, so it is blocked as well.
  useAppStore.getState().setRecordingSessionId('another')
  recovery().handleContinueRecording()
  await recovery().handleEndRecording()
  useAppStore.getState().setRecordingSessionId('s1')
  recovery().handleContinueRecording()
  expect(sessionOf('s1')).toMatchObject(atLimit)
  expect(sdk.forceAllowMoreChunks).not.toHaveBeenCalled()

  // With permission granted, `startRecording` sets up a recorder for this session. The limit is
  // then put back on top of it, and the same click now resumes the recording.
  vi.spyOn(getPlatform().audioCapture, 'requestPermission').mockResolvedValue('granted')
  setSession({ phase: 'idle', error: null })
  await startRecording('s1')
  setSession(atLimit)
  recovery().handleContinueRecording()
  expect(sessionOf('s1')).toMatchObject({ phase: 'recording', error: null })
})
