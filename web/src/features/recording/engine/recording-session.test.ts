/*
 * Drives the recording engine through its exported functions, from creating a session to its
 * notes, and checks what the doctor and the service get to see. Before each test a fresh fake SDK
 * and an empty store are set up. A test then feeds in audio events, upload progress or service
 * answers, often held back with `later` so that something else can happen first. The outcome is
 * read from the app store, the toasts, the notifier and the calls that the SDK received. Toasts
 * and module-level spies are shared by the tests, so several tests dismiss alerts or clear call
 * counts themselves.
 */
import { renderHook } from '@testing-library/react'
import { toast } from 'sonner'
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { getFlavour, getPlatform } from '@/core/platform'
import { clearLocalUserData, rememberUser } from '@/core/request'
import {
  changeSession,
  markSessionOnScreen,
  recordingSessionId,
  sessionOf,
  useAppStore,
  type PendingQueueHandoff,
} from '@/core/store'
import { refreshPatientByOid } from '@/features/patient'
import {
  chooseMicrophone,
  discardSessionById,
  endRecording,
  finishRecording,
  hasAudioOnlyInMemory,
  pauseRecording,
  PROCESSING_FAILED,
  resumeRecording,
  resumeInterruptedRecordings,
  removeRenewed,
  renewSession,
  sessionRenewed,
  setSessionError,
  startBackgroundPoll,
  startRecording,
  useEndVisit,
  useIsStarting,
} from '.'
import { createSession, dropFailedCreation } from './session/create-session'
import { stopProcessing } from './ending/discard-session'
import { loadSession } from './interrupted/load-session'
import { localAudioStore } from './interrupted/local-audio-store'
import { hasPendingCancel, repeatPendingCancels } from './interrupted/pending-cancels'
import { later, standInSdk } from './sdk.testing'

/**
 * The mocked `getSDK` reads this variable at each call, not when the mock is set up. That is why
 * assigning a new fake in `beforeEach` is enough for the engine to use it.
 */
let sdk: ReturnType<typeof standInSdk>
vi.mock('./sdk-provider', () => ({ getSDK: () => sdk }))
// With `spy: true` the real functions still run, but each can be replaced for one call, as the
// test of changed patient details does with `refreshPatientByOid`.
vi.mock('@/features/patient', { spy: true })
// The realtime database can't be reached in these tests, so notes that arrive have to be found by
// asking the service, for example through `getSessionStatus`.
vi.mock('@/core/realtime', () => ({ getFirestoreDb: () => Promise.reject(new Error('Offline')) }))

const { audioCapture, blobStore, notifier } = getPlatform()
/**
 * This is the getter, not a snapshot: call `store()` again after each change, as a state object
 * that was kept would be out of date.
 */
const store = useAppStore.getState
const stopMixing = vi.spyOn(audioCapture, 'teardownSessionMixing')
/**
 * Decides whether this computer holds audio of a session. The default set in `beforeEach` is yes,
 * and tests about other computers' recordings override it.
 */
const hasCopies = vi.spyOn(blobStore, 'has')
/**
 * Every chunk has index 0 and no data, so in these tests only the file name tells chunks apart.
 */
const chunk = (sessionId: string, fileName: string) =>
  sdk.audio(sessionId, { type: 'chunk_ready', data: { chunkIndex: 0, fileName, chunkData: [] } })

beforeEach(() => {
  sdk = standInSdk()
  localStorage.clear()
  // The second argument replaces the whole state instead of merging into it. Otherwise sessions
  // and settings from the previous test would remain.
  useAppStore.setState(useAppStore.getInitialState(), true)
  vi.spyOn(audioCapture, 'requestPermission').mockResolvedValue('granted')
  vi.spyOn(audioCapture, 'installSessionMixing').mockReturnValue(undefined)
  stopMixing.mockReset()
  hasCopies.mockReset().mockResolvedValue(true)
})
afterEach(() => {
  // Discards whatever a test left behind, including running recordings. `Object.keys` makes its
  // list first, so sessions can leave the store while the loop runs.
  for (const id of Object.keys(store().sessionV2ContentById)) discardSessionById(id, () => {})
})

/** The messages that stay, without whom they are about. */
const shownAlerts = () =>
  toast
    .getToasts()
    .flatMap((shown) => ('title' in shown && shown.duration === Infinity ? [shown.title as string] : []))
    .map((title) => title.replace(/^(Another session|Meera|Kiran): /, ''))

/**
 * A toast without a description gives `false` here, so use this with `toContainEqual` rather than
 * comparing the whole list.
 */
const shownReasons = () => toast.getToasts().map((shown) => 'description' in shown && shown.description)

/**
 * The name also serves as the patient's `oid`, so 'Meera' is expected in both places in the
 * requests.
 */
const handoff = (username: string): PendingQueueHandoff => ({
  appointmentId: null,
  doctorId: null,
  clinicId: null,
  patient: { oid: username, username, age: 40, biologicalSex: 'F' },
  teleLink: null,
  partnerSource: null,
  partnerConversationId: null,
})

/**
 * `force` asks for a new session even if there is a current one, which a plain `createSession`
 * would return. The phase is checked here so that a test fails at the start of its recording and
 * not at a later, unrelated step.
 */
async function record(): Promise<string> {
  const id = await createSession({ force: true })
  await startRecording(id!)
  expect(sessionOf(id!)?.phase).toBe('recording')
  return id!
}

it('takes a consultation from its creation to its results', async () => {
  const id = await record()
  // The page chooses the id itself and sends it as `session_id`: "sc-" and 28 hexadecimal digits.
  expect(id).toMatch(/^sc-[0-9a-f]{28}$/)
  // The expected amplitude of 0.75 is three times the largest absolute sample, 0.25, which here is
  // a negative one. A Float32 holds 0.25 exactly, so the result can be compared without rounding.
  const frame = new Float32Array([0, -0.25, 0.1])
  sdk.audio(id, { type: 'frame_processed', data: { isSpeech: 1, notSpeech: 0, frame, duration: 61.4 } })
  chunk(id, '1.mp3')
  expect(sessionOf(id)).toMatchObject({ session_duration: 61.4, audio_amplitudes: [0.75] })

  // The answer to the end request is held back, so that the next steps take place while the
  // session is in its "processing" phase.
  const response = later<object>()
  sdk.endRecording.mockReturnValue(response.promise)
  const ending = endRecording()
  expect(sessionOf(id)?.phase).toBe('processing')
  // The last audio is only in memory until it is stored
  expect(hasAudioOnlyInMemory()).toBe(true)
  // The disk accepts one write and lists one file. With that, `localAudioStore.put` succeeds and
  // the session's audio no longer counts as held only in memory.
  vi.spyOn(blobStore, 'put').mockResolvedValueOnce()
  vi.spyOn(blobStore, 'list').mockResolvedValueOnce(['2.mp3'])
  await localAudioStore.put(id, '2.mp3', new Blob())
  expect(hasAudioOnlyInMemory()).toBe(false)
  // The last chunk arrives while the recording ends, and the first one is reported twice.
  chunk(id, '1.mp3')
  chunk(id, '2.mp3')
  sdk.upload(id, { type: 'progress', data: { successCount: 2, totalCount: 2 } })
  // Three reports have come in, '1.mp3' twice and '2.mp3' once, and two names are kept. Without
  // this check for duplicates, the number of files sent would be too high when the session is
  // ended.
  expect(sessionOf(id)).toMatchObject({
    uploaded_chunks: ['1.mp3', '2.mp3'],
    upload_progress: { success: 2, total: 2 },
  })
  response.settle({ ok: true, status_code: 200, message: '' })
  await ending
  expect(sessionOf(id)).toMatchObject({ phase: 'output', user_status: 'commit', session_duration: 61.4 })
  // The service gets whole seconds: the 61.4 seconds in the store are sent as 61.
  expect(sdk.sessions.patchSessionStatus).toHaveBeenCalledWith(
    {
      additional_data: expect.objectContaining({
        model_training_consent: true,
        audio_duration: 61,
      }) as object,
    },
    id,
  )
  expect(sdk.isFollowed()).toBe(false)
})

it('says that only the microphone is recorded, also when the system audio fails later', async () => {
  const mixing = vi.spyOn(audioCapture, 'installSessionMixing')
  const show = vi.spyOn(notifier, 'show')
  await record()
  const warning = { title: 'System audio unavailable, recording microphone only' }
  expect(toast.getToasts()).not.toContainEqual(expect.objectContaining(warning))
  // Takes the callback that the engine gave to the audio mixing, so that the test can report a
  // failure in the middle of the recording.
  const fail = mixing.mock.lastCall![0]!.onError!
  fail(new Error('System audio stopped'))
  expect(toast.getToasts()).toContainEqual(expect.objectContaining(warning))
  // `shownAlerts` counts only toasts of infinite duration. Without a call link the warning
  // therefore exists, but goes away by itself.
  expect(shownAlerts()).toEqual([])
  // Started by shortcut, it may still be a call in the browser
  expect(show).toHaveBeenCalledWith(warning.title, expect.objectContaining({ onlyInCall: true }))
  // With a link the session is a video call, where the patient can't be heard without the system
  // audio. The same failure now has to give a warning that stays.
  changeSession(recordingSessionId(), { tele_link: 'https://meet.test/' })
  fail(new Error('System audio stopped'))
  expect(shownAlerts()).toEqual([warning.title])
})

describe('createSession', () => {
  it('creates one session for concurrent callers', async () => {
    // Both calls are made before the first has an answer. Even the one with `force` joins the
    // creation that is under way, so the service is asked once.
    const [first, second] = await Promise.all([createSession(), createSession({ force: true })])
    expect(first).toBe(second)
    expect(await createSession()).toBe(first)
    expect(sdk.sessions.createSession).toHaveBeenCalledOnce()
  })

  it('creates a separate session for a queue patient while another is being created', async () => {
    const early = createSession()
    // The handoff outlives `clearStore`: the sessions asked for after it get Meera as their
    // patient. The creation that began earlier goes on and must stay without a patient.
    store().setPendingQueueHandoff(handoff('Meera'))
    store().clearStore()
    const [own, same] = await Promise.all([createSession(), createSession()])
    expect(own).toBe(same)
    expect(own).not.toBe(await early)
    expect(sessionOf(own!)?.patient_details?.username).toBe('Meera')
    expect(sessionOf((await early)!)?.patient_details).toBeNull()
    // The two creations may finish in either order, but the current session has to be the queue
    // patient's.
    expect(recordingSessionId()).toBe(own)
  })

  it('never links a waiting patient’s session to the next patient’s appointment', async () => {
    void createSession()
    // `map` runs without a pause, so Ravi's handoff has replaced Meera's while her creation still
    // waits for the first one. Her call must then give null: if it read the handoff after waiting,
    // it would create her session with 'visit of Ravi'.
    const [meera, ravi] = ['Meera', 'Ravi'].map((name) => {
      const next = { ...handoff(name), appointmentId: `visit of ${name}` }
      store().setPendingQueueHandoff(next)
      store().clearStore()
      return createSession({ patient_details: next.patient })
    })
    expect(await meera).toBeNull()
    expect(sessionOf((await ravi)!)).toMatchObject({
      patient_details: { username: 'Ravi' },
      additional_data: { a_id: 'visit of Ravi' },
    })
  })

  it('sends the patient and the doctor’s recording preferences', async () => {
    const config = {
      input_languages: [{ id: 'hi', name: 'Hindi' }],
      output_format_template: [{ id: 't1', name: 'SOAP' }],
      consultation_mode: 'dictation',
      model_type: 'lite',
    }
    store().setUserLevelPreferences({ ...store().userLevelPreferences, ...config })
    store().setPendingQueueHandoff({ ...handoff('Meera'), appointmentId: 'a1', clinicId: 'c1' })
    const id = await createSession({ encounter_id: 'e1' })
    // The request has two forms of the same settings. The service's own fields get bare ids, such
    // as 't1' and 'hi', and the age as text, while `additional_data` keeps the full objects that
    // the doctor chose. The comparison covers the whole request, so a new field with a value has
    // to be added here too.
    expect(sdk.sessions.createSession).toHaveBeenCalledExactlyOnceWith(
      {
        session_id: id,
        templates: ['t1'],
        language_hint: ['hi'],
        model: 'lite',
        transcript_language: 'en-IN',
        upload_type: 'chunked',
        communication_protocol: 'http',
        session_mode: 'dictation',
        patient_details: { oid: 'Meera', name: 'Meera', age: '40', gender: 'F' },
        additional_data: {
          ...config,
          model_training_consent: true,
          system_info: expect.objectContaining({ language: navigator.language }) as object,
          encounter_id: 'e1',
          a_id: 'a1',
          clinic_id: 'c1',
          _flavour: getFlavour(),
        },
      },
      'v2',
    )
  })

  it("corrects the patient's details afterwards, which the front desk has changed since the queue was loaded", async () => {
    const directory = later<void>()
    // The directory answers only after the session exists. Creation must not wait for it: the
    // session starts with the age of 40 from the queue, and the new age of 14 follows as a patch.
    vi.mocked(refreshPatientByOid).mockImplementationOnce(async (oid) => {
      await directory.promise
      store().setPatientByOid(oid, { oid, username: 'Meera', age: 14, biologicalSex: 'F' })
    })
    store().setPendingQueueHandoff(handoff('Meera'))
    const id = (await createSession())!
    directory.settle()
    const patient_details = { oid: 'Meera', name: 'Meera', age: '14', gender: 'F' }
    // The patch is sent in the background after `createSession` has returned, so the test has to
    // wait for it. It carries the age as the text '14', while the store keeps the number.
    await vi.waitFor(() =>
      expect(sdk.sessions.patchSessionStatus).toHaveBeenCalledExactlyOnceWith({ patient_details }, id),
    )
    expect(sessionOf(id)?.patient_details?.age).toBe(14)
  })

  it('stores the error when creation fails', async () => {
    const error = { code: 'bad_request' as const, message: 'No such template' }
    sdk.sessions.createSession.mockResolvedValue({ success: false, error } as never)
    expect(await createSession()).toBeNull()
    // The failed session stays the current one, so that the page can show its error. `code` names
    // the step that failed, and `api_code` keeps the service's own reason.
    expect(sessionOf(recordingSessionId())).toMatchObject({
      phase: 'error',
      error: { code: 'create_session_failed', api_code: 'bad_request' },
    })
  })

  it.each([
    ['bad_request', true],
    ['unavailable', false],
  ])('is tried again with the corrected defaults after a "%s"', async (code, isEdited) => {
    const error = { code, message: '' }
    sdk.sessions.createSession.mockResolvedValueOnce({ success: false, error } as never)
    await createSession()
    // The copy has the old values and stands for an edit by the doctor. After a "bad_request" even
    // an edited configuration gives way to the defaults, since the service has refused it. After
    // "unavailable" only the unedited case is tested here, because an edit outlives an outage, as
    // the end of the test "is recorded into if no other can be had" shows.
    const session_config = { ...sessionOf(recordingSessionId())!.session_config! }
    if (isEdited) changeSession(recordingSessionId(), { session_config })
    store().setUserLevelPreferences({ ...store().userLevelPreferences, model_type: 'lite' })
    dropFailedCreation()
    expect(sessionOf((await createSession())!)?.session_config?.model_type).toBe('lite')
  })

  it('reports a failure to a caller that joined while the session was being created', async () => {
    sdk.sessions.createSession.mockRejectedValue(new Error('Offline'))
    void createSession()
    // Clears the current id while the creation is still running. The second caller joins that
    // creation, and its failure must still end up at a session that `recordingSessionId` returns,
    // or the page would show nothing.
    store().clearRecordingSessionId()
    await createSession()
    expect(sessionOf(recordingSessionId())?.error?.code).toBe('create_session_failed')
  })
})

it('waits for the session when the doctor starts before it is created', async () => {
  const created = createSession()
  // The creation is deliberately not awaited. The SDK may only be started afterwards, as the start
  // request carries the created session's id and upload form.
  await startRecording(recordingSessionId())
  expect(sdk.startRecordingForExistingSession.mock.lastCall?.[0]).toMatchObject({
    txn_id: await created,
    upload_url: { url: 'form' },
  })
})

it('records at the next try if the service refuses the session that the doctor has started', async () => {
  sdk.sessions.createSession.mockRejectedValueOnce(new Error('Offline'))
  void createSession()
  await startRecording(recordingSessionId())
  dropFailedCreation()
  // The doctor has already pressed start, so the wish to record has to outlive the refused
  // session. The flag remains set for the next session that is created.
  expect(store().autoStartRecording).toBe(true)
})

it('says that nothing is recorded if a new session takes the place of the one that the doctor started', async () => {
  store().setPendingQueueHandoff(handoff('Meera'))
  void createSession()
  const walkIn = createSession({ force: true })
  // `spyOn` returns the existing spy if an earlier test has already made one, with its calls. They
  // are cleared because the test expects none.
  const notify = vi.spyOn(notifier, 'show').mockClear()
  await startRecording(recordingSessionId())
  const title = expect.stringContaining('as you have opened another session') as string
  expect(toast.getToasts()).toContainEqual(expect.objectContaining({ title }))
  // From the tray, the doctor has started the new session's recording
  expect(notify).not.toHaveBeenCalled()
  expect(recordingSessionId()).toBe(await walkIn)
})

it('leaves the appointment to a patient whom the doctor has left while the microphone was opened', async () => {
  store().setPendingQueueHandoff({ ...handoff('Meera'), appointmentId: 'a1' })
  const id = (await createSession())!
  // Keeps the start waiting at the point where the SDK opens the microphone, while the doctor
  // moves on to the next patient.
  const opened = later<object>()
  sdk.startRecordingForExistingSession.mockReturnValueOnce(opened.promise)
  const started = startRecording(id)
  await vi.waitFor(() => expect(sdk.startRecordingForExistingSession).toHaveBeenCalled())
  store().setPendingQueueHandoff({ ...handoff('Kiran'), appointmentId: 'a2' })
  const next = (await createSession({ force: true }))!
  // Read before the start is settled, as it is only then that the first session counts as
  // starting. The second must not, although it is now the current one.
  const saysStarting = [id, next].map((one) => renderHook(() => useIsStarting(one)).result.current)
  opened.settle({ ok: true, status_code: 200 })
  await started
  expect(saysStarting).toEqual([true, false])
  // The recording that started too late is ended at once. Nothing of Meera's visit was recorded,
  // so 'a1' must not be marked as completed.
  await vi.waitFor(() => expect(sessionOf(id)?.phase).toBe('output'))
  expect(store().completedQueueAppointments).toEqual([])
})

it.each([
  ['NotFoundError', 'No microphone was found. Connect one and try again.'],
  ['AnotherError', 'Why'],
])('leaves a session unchanged when its recording cannot start (%s), and says so', async (name, message) => {
  const notify = vi.spyOn(getPlatform().notifier, 'show')
  // The doctor has used the shortcut in another program
  vi.spyOn(document, 'hasFocus').mockReturnValue(false)
  // The name of the browser's error decides the text. For `NotFoundError` the doctor is told to
  // connect a microphone, and for an error of another name the SDK's own message, 'Why', is shown.
  vi.spyOn(audioCapture, 'start').mockRejectedValue(new DOMException('', name))
  sdk.startRecordingForExistingSession.mockResolvedValue({ ok: false, status_code: 1005, message: 'Why' })
  const id = await createSession()
  await startRecording(id!)
  expect(sessionOf(id!)?.phase).toBe('idle')
  expect(shownAlerts()).toEqual(['The recording has not started'])
  expect(notify).toHaveBeenLastCalledWith('The recording has not started', {
    body: message,
    onlyInCall: false,
  })
  // The mixing is set up before the SDK starts, so a failed start has to take it down again, and
  // exactly once.
  expect(stopMixing).toHaveBeenCalledOnce()
  expect(sdk.isFollowed()).toBe(false)
})

it.each([
  ['the next recording', startRecording],
  [
    'notes are made without one',
    async (id: string) => store().setSessionV2Content(id, { phase: 'processing' }),
  ],
])('warns until %s that the microphone is blocked', async (_until, end) => {
  // Refuses the microphone once. The next request is granted again by the default from
  // `beforeEach`, which lets the first case start its recording.
  vi.mocked(audioCapture).requestPermission.mockResolvedValueOnce('denied')
  const id = await createSession()
  // The last visit is still being analysed
  store().setSessionV2Content('last', { phase: 'processing' })
  store().setRecordingSessionId('last')
  await startRecording(id!)
  // Clearing the warning in the store, as happens elsewhere in the app, must not take away the
  // alert that nothing is being recorded.
  store().clearWarningInfo()
  expect(shownAlerts()).toContain('The recording has not started')
  await end(id!)
  expect(shownAlerts()).not.toContain('The recording has not started')
})

it('still warns of a start that failed when an earlier session, which was not recorded either, gets its notes', async () => {
  vi.mocked(audioCapture).requestPermission.mockResolvedValueOnce('denied').mockResolvedValueOnce('denied')
  const earlier = await createSession()
  await startRecording(earlier!)
  await startRecording((await createSession({ force: true }))!)
  // Only one alert about a failed start is tracked, and it belongs to the latest attempt. Notes
  // for the earlier session say nothing about the later visit, which is still not recorded.
  store().setSessionV2Content(earlier!, { phase: 'processing' })
  expect(shownAlerts()).toContain('The recording has not started')
})

describe('a session that was prepared earlier', () => {
  // Just after midnight, a session of two minutes ago would be yesterday's
  const noon = new Date().setHours(12, 0, 0, 0)
  // Only the date is faked. Timers keep running, so promises and `vi.waitFor` work as usual.
  beforeEach(() => void vi.useFakeTimers({ toFake: ['Date'], now: noon }))
  afterEach(() => void vi.useRealTimers())
  const minutesAgo = (minutes: number) => new Date(noon - minutes * 60_000).toISOString()
  const hoursAgo = (hours: number) => minutesAgo(hours * 60)
  // Creates a session with a patient, an appointment, an encounter and a chat, then backdates it.
  // The tests use these four to check that a replacement takes over everything.
  const prepare = async (times: { created_at?: string; expires_at?: string }) => {
    store().setPendingQueueHandoff({ ...handoff('Meera'), appointmentId: 'a1', encounterId: 'e1' })
    const id = (await createSession())!
    store().setSessionV2Content(id, { ...times, conversation_id: 'chat' })
    return id
  }
  const refuse = () => sdk.sessions.createSession.mockRejectedValueOnce(new Error('Offline'))

  const readAs = (user_status: string) => ({ ok: true, status_code: 200, data: { user_status } })

  // In the first two cases the service still reports "init", so the date or the expiry alone is
  // the reason to replace the session. In the last two it is only two minutes old, and the
  // service's answer is the reason.
  it.each([
    ['on another day', { created_at: hoursAgo(24) }, readAs('init')],
    ['and has expired', { expires_at: hoursAgo(1) }, readAs('init')],
    ['and was deleted on another computer', { created_at: minutesAgo(2) }, { ok: false, status_code: 404 }],
    ['and was cancelled on another computer', { created_at: minutesAgo(2) }, readAs('cancelled')],
  ])('%s is replaced at the start, for the same patient and appointment', async (_when, times, response) => {
    const prepared = await prepare(times)
    sdk.sessions.getSessionDetails.mockResolvedValueOnce(response)
    await startRecording(prepared)
    expect(recordingSessionId()).not.toBe(prepared)
    // The doctor pressed start once, so the replacement has to be recording already, and the links
    // to the patient, the appointment, the encounter and the chat have to be the old session's.
    expect(sessionOf(recordingSessionId())).toMatchObject({
      phase: 'recording',
      patient_details: { username: 'Meera' },
      additional_data: { a_id: 'a1', encounter_id: 'e1' },
      conversation_id: 'chat',
    })
  })

  it.each([
    ['', 2],
    [", also if this one's clock is behind", -8],
  ])('takes no recording after another computer has used it%s', async (_clock, minutes) => {
    // With -8 minutes the session was created eight minutes in the future by this computer's
    // clock. A negative age must not count as "just created", which would skip asking the service.
    const prepared = await prepare({ created_at: minutesAgo(minutes) })
    await startRecording(prepared)
    // The SDK must not even be started, as audio added now would mix two visits. The session moves
    // to "output" instead, where the other computer's notes can be seen.
    expect(sdk.startRecordingForExistingSession).not.toHaveBeenCalled()
    expect(shownReasons()).toContainEqual(expect.stringContaining('used on another computer'))
    expect(sessionOf(prepared)?.phase).toBe('output')
  })

  it('is recorded if the service gives it a status that says nothing about a recording', async () => {
    const prepared = await prepare({ created_at: minutesAgo(2) })
    // An unknown status must not stop a doctor from recording. Only one that shows that the
    // session was used or cancelled does.
    sdk.sessions.getSessionDetails.mockResolvedValue(readAs('opened'))
    await startRecording(prepared)
    expect(sessionOf(prepared)?.phase).toBe('recording')
  })

  it('is recorded for the patient to whom another computer has given it, and the doctor is told', async () => {
    const prepared = await prepare({ created_at: minutesAgo(2) })
    const data = { user_status: 'init', patient_details: { oid: 'Ravi', name: 'Ravi' } }
    sdk.sessions.getSessionDetails.mockResolvedValue({ ok: true, status_code: 200, data })
    await startRecording(prepared)
    expect(sessionOf(prepared)?.phase).toBe('recording')
    // The patient is corrected while the recording is already running, so it has to be waited for.
    // The alert names Meera, because hers is the visit that the doctor believes to be recording.
    await vi.waitFor(() => expect(sessionOf(prepared)?.patient_details?.username).toBe('Ravi'))
    expect(shownAlerts()).toContain("Check the patient and the context of Meera's visit")
    // The alert has no time limit and `beforeEach` does not remove toasts, so it would show up in
    // the next test's list.
    toast.dismiss()
  })

  it('is recorded again after a crash before anything was saved', async () => {
    const prepared = await prepare({ created_at: minutesAgo(2) })
    // The only difference from the test above in which another computer has used the session. The
    // mark shows that the start was made here, so the session may be recorded into again.
    changeSession(prepared, { user_status: 'recording_started' })
    await startRecording(prepared)
    expect(sessionOf(prepared)?.phase).toBe('recording')
  })

  it('is cancelled once it is replaced, unless another computer has used it', async () => {
    const prepared = await prepare({ created_at: hoursAgo(24) })
    // Called twice on the same session. The first time the service's details show that it was
    // used, so it must be kept. The second time it is still "init", so it can be cancelled.
    await removeRenewed(prepared)
    expect(sdk.cancelSession).not.toHaveBeenCalled()
    const data = { user_status: 'init' }
    sdk.sessions.getSessionDetails.mockResolvedValueOnce({ ok: true, status_code: 200, data })
    await removeRenewed(prepared)
    expect(sdk.cancelSession).toHaveBeenCalledOnce()
  })

  it('is recorded into if no other can be had, unless it takes no audio', async () => {
    const evening = await prepare({ created_at: hoursAgo(24) })
    // Today's session is refused. Recording into yesterday's is better than not recording the
    // visit at all, as long as it still takes audio.
    refuse()
    await startRecording(evening)
    expect([recordingSessionId(), sessionOf(evening)?.phase]).toEqual([evening, 'recording'])
    expect(store().newSessionId).toBe(evening)
    await endRecording()
    store().clearRecordingSessionId()

    // The doctor presses start while the page waits for today's session
    const opened = await prepare({ created_at: hoursAgo(24) })
    // Holds back the first refusal, so that the doctor can press start on the session that is just
    // being created.
    const answer = later<void>()
    const refusal = answer.promise.then(() => Promise.reject(new Error('Offline')))
    sdk.sessions.createSession.mockReturnValueOnce(refusal)
    void renewSession(opened)
    await vi.waitFor(() => expect(recordingSessionId()).not.toBe(opened))
    const started = startRecording(recordingSessionId())
    // A second refusal, for the new attempt that the start makes. It has to be queued before the
    // first one is settled, or that attempt would succeed and the old session would not be needed.
    refuse()
    answer.settle()
    await started
    expect([recordingSessionId(), sessionOf(opened)?.phase]).toEqual([opened, 'recording'])
    await endRecording()
    store().clearRecordingSessionId()

    // An expired session takes no audio, so here there is nothing to fall back on: the old session
    // stays idle, and the new one carries the error.
    const expired = await prepare({ expires_at: hoursAgo(1) })
    refuse()
    const leave = markSessionOnScreen(expired)
    await startRecording(expired)
    leave()
    expect(shownReasons()).toContainEqual(expect.stringContaining('Failed to start recording'))
    expect(sessionOf(expired)?.phase).toBe('idle')
    expect(sessionOf(recordingSessionId())?.error?.code).toBe('create_session_failed')

    const renewed = vi.fn()
    const stop = sessionRenewed.add(renewed)
    // The doctor changes the configuration of the session that could not be created. The next
    // attempt has to keep this change, along with the appointment and the encounter.
    const session_config = { ...sessionOf(recordingSessionId())!.session_config!, model_type: 'lite' }
    changeSession(recordingSessionId(), { session_config })
    dropFailedCreation()
    const created = await createSession()
    stop()
    // Listeners get the old id and then the new one, and only once the replacement really exists.
    expect(renewed.mock.calls).toEqual([[expired, created]])
    expect(sessionOf(created!)).toMatchObject({
      session_config,
      additional_data: { a_id: 'a1', encounter_id: 'e1' },
    })
  })
})

describe('with the previous patient still uploading', () => {
  it('records and ends the next one', async () => {
    const first = await record()
    const response = later<object>()
    sdk.endRecording.mockReturnValueOnce(response.promise)
    const ending = endRecording()
    const second = await record()
    // The chunks arrive while one session uploads and the other records. Each has to go to the
    // session named in its event, not to the current one.
    chunk(first, '2.mp3')
    chunk(second, '1.mp3')
    await endRecording()
    expect(sessionOf(second)).toMatchObject({ phase: 'output', uploaded_chunks: ['1.mp3'] })
    expect(sessionOf(first)).toMatchObject({ phase: 'processing', uploaded_chunks: ['2.mp3'] })
    response.settle({ ok: true, status_code: 200, message: '' })
    await ending
    expect(sessionOf(first)?.phase).toBe('output')
    expect(recordingSessionId()).toBe(second)
  })

  it('says that it could not be uploaded until that has succeeded', async () => {
    const first = await record()
    sdk.endRecording.mockResolvedValueOnce({ ok: false, status_code: 0, error_code: 'audio_upload_failed' })
    await endRecording()
    expect(shownAlerts()).toEqual(['The recording could not be uploaded'])
    // The alert follows the state of the session: as soon as it is being processed again, the
    // upload no longer counts as failed.
    store().setSessionV2Content(first, { phase: 'processing' })
    expect(shownAlerts()).toEqual([])
  })

  it('discards it without touching the next one', async () => {
    const first = await record()
    const response = later<object>()
    sdk.endRecording.mockReturnValueOnce(response.promise)
    const ending = endRecording()
    const second = await record()
    // Ending the first recording has already taken down its mixing. After this line, a call would
    // mean that the discard has cut off the second patient's system audio.
    stopMixing.mockClear()
    discardSessionById(first, () => {})
    // The end request of a discarded session still gets its answer, a failure. It must neither
    // bring the session back into the store nor stop the recording that now runs.
    response.settle({
      ok: false,
      status_code: 1005,
      error_code: 'internal_server_error',
      message: 'Discarded',
    })
    await ending
    expect(sdk.cancelSession.mock.calls.map(([sessionId]) => sessionId)).toEqual([first])
    expect(sessionOf(first)).toBeUndefined()
    expect([recordingSessionId(), sessionOf(second)?.phase]).toEqual([second, 'recording'])
    expect(stopMixing).not.toHaveBeenCalled()
    expect(sdk.isFollowed()).toBe(true)
  })
})

it('still gets the notes of a patient whom the doctor stops waiting for, to start the next one', async () => {
  const id = await record()
  const status = later<object>()
  sdk.getSessionStatus.mockReturnValueOnce(status.promise)
  const ending = endRecording()
  await vi.waitFor(() => expect(sdk.getSessionStatus).toHaveBeenCalled())
  // Leaves only the screen. The request for the status is still open, and its answer has to reach
  // the session although it is no longer the current one.
  stopProcessing(id, () => {})
  expect(recordingSessionId()).toBe('')
  status.settle({ success: true, status_code: 200, data: { status: 'completed' } })
  await ending
  expect(sessionOf(id)).toMatchObject({ phase: 'output', error: null })
})

it('ends a recording that a new session would leave unreachable', async () => {
  const first = await record()
  await record()
  expect(sdk.endRecording).toHaveBeenCalledOnce()
  await vi.waitFor(() => expect(sessionOf(first)?.phase).toBe('output'))
})

it('ends a recording paused at its length limit when the next patient starts, keeping their appointments apart', async () => {
  const first = await record()
  const error = { code: 'chunk_limit_reached' as const, message: '' }
  // At the length limit the phase is "error", but the recording is only paused and can still be
  // ended. Creating the next session has to do that, or its audio would not be finished.
  store().setSessionV2Content(first, { phase: 'error', error, additional_data: { a_id: 'a1' } })
  store().setPendingQueueHandoff({ ...handoff('Ravi'), appointmentId: 'a2' })
  // The queue already points to 'a2' when the first recording ends. The appointment to complete
  // must come from the session's own `a_id`, 'a1'.
  store().setQueueRecordingAppointmentId('a2')
  store().clearStore()
  await createSession()
  await vi.waitFor(() => expect(store().completedQueueAppointments).toEqual(['a1']))
  expect(store().queueRecordingAppointmentId).toBe('a2')
})

it("completes the appointment that the session got with its right patient, not the wrong card's", async () => {
  const id = await record()
  store().setSessionV2Content(id, { additional_data: { a_id: 'wrong' } })
  // The service's details replace both the patient and the appointment. They have to be read
  // before the appointment is completed, or 'wrong' would be marked as seen.
  const details = { patient_details: { oid: 'right', name: 'Meera' }, additional_data: { a_id: 'own' } }
  const data = { user_status: 'commit', created_at: 1, documents: [], ...details }
  sdk.sessions.getSessionDetails.mockResolvedValue({ ok: true, status_code: 200, data })
  await endRecording()
  expect(store().completedQueueAppointments).toEqual(['own'])
  // The patch repeats the corrected appointment, so that it does not write the wrong one back. The
  // duration is 0 because this test sends no audio frames.
  const additional_data = { a_id: 'own', audio_duration: 0 }
  expect(sdk.sessions.patchSessionStatus).toHaveBeenLastCalledWith({ additional_data }, id)
})

it('does not let a walk-in recording complete an appointment that was never recorded', async () => {
  store().setPendingQueueHandoff({ ...handoff('Meera'), appointmentId: 'a1' })
  store().setQueueRecordingAppointmentId('a1')
  await createSession()
  // The walk-in's session has no appointment of its own. Using the queue's 'a1' in its place would
  // mark a patient as seen who was not recorded.
  await record()
  await endRecording()
  expect(store().completedQueueAppointments).toEqual([])
})

it('does not let an earlier session complete an appointment whose own one is still being created', async () => {
  const earlier = (await createSession())!
  store().setPendingQueueHandoff({ ...handoff('Meera'), appointmentId: 'a1' })
  store().setQueueRecordingAppointmentId('a1')
  // Keeps the creation for the appointment open while an earlier session is recorded and ended.
  // The queue already names 'a1', but the earlier session does not belong to it.
  const response = later<never>()
  sdk.sessions.createSession.mockReturnValueOnce(response.promise)
  const creation = createSession({ force: true })
  await startRecording(earlier)
  await endRecording()
  response.settle({ success: false, error: {} } as never)
  await creation
  expect(store().completedQueueAppointments).toEqual([])
})

it("ends a visit and its recording without clearing the next patient's appointment", async () => {
  const id = await record()
  store().setQueueRecordingAppointmentId('a1')
  // Not awaited on purpose: the next appointment is chosen while the first visit is still ending.
  // Only 'a1' may be completed, and 'a2' has to remain the queue's appointment.
  const ended = renderHook(useEndVisit).result.current.endVisit('a1')
  store().setQueueRecordingAppointmentId('a2')
  // The appointment itself can't be reached.
  expect(await ended).toBe(false)
  expect(sessionOf(id)?.phase).toBe('output')
  expect(store()).toMatchObject({ completedQueueAppointments: ['a1'], queueRecordingAppointmentId: 'a2' })
})

it('does not complete an appointment whose visit could not be ended', async () => {
  expect(await renderHook(useEndVisit).result.current.endVisit('a1')).toBe(false)
  // `endVisit` returns false here and in the test before. What differs is the recording: there its
  // end completes the appointment, while here nothing was recorded.
  expect(store().completedQueueAppointments).toEqual([])
})

it("releases the queue's appointment when its recording does not start", async () => {
  store().setPendingQueueHandoff({ ...handoff('Meera'), appointmentId: 'a1' })
  store().setQueueRecordingAppointmentId('a1')
  sdk.startRecordingForExistingSession.mockResolvedValueOnce({ ok: false, status_code: 500 })
  await startRecording((await createSession())!)
  // If the queue kept the appointment, it would show a visit in progress that nobody is recording.
  expect(store().queueRecordingAppointmentId).toBeNull()
})

it.each([
  ['the service refused to end', { status_code: 400, error_code: 'end_recording_failed' }],
  ['had already stopped', { status_code: 1003, error_code: 'txn_status_mismatch' }],
])('finishes a recording that %s', async (_name, response) => {
  const id = await record()
  sdk.endRecording.mockResolvedValueOnce({ ...response, ok: false, message: '' })
  await endRecording()
  // In both cases the audio is complete on this computer, so the engine sends the rest by a retry
  // instead of leaving the doctor with an error. One retry is enough.
  expect(sdk.retryUploadRecording.mock.calls).toEqual([[id]])
  expect(sessionOf(id)?.phase).toBe('output')
})

it("records with the doctor's microphone before a page has listed the microphones", async () => {
  chooseMicrophone({ deviceId: 'headset', label: 'Headset' })
  // Empties the store's field, as before a page has listed the devices. The choice made with
  // `chooseMicrophone` has to be found without it.
  store().setSelectedMicrophone(null)
  await record()
  expect(sdk.startRecordingForExistingSession.mock.calls).toMatchObject([[{ microphoneID: 'headset' }]])
})

it('refuses a second start, and keeps recording', async () => {
  const id = await record()
  await startRecording(id)
  expect(sdk.startRecordingForExistingSession).toHaveBeenCalledOnce()
  expect(sdk.isFollowed()).toBe(true)
})

it('keeps a recording whose upload failed, and finishes it later', async () => {
  const id = await record()
  chunk(id, '1.mp3')
  sdk.endRecording.mockResolvedValue({
    ok: false,
    status_code: 1001,
    error_code: 'audio_upload_failed',
    message: '',
    failed_files: ['1.mp3'],
  })
  await endRecording()
  const failed = { code: 'upload_failed', failed_files: ['1.mp3'] }
  expect(sessionOf(id)).toMatchObject({ phase: 'error', error: failed })

  sdk.retryUploadRecording.mockResolvedValueOnce({
    ok: false,
    status_code: 1001,
    message: '',
    failed_files: ['1.mp3'],
  })
  expect(await finishRecording(id)).toBe(false)
  // The session must not be closed at the service while a file is still unsent, as its notes would
  // then lack that audio. Only the second try, where the upload succeeds, may end it.
  expect(sdk.sessions.endSession).not.toHaveBeenCalled()
  expect(await finishRecording(id)).toBe(true)
  expect(sdk.sessions.endSession.mock.calls).toEqual([[{ audio_files_sent: 1, audio_files_uploaded: 1 }, id]])
})

it('knows unsent audio that would be lost with the page, because the disk is full', async () => {
  store().setSessionV2Content('s1', { phase: 'processing' })
  expect(hasAudioOnlyInMemory()).toBe(false)
  // The write fails, so the only copy of this chunk is in memory and closing the page would lose
  // it. The error also has to reach the caller.
  vi.spyOn(blobStore, 'put').mockRejectedValueOnce(new Error('The disk is full'))
  await expect(localAudioStore.put('s1', '1.mp3', new Blob())).rejects.toThrow('full')
  expect(hasAudioOnlyInMemory()).toBe(true)
  store().setSessionV2Content('s1', { phase: 'output' })
  expect(hasAudioOnlyInMemory()).toBe(false)
})

it('says when the end of a recording was lost', async () => {
  // The list starts at '3.mp3', so its length of 2 is no measure of what was recorded. The last
  // name shows that there were at least four files, and the service has received three.
  store().setSessionV2Content('s1', { uploaded_chunks: ['3.mp3', '4.mp3'] })
  sdk.sessions.endSession.mockResolvedValueOnce({ success: true, data: { audio_files_received: 3 } })
  expect(await finishRecording('s1')).toBe(true)
  expect(shownAlerts()).toEqual(['The end of the recording is missing'])
  toast.dismiss()
})

it('makes the notes that did not come during a long outage once the service answers again', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  sdk.getSessionStatus.mockRejectedValue(new Error('offline'))
  for (const id of ['s1', 'opened since']) {
    // Two sessions wait for notes during the same outage. One is left alone, and the other is
    // opened by the page before the service answers again.
    store().setSessionV2Content(id, { phase: 'processing', user_status: 'commit' })
    sdk.sessions.getSessionDetails.mockRejectedValueOnce(new Error('offline'))
    startBackgroundPoll(id)
  }
  // First the quick polling runs out, and then two hours pass. The long wait must not end the
  // slower attempts that follow.
  await vi.advanceTimersByTimeAsync(80_000)
  await vi.advanceTimersByTimeAsync(2 * 3_600_000)
  expect(sessionOf('s1')).toMatchObject({ phase: 'error', error: PROCESSING_FAILED })
  store().setSessionV2Content('opened since', { phase: 'output' })
  // Collects every phase that the opened session has from here on. A short return to "processing"
  // would make its notes vanish from the screen, and a check of the last phase alone would not
  // notice it.
  const phases = new Set<string | undefined>()
  onTestFinished(useAppStore.subscribe(() => void phases.add(sessionOf('opened since')?.phase)))
  sdk.getSessionStatus.mockResolvedValue({ success: true, status_code: 200, data: { status: 'completed' } })
  await vi.advanceTimersByTimeAsync(30_000)
  expect(sessionOf('s1')).toMatchObject({ phase: 'output', error: null })
  expect([...phases]).toEqual(['output'])
})

describe('after a reload', () => {
  // What a reload leaves behind: no phase of a running recording, but the mark that one was
  // started.
  const cutShort = { phase: 'idle', user_status: 'recording_started' } as const
  const details = (user_status: string) => ({
    ok: true,
    status_code: 200,
    data: { user_status, status: 'processed', documents: [] },
  })

  // Each row has the service's status, the sessions whose audio has to be sent, and the phase at
  // the end. After "commit" the audio is already complete. After "cancelled" the session leaves
  // the store and is no longer the current one.
  it.each([
    ['recording_started', ['s1'], 'output'],
    // The "recording_started" patch never reached the service.
    ['init', ['s1'], 'output'],
    ['commit', [], 'output'],
    ['cancelled', [], undefined],
  ])('finishes, if needed, a session with the status %s', async (userStatus, sent, phase) => {
    store().setSessionV2Content('s1', cutShort)
    store().setSessionV2Content('other', { phase: 'idle', user_status: 'init' })
    // Only 's1' has audio here. The session 'other' was prepared without being recorded, and must
    // not be uploaded or ended.
    hasCopies.mockImplementation(async (id) => id === 's1')
    store().setRecordingSessionId('s1')
    sdk.sessions.getSessionDetails.mockResolvedValueOnce(details(userStatus))
    resumeInterruptedRecordings()
    await vi.waitFor(() => expect(sessionOf('s1')?.phase).toBe(phase))
    expect(sdk.retryUploadRecording.mock.calls.flat()).toEqual(sent)
    expect(sdk.sessions.endSession.mock.calls.map(([, id]) => id)).toEqual(sent)
    expect(recordingSessionId()).toBe(phase ? 's1' : '')
  })

  it('waits for a session that is still processing', async () => {
    store().setSessionV2Content('s1', { phase: 'output', user_status: 'commit' })
    const status = later<object>()
    sdk.getSessionStatus.mockReturnValue(status.promise)
    resumeInterruptedRecordings()
    // Checked without waiting: the phase has to change within the call itself, so that the page
    // does not first show an output that has no notes yet.
    expect(sessionOf('s1')?.phase).toBe('processing')
    status.settle({ success: true, status_code: 200, data: { status: 'completed' } })
    await vi.waitFor(() => expect(sessionOf('s1')?.phase).toBe('output'))
    expect(sdk.sessions.endSession).not.toHaveBeenCalled()
  })

  it('completes the appointment of a session whose results came after the program was closed', async () => {
    const documents = [{ document_id: 't1', document_type: 'transcript' }]
    const data = { user_status: 'commit', created_at: 1, documents, additional_data: { a_id: 'a1' } }
    sdk.sessions.getSessionDetails.mockResolvedValue({ ok: true, status_code: 200, data })
    await loadSession('late')
    // Without results, the patient still has to be seen to
    const failed = { phase: 'error', user_status: 'commit', additional_data: { a_id: 'a2' } } as const
    // Also committed, but without results. Only 'a1' may be completed, so that the patient of 'a2'
    // stays in the queue.
    store().setSessionV2Content('failed', failed)
    resumeInterruptedRecordings()
    expect(store().completedQueueAppointments).toEqual(['a1'])
  })

  it.each(['recording_started', 'init'])(
    'finishes a recording with the status %s that only the service knows of',
    async (status) => {
      // It was two busy days ago
      const past = [status, ...Array<string>(100).fill('commit')].map((user_status, i) => ({
        txn_id: `s${i}`,
        user_status,
      }))
      // The history comes newest first and is cut to the requested number. The interrupted session
      // 's0' is the oldest of 101, so a request for 100 or fewer would not find it.
      sdk.sessions.getSessionHistory.mockImplementation(async ({ txn_count }) => ({
        ok: true,
        status_code: 200,
        data: past.toReversed().slice(0, txn_count),
      }))
      sdk.sessions.getSessionDetails.mockResolvedValue(details(status))
      resumeInterruptedRecordings()
      await vi.waitFor(() => expect(sdk.sessions.endSession).toHaveBeenCalledOnce())
      expect(sdk.retryUploadRecording.mock.calls).toEqual([['s0']])
    },
  )

  it('finishes an interrupted recording that the page has opened in the meantime', async () => {
    const past = later<object>()
    sdk.sessions.getSessionHistory.mockReturnValueOnce(past.promise)
    sdk.sessions.getSessionDetails.mockResolvedValueOnce(details('recording_started'))
    resumeInterruptedRecordings()
    // The page has opened the session while the history was still loading, so it is already in the
    // store as "output". Its status still says that the recording was not ended, and that has to
    // count for more than the phase.
    store().setSessionV2Content('s1', { phase: 'output', user_status: 'recording_started', created_at: '1' })
    past.settle({ ok: true, status_code: 200, data: [{ txn_id: 's1', user_status: 'recording_started' }] })
    await vi.waitFor(() => expect(sdk.sessions.endSession).toHaveBeenCalledOnce())
  })

  it('looks for interrupted recordings when the network returns after an offline start', async () => {
    sdk.sessions.getSessionHistory.mockResolvedValueOnce({ ok: false, status_code: 1005 })
    sdk.sessions.getSessionHistory.mockResolvedValue({
      ok: true,
      status_code: 200,
      data: [{ txn_id: 'unsent', user_status: 'recording_started' }],
    })
    sdk.sessions.getSessionDetails.mockResolvedValue(details('recording_started'))
    resumeInterruptedRecordings()
    await vi.waitFor(() => {
      // The event is sent again at each attempt, because the engine may not yet have noticed that
      // the first request failed. The audio must still be sent only once.
      window.dispatchEvent(new Event('online'))
      expect(sessionOf('unsent')?.phase).toBe('output')
    })
    expect(sdk.retryUploadRecording.mock.calls).toEqual([['unsent']])
  })

  it.each(['upload_failed', 'end_recording_failed'] as const)(
    'finishes a recording that failed with "%s" when the network returns, though not at the first try',
    async (code) => {
      vi.useFakeTimers({ toFake: ['setTimeout'] })
      onTestFinished(() => void vi.useRealTimers())
      // Called while the store is still empty, to have the engine listen for the network. The
      // failed session is added afterwards.
      resumeInterruptedRecordings()
      const failed = {
        phase: 'error',
        error: { code, message: '' },
        user_status: 'recording_started',
      } as const
      store().setSessionV2Content('s1', failed)
      const leaveScreen = markSessionOnScreen('next patient')
      sdk.sessions.getSessionDetails.mockResolvedValue(details('recording_started'))
      // The first try after the network returns fails too. No second "online" event follows, so
      // the engine has to try again by itself within the ten seconds that the test skips.
      sdk.retryUploadRecording.mockResolvedValueOnce({ ok: false, status_code: 1005 })
      window.dispatchEvent(new Event('online'))
      await vi.waitFor(() => expect(shownAlerts()).toEqual(['The recording could not be uploaded']))
      vi.advanceTimersByTime(10_000)
      await vi.waitFor(() => expect(sessionOf('s1')?.phase).toBe('output'))
      expect(sdk.sessions.endSession.mock.calls.map(([, id]) => id)).toEqual(['s1'])
      expect(shownAlerts()).toEqual([])
      leaveScreen()
    },
  )

  it('says whose session a recording that is sent late has become', async () => {
    resumeInterruptedRecordings()
    store().setSessionV2Content('s1', {
      phase: 'error',
      error: { code: 'upload_failed', message: '' },
      user_status: 'recording_started',
      patient_details: { oid: 'kiran', username: 'Kiran', age: 27, biologicalSex: 'O' },
    })
    const { data, ...response } = details('init')
    // The service now has Ravi for a session that was recorded as Kiran's. The audio is sent all
    // the same, but the doctor has to be told, and by the name that was on the screen during the
    // visit.
    const patient_details = { oid: 'ravi', username: 'Ravi' }
    sdk.sessions.getSessionDetails.mockResolvedValue({ ...response, data: { ...data, patient_details } })
    hasCopies.mockResolvedValue(true)
    window.dispatchEvent(new Event('online'))
    await vi.waitFor(() =>
      expect(shownAlerts()).toEqual(["Check the patient and the context of Kiran's visit"]),
    )
    toast.dismiss('patient-s1')
  })

  it.each([
    ['commit', 'output'],
    ['cancelled', undefined],
  ])(
    'offers a recording for download if another computer has set its session to "%s" before it was sent',
    async (status, phase) => {
      resumeInterruptedRecordings()
      store().setSessionV2Content('s1', {
        phase: 'error',
        error: { code: 'upload_failed', message: '', failed_files: ['1.mp3'] },
        user_status: 'init',
      })
      hasCopies.mockResolvedValue(true)
      // The first question about the session fails, so the engine can't yet know that it was
      // closed elsewhere. Only a real answer may lead to the offer of a download.
      sdk.sessions.getSessionDetails.mockResolvedValueOnce({ ok: false, status_code: 1005 })
      sdk.sessions.getSessionDetails.mockResolvedValue(details(status))
      await vi.waitFor(() => {
        window.dispatchEvent(new Event('online'))
        expect(shownAlerts()).toEqual(['A recording could not be sent'])
      })
      toast.dismiss('refused-s1')
      await vi.waitFor(() => expect(sessionOf('s1')?.phase).toBe(phase))
    },
  )

  it.each([
    ['keeps a visit that another computer has recorded into a session', null, 1],
    ['discards a recording that this one had sent in a session', PROCESSING_FAILED, 2],
  ])('%s discarded offline', async (_, error, cancels) => {
    const id = await record()
    // With this error, the recording had already been sent from here, so a later "commit" is this
    // computer's own and the discard still applies. Without it, the "commit" must come from
    // another computer, whose visit has to be kept. That gives two cancels or one.
    if (error) setSessionError(id, error)
    sdk.cancelSession.mockResolvedValueOnce({ success: false, status_code: 1005 })
    discardSessionById(id, () => {})
    await vi.waitFor(() => expect(sdk.cancelSession).toHaveBeenCalledOnce())
    sdk.sessions.getSessionDetails.mockResolvedValue(details('commit'))
    resumeInterruptedRecordings()
    await vi.waitFor(() => expect(localStorage.getItem('nalvoscribe.pending_session_cancels')).toBeNull())
    expect(sdk.cancelSession).toHaveBeenCalledTimes(cancels)
  })

  it('retries the cancel of a session discarded offline, never uploads it, and then erases its audio', async () => {
    const id = await record()
    vi.spyOn(blobStore, 'list').mockResolvedValue(['1.mp3'])
    const overwrite = vi.spyOn(blobStore, 'put').mockResolvedValue()
    const offline = { success: false, status_code: 1005 }
    // Fails twice: at the discard itself and at the first resume. The second resume makes the
    // third call, which succeeds.
    sdk.cancelSession.mockResolvedValueOnce(offline).mockResolvedValueOnce(offline)
    discardSessionById(id, () => {})
    sdk.sessions.getSessionDetails.mockResolvedValue(details('recording_started'))
    sdk.sessions.getSessionHistory.mockResolvedValueOnce({
      ok: true,
      status_code: 200,
      data: [id, 'unsent'].map((txn_id) => ({ txn_id, user_status: 'recording_started' })),
    })
    resumeInterruptedRecordings()
    await vi.waitFor(() => expect(sessionOf('unsent')?.phase).toBe('output'))
    expect(sdk.retryUploadRecording.mock.calls).toEqual([['unsent']])
    expect(await loadSession(id)).toBe(false)
    // While the cancel is still pending, the audio has to stay as it is. It is overwritten with an
    // empty file only after the service has confirmed the cancel.
    expect(overwrite).not.toHaveBeenCalledWith(id, '1.mp3', expect.anything())

    resumeInterruptedRecordings()
    await vi.waitFor(() => expect(overwrite).toHaveBeenCalledWith(id, '1.mp3', new Uint8Array()))
    expect(localStorage.getItem('nalvoscribe.pending_session_cancels')).toBeNull()
    expect(sdk.cancelSession.mock.calls.map(([sessionId]) => sessionId)).toEqual([id, id, id])
  })

  it('remembers an offline discard across sign-outs, and retries it only as the same doctor', async () => {
    rememberUser('asha', undefined)
    const id = await record()
    sdk.cancelSession.mockResolvedValueOnce({ success: false, status_code: 1005 })
    discardSessionById(id, () => {})
    await clearLocalUserData()

    rememberUser('vikram', undefined)
    await repeatPendingCancels()
    await clearLocalUserData()
    // One cancel so far, the failed one at the discard. Signing in as another doctor must neither
    // send a second nor drop the note, which also has to outlive both sign-outs.
    expect([sdk.cancelSession.mock.calls.length, hasPendingCancel(id)]).toEqual([1, true])

    sdk.sessions.getSessionDetails.mockResolvedValue(details('init'))
    rememberUser('asha', undefined)
    await repeatPendingCancels()
    expect([sdk.cancelSession.mock.calls.length, hasPendingCancel(id)]).toEqual([2, false])
  })

  it('retries the discards that an earlier build stored', async () => {
    sdk.sessions.getSessionDetails.mockResolvedValue(details('init'))
    // Ids separated by a space, with no doctor noted beside them. Both must still be read and
    // cancelled, in this order.
    localStorage.setItem('nalvoscribe.pending_session_cancels', 'old-1 old-2')
    await repeatPendingCancels()
    expect(sdk.cancelSession.mock.calls.map(([sessionId]) => sessionId)).toEqual(['old-1', 'old-2'])
    expect(hasPendingCancel('old-2')).toBe(false)
  })

  it("leaves another computer's recording alone", async () => {
    hasCopies.mockResolvedValue(false)
    store().setSessionV2Content('s1', cutShort)
    resumeInterruptedRecordings()
    // Waits until the engine has looked for local audio. Otherwise the checks that nothing was
    // sent would pass before it had done anything.
    await vi.waitFor(() => expect(hasCopies).toHaveBeenCalled())
    expect(sessionOf('s1')?.phase).toBe('idle')
    expect(sdk.retryUploadRecording).not.toHaveBeenCalled()
  })
})

it('pauses after five minutes of silence, and reminds a doctor who does not use the window', async () => {
  const id = await record()
  const notify = vi.spyOn(getPlatform().notifier, 'show').mockClear()
  const silence = () => sdk.audio(id, { type: 'silence_warning', data: { durationMs: 10_000 } })
  // Each warning stands for 10 seconds of silence. These 29 make 290 seconds, one short of the
  // five-minute pause. Speech then sets the count back to zero, so the next 29 don't pause either,
  // and only the one after them does.
  for (let warning = 1; warning < 30; warning++) silence()
  expect(store().warningMessage).toBe("Your voice isn't audible. Please speak a little louder.")
  sdk.audio(id, { type: 'user_speech', data: { isSpeaking: true } })
  expect(store().warningMessage).toBeUndefined()
  for (let warning = 1; warning < 30; warning++) silence()
  expect(sessionOf(id)?.phase).toBe('recording')
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  silence()
  expect(sessionOf(id)?.phase).toBe('paused')
  expect(sdk.pauseRecording).toHaveBeenCalledOnce()
  expect(shownAlerts()).toEqual(['The recording was paused'])
  expect(notify).toHaveBeenCalledOnce()
  resumeRecording()
  expect(shownAlerts()).toEqual([])
})

it('neither pauses for silence nor counts the time while it waits at its length limit', async () => {
  const id = await record()
  const silence = () => sdk.audio(id, { type: 'silence_warning', data: { durationMs: 10_000 } })
  store().setSessionV2Content(id, { phase: 'error', error: { code: 'chunk_limit_reached', message: '' } })
  // With 31 warnings the limit of 30 is passed, yet nothing may happen: the recording already
  // waits, and a pause would replace the phase that tells the doctor why.
  for (let warning = 1; warning <= 31; warning++) silence()
  const frame = new Float32Array(1)
  sdk.audio(id, { type: 'frame_processed', data: { isSpeech: 1, notSpeech: 0, frame, duration: 1 } })
  expect(sessionOf(id)).toMatchObject({ phase: 'error', session_duration: 0 })
  expect(store().warningMessage).toBeUndefined()
})

it('says that the microphone is gone until one is back, and pauses after five minutes', async () => {
  const id = await record()
  const change = (isConnected: boolean) => sdk.audio(id, { type: 'microphone_change', data: { isConnected } })
  const silence = () => sdk.audio(id, { type: 'silence_warning', data: { durationMs: 10_000 } })
  change(false)
  // Without a microphone, advice to speak louder would be misleading, so only the alert about the
  // microphone may show. The silence is still counted towards the pause.
  for (let warning = 1; warning < 30; warning++) silence()
  expect(store().warningMessage).toBeUndefined()
  expect(shownAlerts()).toEqual(['No microphone, so you are not being recorded'])
  change(true)
  expect(shownAlerts()).toEqual([])
  change(false)
  // Paused by hand while the microphone is gone. Its return must not resume the recording, and the
  // doctor has to be told that it is still paused.
  pauseRecording()
  change(true)
  const title = 'The microphone is back. The recording is still paused.'
  expect(toast.getToasts()).toContainEqual(
    expect.objectContaining({ title: expect.stringContaining(title) as string }),
  )
  change(false)
  resumeRecording()
  for (let warning = 1; warning <= 30; warning++) silence()
  expect(sessionOf(id)?.phase).toBe('paused')
  await endRecording()
  expect(shownAlerts()).toEqual([])
})

it('says when the computer slept during a recording, but not when only the page was blocked', async () => {
  vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  const id = await record()
  // Lets modules that are loaded on demand finish loading, so that whatever they set up is in
  // place before the clock is moved.
  await vi.dynamicImportSettled()
  const frame = new Float32Array(1)
  const hear = (duration: number) => {
    sdk.audio(id, { type: 'frame_processed', data: { isSpeech: 1, notSpeech: 0, frame, duration } })
    vi.advanceTimersByTime(2000)
  }
  // Moves the clock without running any timers, which is how a sleeping computer, or a blocked
  // page, looks to the code.
  const skipMinute = () => vi.setSystemTime(Date.now() + 60_000)
  skipMinute()
  // The audio adds up to 2 + 40 + 24 + 2 = 68 seconds, and so does the time: the skipped 60 and
  // four steps of 2. The page was only blocked, and the audio was delivered late. In the second
  // round 4 seconds are heard in 64, so a minute is really lost.
  for (const caughtUp of [2, 40, 24, 2]) hear(caughtUp)
  expect(shownAlerts()).toEqual([])
  skipMinute()
  for (const heard of [2, 2]) hear(heard)
  expect(shownAlerts()).toEqual(['Part of the visit was not recorded'])
  await endRecording()
  toast.dismiss()
})

it('resets the silence count after a manual pause', async () => {
  const id = await record()
  const silence = () => sdk.audio(id, { type: 'silence_warning', data: { durationMs: 10_000 } })
  // 29 warnings before the pause and one after it would make 30 and pause the recording again, if
  // resuming did not start a new count.
  for (let warning = 1; warning < 30; warning++) silence()
  pauseRecording()
  resumeRecording()
  silence()
  expect(sessionOf(id)?.phase).toBe('recording')
  expect(store().warningMessage).toBe("Your voice isn't audible. Please speak a little louder.")
})

it('names the patient of a resumed recording while another one is on screen', async () => {
  const id = await record()
  changeSession(id, { patient_details: handoff('Ravi').patient })
  pauseRecording()
  // Another session is on screen, so the message needs the patient's name in front. The returned
  // function takes the mark back when the test ends, as it would otherwise affect later tests.
  onTestFinished(markSessionOnScreen('next patient'))
  resumeRecording()
  const title = 'Ravi: The recording goes on.'
  expect(toast.getToasts()).toContainEqual(expect.objectContaining({ title }))
})

it('refuses to end or pause when nothing is recording', async () => {
  pauseRecording()
  await endRecording()
  // A failed upload is an "error" phase as well, but unlike the length limit it has no recording
  // left to end. `endRecording` has to tell them apart by the error's code.
  store().setSessionV2Content('s1', { phase: 'error', error: { code: 'upload_failed', message: '' } })
  store().setRecordingSessionId('s1')
  await endRecording()
  expect(sdk.pauseRecording).not.toHaveBeenCalled()
  expect(sdk.endRecording).not.toHaveBeenCalled()
})
