import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { sessionOf, useAppStore } from '@/core/store'
import { scribeService, startRecording } from '@/features/recording/engine'
import { standInSdk } from '@/features/recording/engine/sdk.testing'
import { resetStore, setSession } from '../session.testing'
import { isAcceptedAudio, processAudio, processTranscript } from './uploads'

let sdk: ReturnType<typeof standInSdk>
vi.mock('@/features/recording/engine/sdk-provider', () => ({ getSDK: () => sdk }))

const file = new File(['sound'], 'visit.mp3')
const NO_SESSION = 'Failed to start session. Please try again.'

beforeEach(() => {
  sdk = standInSdk()
  // uploadFile gives up on a missing or empty upload_url, so the default answer needs one field in
  // it to get as far as the file request.
  sdk.sessions.getSessionDetails.mockResolvedValue({
    ok: true,
    status_code: 200,
    data: { upload_url: { url: 'form' } },
  })
  resetStore()
  setSession({ created_at: '1770000000' })
  // As s1 is the recording session, processAudio('s1') takes the createSession branch of
  // targetOfAudio.
  useAppStore.getState().setRecordingSessionId('s1')
})
afterEach(() => void vi.restoreAllMocks())

// Either the ending or the type is enough, and the case of the ending does not matter.
// 'visit.mp3.exe' fails because .mp3 is not at its end and its type is not listed.
it.each([
  ['visit.OGG', '', true],
  ['visit', 'audio/wav', true],
  ['visit.mp3.exe', 'application/octet-stream', false],
])('%s of type %j is accepted: %s', (name, type, isAccepted) => {
  expect(isAcceptedAudio(new File([], name, { type }))).toBe(isAccepted)
})

it.each(['recording', 'paused', 'processing'] as const)(
  'leaves a session in the phase %s alone',
  async (phase) => {
    setSession({ phase })
    expect([await processAudio('s1', file), await processTranscript('s1', 'Cough')]).toEqual([
      NO_SESSION,
      NO_SESSION,
    ])
    // The refusal comes before the first patch, so the server is not told of a change of upload
    // type.
    expect(sdk.sessions.patchSessionStatus).not.toHaveBeenCalled()
    expect(sessionOf('s1')?.phase).toBe(phase)
  },
)

it('does not end a session whose recording began during the upload', async () => {
  vi.spyOn(scribeService, 'processPreRecordedAudio').mockImplementation(async () => {
    // The session turns busy inside the request, so the earlier checks have passed and only the
    // one after the request can refuse. The upload itself succeeds, which leaves the phase as the
    // sole cause.
    setSession({ phase: 'recording' })
    return { ok: true, status_code: 200 }
  })
  expect(await processAudio('s1', file)).toBe(NO_SESSION)
  expect(sdk.sessions.endSession).not.toHaveBeenCalled()
})

it.each([
  ['a file', 'processPreRecordedAudio', () => processAudio('s1', file)],
  ['a transcript', 'convertTranscriptionToTemplate', () => processTranscript('s1', 'Cough')],
] as const)('does not record into a session while it receives %s', async (_what, request, send) => {
  vi.spyOn(scribeService, request).mockImplementation(async () => {
    // Runs while the request is pending, when the session is listed in sessionsWithUpload, so this
    // start must end in a warning.
    await startRecording('s1')
    expect(useAppStore.getState().warningMessage).toContain('already has')
    return { ok: false, status_code: 503 }
  })
  await send()
  expect(sdk.startRecordingForExistingSession).not.toHaveBeenCalled()
  // The 503 has taken s1 off that list again, so the same call now reaches the SDK.
  await startRecording('s1')
  expect(sdk.startRecordingForExistingSession).toHaveBeenCalledOnce()
})

it('leaves a session whose file was refused open for a recording', async () => {
  vi.spyOn(scribeService, 'processPreRecordedAudio').mockResolvedValue({ ok: false, status_code: 503 })
  expect(await processAudio('s1', file)).toBe('Failed to upload audio. Please try again.')
  expect(sessionOf('s1')?.phase).toBe('idle')
  expect(sdk.sessions.endSession).not.toHaveBeenCalled()
  // The type goes to 'single' before the upload and back to 'chunked' after the refusal, in that
  // order and once each.
  expect(sdk.sessions.patchSessionStatus.mock.calls.map(([patch]) => patch)).toEqual([
    { upload_type: 'single' },
    { upload_type: 'chunked' },
  ])
})

it('completes the appointment of a patient whose notes come from a pasted transcript', async () => {
  vi.spyOn(scribeService, 'convertTranscriptionToTemplate').mockResolvedValue({ ok: true, status_code: 200 })
  const data = { user_status: 'commit', documents: [], additional_data: { a_id: 'a1' } }
  // The transcript path does not ask for session details itself, so this answer is for the
  // background poll that awaitNotes starts.
  sdk.sessions.getSessionDetails.mockResolvedValue({ ok: true, status_code: 200, data })
  expect(await processTranscript('s1', 'Cough')).toBeNull()
  // processTranscript resolves as soon as processing has started, so the effect of the poll has to
  // be waited for.
  await vi.waitFor(() => expect(useAppStore.getState().completedQueueAppointments).toEqual(['a1']))
})
