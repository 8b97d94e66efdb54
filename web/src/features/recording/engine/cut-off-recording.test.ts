/*
 * Starts the recovery that follows a crash, with a note that names 's1' as the recording cut off,
 * and checks that this session alone is ended and that the doctor is told on screen and by
 * notification.
 */
import { toast } from 'sonner'
import { expect, it, vi } from 'vitest'
import { getPlatform } from '@/core/platform'
import { resumeInterruptedRecordings } from '.'
import { standInSdk } from './sdk.testing'

const sdk = standInSdk()
// The factory runs before `sdk` has its value, so it may only read it inside the function.
vi.mock('./sdk-provider', () => ({ getSDK: () => sdk }))
vi.mock('@/core/realtime', () => ({ getFirestoreDb: () => Promise.reject(new Error('Offline')) }))
vi.mock('./recording-note', () => ({
  readRecordingNote: async () => ({ sessionId: 's1', safeSeconds: 74.2 }),
  clearRecordingNote: () => {},
}))

it('ends a recording that a crash cut off, even without a copy of its audio, and says where', async () => {
  const { blobStore, notifier } = getPlatform()
  vi.spyOn(blobStore, 'has').mockResolvedValue(false)
  const notify = vi.spyOn(notifier, 'show').mockResolvedValue()
  // The service reports both as started, but the note names only this one; the other may be
  // running elsewhere.
  const cutOff = { txn_id: 's1', user_status: 'recording_started' }
  const elsewhere = { txn_id: 's2', user_status: 'recording_started' }
  sdk.sessions.getSessionHistory.mockResolvedValue({ ok: true, status_code: 200, data: [cutOff, elsewhere] })
  const data = { user_status: 'recording_started', created_at: 1 }
  sdk.sessions.getSessionDetails
    .mockResolvedValueOnce({ ok: true, status_code: 200, data })
    .mockResolvedValueOnce({ ok: true, status_code: 200, data })

  resumeInterruptedRecordings()
  await vi.waitFor(() => expect(sdk.sessions.endSession).toHaveBeenCalled())
  expect(sdk.sessions.endSession.mock.calls.map(([, id]) => id)).toEqual(['s1'])
  // The note's 74.2 safe seconds, shown as minutes and seconds.
  const title = 'The last recording was cut off at 01:14'
  expect(toast.getToasts()).toMatchObject([{ title, duration: Infinity }])
  expect(notify.mock.calls.map(([shown]) => shown)).toEqual([title])
})
