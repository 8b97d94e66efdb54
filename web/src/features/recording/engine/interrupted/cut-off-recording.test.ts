import { toast } from 'sonner'
import { beforeEach, expect, it, vi } from 'vitest'
import { standInSdk } from '../sdk.testing'

let sdk: ReturnType<typeof standInSdk>
let note: { sessionId: string; safeSeconds: number } | null
vi.mock('../sdk-provider', () => ({ getSDK: () => sdk }))
vi.mock('@/core/realtime', () => ({ getFirestoreDb: () => Promise.reject(new Error('Offline')) }))
vi.mock('./recording-note', () => ({
  readRecordingNote: async () => note,
  clearRecordingNote: () => (note = null),
}))

beforeEach(() => {
  sdk = standInSdk()
  // The service gives both sessions the same status. Only `s1` matches the note, so `s2` may still
  // be recording on another computer and must not be ended.
  const cutOff = { txn_id: 's1', user_status: 'recording_started' }
  const elsewhere = { txn_id: 's2', user_status: 'recording_started' }
  sdk.sessions.getSessionHistory.mockResolvedValue({ ok: true, status_code: 200, data: [cutOff, elsewhere] })
  // Two reads precede the end of a session: `resumeFromHistory` brings it into the store, then
  // `endIfNeeded` checks that it is still open.
  const data = { user_status: 'recording_started', created_at: 1 }
  sdk.sessions.getSessionDetails
    .mockResolvedValueOnce({ ok: true, status_code: 200, data })
    .mockResolvedValueOnce({ ok: true, status_code: 200, data })
})

/** Loads the page anew, on a computer without copies of the audio. Returns the titles of the system's notifications. */
async function startAfterCrash(safeSeconds: number) {
  note = { sessionId: 's1', safeSeconds }
  // The engine keeps the note it found and the state of its search in module variables, which
  // would otherwise carry over from the previous test. The platform is imported after this, so
  // that the spies sit on the instance the engine uses.
  vi.resetModules()
  const { getPlatform } = await import('@/core/platform')
  const { blobStore, notifier } = getPlatform()
  vi.spyOn(blobStore, 'has').mockResolvedValue(false)
  const notify = vi.spyOn(notifier, 'show').mockResolvedValue()
  const { resumeInterruptedRecordings } = await import('..')
  resumeInterruptedRecordings()
  return () => notify.mock.calls.map(([title]) => title)
}

const endedSessions = () => sdk.sessions.endSession.mock.calls.map(([, id]) => id)

it('ends a recording that a crash cut off, even without a copy of its audio, and says where', async () => {
  // 74.2 seconds is one minute and 14 seconds, hence 01:14. Being above zero, it also proves that
  // audio was saved, without asking the service.
  const notifications = await startAfterCrash(74.2)
  await vi.waitFor(() => expect(endedSessions()).toEqual(['s1']))
  const title = 'The last recording was cut off at 01:14'
  expect(toast.getToasts()).toMatchObject([{ title, duration: Infinity }])
  expect(notifications()).toEqual([title])
})

it('reports no crash after the doctor left the page and so discarded the recording', async () => {
  localStorage.setItem('nalvoscribe.pending_session_cancels', JSON.stringify({ s1: 'd1' }))
  const notifications = await startAfterCrash(74.2)
  await vi.waitFor(() => expect(sdk.sessions.getSessionHistory).toHaveBeenCalled())
  expect([note, notifications(), endedSessions()]).toEqual([null, [], []])
  localStorage.clear()
})

it('claims that nothing was saved only once the service has said so', async () => {
  // With no safe seconds and no copies, only the service can tell, and its failure leaves the
  // answer at null, not false.
  sdk.getSessionStatus.mockResolvedValue({ success: false, error: { httpStatus: 503 } })
  const description = () => toast.getToasts().map((shown) => 'description' in shown && shown.description)
  await startAfterCrash(0)
  await expect
    .poll(description)
    .toEqual([
      'The program stopped unexpectedly. At most the beginning was saved: start a new session to go on recording.',
    ])
  // The report and the search of the history each ask, as a null answer is not kept. Resetting the
  // session now could lose audio that did arrive.
  await vi.waitFor(() => expect(sdk.getSessionStatus).toHaveBeenCalledTimes(2))
  expect([sdk.sessions.patchSessionStatus.mock.calls, endedSessions()]).toEqual([[], []])
  const { hasUnsentAudio } = await import('..')
  expect(hasUnsentAudio()).toBe(true)

  sdk.getSessionStatus.mockResolvedValue({ success: true, data: { audio_files_received: 1 } })
  // Repeats the incomplete search. One received file turns "At most" into "Only", in the same
  // toast.
  window.dispatchEvent(new Event('online'))
  await vi.waitFor(() => expect(endedSessions()).toEqual(['s1']))
  expect(description()).toEqual([
    'The program stopped unexpectedly. Only the beginning was saved: start a new session to go on recording.',
  ])
})
