/*
 * Drives the rendered `PatientPicker` by keyboard and mouse, with the real store and patient
 * actions behind it and mocks in place of the patient directory and the scribe service. `show`
 * puts a session into the store before it renders the picker for it. Tests about timing hold a
 * response back with `later`, act while it is pending, and then settle it. What counts is the
 * requests sent, the toasts shown and what the session holds in the end.
 */
import { act, cleanup, render, screen, waitFor } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { getStorage } from '@/core/platform'
import { watchToasts } from '@/core/stand-ins.testing'
import {
  markSessionOnScreen,
  sessionOf,
  useAppStore,
  type PatientRecord,
  type SessionContent,
} from '@/core/store'
import { dobFromAge } from '@/features/patient'
import { scribeService, whenCreated } from '@/features/recording/engine'
import { later } from '@/features/recording/engine/sdk.testing'
import { handleReplaceAttachment, handleReplaceLinkedSession } from '../context/context-links'
import { note } from '../session.testing'
import { PatientPicker } from './patient-picker'
import './picker-views'

/**
 * Hoisted because `vi.mock` factories are moved above the imports, where an ordinary constant
 * would not be initialised yet.
 */
const directory = vi.hoisted(() => ({
  searchPatientByPrefix: vi.fn<(prefix: string) => Promise<object[]>>(),
  createPatient: vi.fn<(body: object) => Promise<object>>(),
  updatePatient: vi.fn<(update: { id: string; data: object }) => Promise<object>>(),
  patients: { get: vi.fn<() => Promise<object>>() },
}))
// Hands the mocked directory straight to the callback, so a rejection set on one of its functions
// reaches the patient actions unchanged.
vi.mock('@/features/patient/with-patient-directory', () => ({
  withPatientDirectory: async (_workspace: string, call: (sdk: object) => unknown) => call(directory),
}))
// The rest of the engine stays real, since the patient actions also take `patientToastId` from it.
vi.mock('@/features/recording/engine', async (original) => ({
  ...(await original<object>()),
  whenCreated: vi.fn(),
  scribeService: {
    patchSessionStatus: vi.fn(),
    addSessionContext: vi.fn(),
    removeSessionContext: vi.fn(),
    getSessionHistory: vi.fn(),
  },
}))

/**
 * A parameter of type `never` accepts the real signature, and the loose `object` result lets tests
 * answer with just the fields that matter.
 */
const patch = vi.mocked<(patch: never, id?: string) => Promise<object>>(scribeService.patchSessionStatus)
const addContext = vi.mocked<(request: never) => Promise<object>>(scribeService.addSessionContext)
const removeContext = vi.mocked<(request: never) => Promise<object>>(scribeService.removeSessionContext)
const history = vi.mocked<(request: never) => Promise<object>>(scribeService.getSessionHistory)
/**
 * A refusal is a resolved value here, not a rejection, so it takes the `result.success` path in
 * `writePatient` and not a `catch`.
 */
const refused = { success: false, error: { message: '' } }

/**
 * The date of birth is computed from the age, so he is 46 on whatever day the tests run. The space
 * in his number is there to check that just the digits are sent.
 */
const ravi: PatientRecord = {
  oid: 'p1',
  fln: 'Ravi Sample',
  gen: 'M',
  dob: dobFromAge(46),
  mobile: '98765 43210',
  username: 'SC1',
}
/**
 * The same man as a session stores him. Mind `username`: here it is the full name, while in the
 * directory record above it is the UHID, SC1.
 */
const linkedRavi = { patient_details: { oid: 'p1', username: 'Ravi Sample', age: 46, biologicalSex: 'M' } }

let sessionId = ''
const button = (name: string | RegExp) => screen.findByRole('button', { name })

/**
 * Writes the session before rendering, because the actions refuse a session that the store doesn't
 * have. Tests of a session that is still being created override `created_at` with an empty string.
 */
function show(content: Partial<SessionContent> = {}, disabled = false) {
  useAppStore.getState().setSessionV2Content(sessionId, { created_at: '1', ...content })
  const onStartRecording = vi.fn()
  render(<PatientPicker sessionId={sessionId} disabled={disabled} onStartRecording={onStartRecording} />)
  return { user: userEvent.setup(), onStartRecording }
}

/** The request that links him waits until `link` is settled. */
async function findRavi() {
  const link = later<object>()
  patch.mockReturnValue(link.promise)
  const { user } = show()
  await user.keyboard('/rav')
  return { user, link, option: await screen.findByRole('option', { name: /46 yrs/ }) }
}

beforeEach(() => {
  // Also removes answers left over from `mockResolvedValueOnce`, so the defaults have to be set
  // after it.
  vi.resetAllMocks()
  // A new id for each test: `patient-actions.ts` keeps unfinished links and unconfirmed patients
  // in maps by session, and those outlive the reset of the store.
  sessionId = crypto.randomUUID()
  useAppStore.setState({ ...useAppStore.getInitialState(), workspaceID: 'w1' })
  directory.searchPatientByPrefix.mockResolvedValue([ravi])
  directory.createPatient.mockResolvedValue({ oid: 'new' })
  directory.patients.get.mockResolvedValue(ravi)
  patch.mockResolvedValue({ success: true })
  removeContext.mockResolvedValue({ ok: true, status_code: 200 })
  history.mockResolvedValue({ ok: true, status_code: 200, data: [] })
})
afterEach(cleanup)

describe('searching', () => {
  it('links the match once, with the digits of its number, before the page may close', async () => {
    // `dispatchEvent` returns false when a listener has cancelled the event, which is how the page
    // asks the browser to hold back a close.
    const mayLeave = () => window.dispatchEvent(new Event('beforeunload', { cancelable: true }))
    const { user, link } = await findRavi()
    // The second Enter asks for the same patient while the first link is pending. `runAction`
    // turns it away as in flight, so a single request is expected below.
    await user.keyboard('{Enter}{Enter}')
    expect(mayLeave()).toBe(false)
    link.settle({ success: true })

    await button(/^Edit patient details/)
    await waitFor(() => expect(mayLeave()).toBe(true))
    // The age goes out as a string and the number as digits without the space: '98765 43210'
    // becomes 9876543210.
    expect(patch.mock.calls).toEqual([
      [
        { patient_details: { oid: 'p1', name: 'Ravi Sample', age: '46', gender: 'M', mobile: 9876543210 } },
        sessionId,
      ],
    ])
  })

  it.each(['closed the list', 'gone on to another session'])(
    'keeps a failure on screen if the doctor has %s',
    async (action) => {
      const toasts = watchToasts()
      const { user, link } = await findRavi()
      await user.keyboard('{Enter}')
      // Either way the list that started the link is no longer in front of the doctor, so the
      // failure has to appear as a toast that names the patient.
      if (action === 'closed the list') await user.keyboard('{Escape}')
      else onTestFinished(markSessionOnScreen('next'))
      link.settle({ success: false, error: { message: 'Bad Gateway' } })
      await waitFor(() => expect(toasts).toEqual(['Ravi Sample: Failed to link patient to session.']))
    },
  )

  it('links none of several matches by an Enter that was pressed before they could be read', async () => {
    // Both matches read the same on screen and differ just in their id, so the request below shows
    // which one was taken.
    directory.searchPatientByPrefix.mockResolvedValue([ravi, { ...ravi, oid: 'p2' }])
    const { user } = show()
    await user.keyboard('/rav')
    await screen.findAllByRole('option', { name: /46 yrs/ })
    await user.keyboard('{Enter}')
    expect(patch).not.toHaveBeenCalled()
    // Moving through the list shows that it has been read, so this Enter counts. It links the
    // second match, p2.
    await user.keyboard('{ArrowDown}{Enter}')
    await button(/^Edit patient details/)
    expect(patch.mock.calls).toMatchObject([[{ patient_details: { oid: 'p2' } }, sessionId]])
  })

  it('says that there may be more matches than it lists', async () => {
    // A list of 20 brings up the hint, while the 19 that the next search returns are taken as
    // complete.
    const patients = Array.from({ length: 20 }, (_, index) => ({ ...ravi, oid: `p${index}` }))
    directory.searchPatientByPrefix.mockResolvedValueOnce(patients).mockResolvedValue(patients.slice(1))
    const { user } = show()
    await user.keyboard('/ra')
    await screen.findByText(/^More patients may match/)
    await user.keyboard('v')
    await waitFor(() => expect(screen.getAllByRole('option', { name: /46 yrs/ })).toHaveLength(19))
    expect(screen.queryByText(/^More patients may match/)).toBeNull()
  })

  it('sends no age for a patient without a date of birth', async () => {
    directory.searchPatientByPrefix.mockResolvedValue([{ ...ravi, dob: '' }])
    const { user } = show()
    await user.keyboard('/rav')
    await screen.findByRole('option', { name: /Sample/ })
    await user.keyboard('{Enter}')
    await button(/^Edit patient details/)
    // `toEqual` treats an undefined key as absent, so this checks that no age value is sent, be it
    // 0, an empty string or NaN.
    expect(patch.mock.calls).toEqual([
      [{ patient_details: { oid: 'p1', name: 'Ravi Sample', gender: 'M', mobile: 9876543210 } }, sessionId],
    ])
  })

  // The first number is wrapped in invisible direction marks, as copied text can be, and has a
  // dial code. The second has a leading zero. Both must be searched for as the bare ten digits.
  it.each(['\u202a+91 98765 43210\u202c', '098765 43210'])(
    'finds the number 9876543210 by %s',
    async (typed) => {
      const { user } = show()
      await user.keyboard('/')
      // Pasting enters the whole text at once, so the first search already has the complete
      // number.
      await user.paste(typed)
      await screen.findByRole('option', { name: /46 yrs/ })
      expect(directory.searchPatientByPrefix.mock.calls[0]?.[0]).toBe('9876543210')
    },
  )

  it('drops the response to an older search', async () => {
    const older = later<object[]>()
    // The search for "ra" stays open while the one for "rax" is answered at once with nothing, so
    // the responses arrive in the wrong order.
    directory.searchPatientByPrefix.mockImplementation(async (text) => (text === 'ra' ? older.promise : []))
    const { user } = show()
    await user.keyboard('/ra')
    // Without this wait, the x could be typed before the search for "ra" has gone out, and there
    // would be no older response to drop.
    await waitFor(() => expect(directory.searchPatientByPrefix).toHaveBeenCalled())
    await user.keyboard('x')
    await screen.findByText('No patients found for “rax”')
    // `act` lets the late response work its way through before the next line checks that it
    // changed nothing. Checking too early would prove nothing.
    await act(async () => older.settle([ravi]))
    expect(screen.queryByRole('option', { name: /46 yrs/ })).toBeNull()
  })

  it('distinguishes a failed search from an empty one', async () => {
    directory.searchPatientByPrefix.mockRejectedValue(new Error('down'))
    await show().user.keyboard('/ra')
    await screen.findByText('Could not search right now. You can still add a new patient.')
    expect(screen.queryByText(/No patients found/)).toBeNull()
  })

  it('links under the id that the server gives a session still being created', async () => {
    const creation = later<string>()
    vi.mocked(whenCreated).mockReturnValue(creation.promise)
    // Marks the session as the new one, which makes `runAction` wait for `whenCreated` before it
    // sends anything.
    useAppStore.getState().setNewSessionId(sessionId)
    const { user } = show({ created_at: '' })
    await user.keyboard('/rav')
    await user.click(await screen.findByRole('option', { name: /46 yrs/ }))
    expect(patch).not.toHaveBeenCalled()

    // The server's session must be in the store before its id arrives, because `perform` refuses
    // an id that `sessionOf` doesn't find.
    useAppStore.getState().setSessionV2Content('server-id', { created_at: '1' })
    creation.settle('server-id')
    await waitFor(() => expect(sessionOf('server-id')?.patient_details?.oid).toBe('p1'))
  })

  it('links the last of several choices on a slow network, and says so meanwhile', async () => {
    const [creation, link] = [later<string>(), later<object>()]
    vi.mocked(whenCreated).mockReturnValue(creation.promise)
    // Holds back just the first link. Later ones get the default success from `beforeEach`.
    patch.mockReturnValueOnce(link.promise)
    directory.searchPatientByPrefix.mockResolvedValue(
      ['Ravi One', 'Ravi Two', 'Ravi Three'].map((fln) => ({ ...ravi, oid: fln, fln })),
    )
    directory.patients.get.mockResolvedValue({ ...ravi, fln: 'Ravi Three' })
    useAppStore.getState().setNewSessionId(sessionId)
    const { user } = show({ created_at: '' })
    await user.keyboard('/rav')
    await user.click(await screen.findByRole('option', { name: /One/ }))
    screen.getByRole('option', { name: /One.*Linking/ })
    await user.keyboard('{Escape}')
    await button('Linking Ravi One…')

    // From here on the screen knows the session by the server's id
    useAppStore.getState().setSessionV2Content('server-id', { created_at: '1' })
    creation.settle('server-id')
    await waitFor(() => expect(patch).toHaveBeenCalledOnce())
    // Renders the picker anew under the server's id. The pending link must still show there, which
    // works because `runAction` registers the latest run under the new id as well.
    cleanup()
    sessionId = 'server-id'
    const { user: doctor } = show()
    await button('Linking Ravi One…')
    await doctor.keyboard('/rav')
    await doctor.click(await screen.findByRole('option', { name: /Two/ }))
    // Both choices wait for Ravi One's request. Choosing Three marks Two as replaced before its
    // turn comes, so Two is never sent.
    await doctor.click(screen.getByRole('option', { name: /Three/ }))
    link.settle({ success: true })
    await waitFor(() => expect(sessionOf('server-id')?.patient_details?.username).toBe('Ravi Three'))
    // Two requests for three choices: One was already on its way and could not be taken back, Two
    // was skipped, and Three ran last and holds.
    expect(patch.mock.calls).toMatchObject(
      ['Ravi One', 'Ravi Three'].map((name) => [{ patient_details: { name } }, 'server-id']),
    )
    await button(/^Edit patient details.*Ravi Three/)
  })

  it('does not bring back a session that was discarded during the link', async () => {
    const { user, link, option } = await findRavi()
    await user.click(option)
    await waitFor(() => expect(patch).toHaveBeenCalled())
    // The session goes while the request is pending. `writePatient` looks it up again after the
    // response and stops if it is gone; writing the patient then could bring it back.
    await act(async () => {
      useAppStore.getState().clearSessionV2Content(sessionId)
      link.settle({ success: true })
    })
    expect(sessionOf(sessionId)).toBeUndefined()
  })

  it('stays closed for a slash in a sentence whose editor has gone', async () => {
    const { user } = show()
    // No field has the focus, so the keys reach the page itself. The slash follows other typed
    // text, and so must not count as the shortcut that opens the search.
    await user.keyboard('BP 120/')
    expect(screen.queryByRole('combobox')).toBeNull()
  })

  it('stays closed while disabled', async () => {
    const { user } = show({}, true)
    await user.keyboard('/')
    await user.click(await button('Search or add patient'))
    expect(screen.queryByRole('combobox')).toBeNull()
  })
})

describe('adding', () => {
  it('creates one patient however often the link fails, and then starts', async () => {
    // The first two links are refused and the third gets the default success, which gives three
    // attempts for one patient.
    patch.mockResolvedValueOnce(refused).mockResolvedValueOnce(refused)
    const toasts = watchToasts()
    const { user, onStartRecording } = show()
    await user.keyboard('/Z{Enter}')
    const age = await screen.findByRole('textbox', { name: 'Age' })
    // An age in months, such as 6/12, is not accepted: the form asks for whole years and can't be
    // saved.
    await user.type(age, '6/12')
    await user.click(await button('Female'))
    await screen.findByText('Whole years')
    expect((await button('Save patient')).hasAttribute('disabled')).toBe(true)
    await user.clear(age)
    // A decimal is accepted but cut to whole years: 15.5 ends up as the age 15 in the last check.
    await user.type(age, '15.5')
    await user.click(await button('Save and start'))
    await waitFor(() =>
      expect(toasts).toEqual(['Z: Failed to link patient to session.', 'The recording has not started']),
    )
    // Nothing has changed since the failed link, so `ensureInDirectory` finds the same body in
    // `awaitingLink` and returns the id without creating or updating anyone.
    await user.click(await button('Save patient'))
    await waitFor(() => expect(patch).toHaveBeenCalledTimes(2))
    expect(directory.updatePatient).not.toHaveBeenCalled()
    expect(onStartRecording).not.toHaveBeenCalled()

    // Completes Z to "Zoya ", which is sent as "Zoya". The body now differs but the form is the
    // same, so the patient already created is corrected under the id "new" instead of a second one
    // being made.
    await user.type(screen.getByRole('textbox', { name: 'Full name' }), 'oya ')
    await user.click(await button('Save and start'))
    await waitFor(() => expect(onStartRecording).toHaveBeenCalledOnce())
    expect(directory.createPatient).toHaveBeenCalledOnce()
    expect(directory.updatePatient.mock.calls[0]?.[0]).toMatchObject({ id: 'new', data: { fln: 'Zoya' } })
    expect(sessionOf(sessionId)?.patient_details).toMatchObject({ oid: 'new', username: 'Zoya', age: 15 })
  })

  it('creates no second patient when only the response was lost', async () => {
    // Acts as a directory that stores the patient but whose answer never arrives: searches find
    // the patient from now on, while the call itself fails.
    directory.createPatient.mockImplementationOnce(async (body) => {
      // All but the last must be passed over: the first has another date of birth, the second a
      // number that was not entered, and the twin is already known from another session. The twin
      // comes before the right one, so a match on details alone would link the wrong person.
      directory.searchPatientByPrefix.mockResolvedValue([
        { ...body, oid: 'older namesake', dob: '1990-01-01' },
        { ...body, oid: 'other namesake', mobile: '9876543210' },
        { ...body, oid: 'twin' },
        { ...body, oid: 'created' },
      ])
      throw new Error('timeout')
    })
    directory.searchPatientByPrefix.mockResolvedValue([])
    const patient_details = { ...linkedRavi.patient_details, oid: 'twin' }
    // Puts the twin's id into a session in the store, which is where `findCreated` collects the
    // patients that were seen before.
    useAppStore.getState().setSessionV2Content('seen before', { patient_details })
    const toasts = watchToasts()
    const { user } = show()
    await user.keyboard('/Zoya')
    await user.click(await screen.findByRole('option', { name: /as new patient/ }))
    await user.type(await screen.findByRole('textbox', { name: 'Age' }), '30')
    await user.click(await button('Female'))
    await user.click(await button('Save patient'))
    await waitFor(() => expect(toasts).toEqual(['Zoya: Failed to add patient.']))
    // Saving the same values again finds them in `unconfirmed`, so the directory is searched
    // before anything is created. That search returns "created", and no second create request
    // follows.
    await user.click(await button('Save patient'))
    await waitFor(() => expect(sessionOf(sessionId)?.patient_details?.oid).toBe('created'))
    expect(directory.createPatient).toHaveBeenCalledOnce()
  })

  it('links the second of two patients who are added on a slow network', async () => {
    const creation = later<object>()
    // Holds back just the first creation, Zoya's. Sita's gets the default answer, the id "new".
    directory.createPatient.mockReturnValueOnce(creation.promise)
    const { user } = show()
    const add = async (name: string) => {
      await user.keyboard(`/${name}`)
      await user.click(await screen.findByRole('option', { name: /as new patient/ }))
      await user.type(await screen.findByRole('textbox', { name: 'Age' }), '30')
      await user.click(await button('Female'))
      await user.click(await button('Save patient'))
    }
    await add('Zoya')
    await user.keyboard('{Escape}')
    await button('Linking Zoya…')
    // Neither patient has an id yet, so `isSamePatient` compares their details. Sita's differ, so
    // she replaces Zoya as the latest choice and is not turned away as a repeat.
    await add('Sita')
    creation.settle({ oid: 'zoya' })
    await button(/^Edit patient details.*Sita/)
  })

  it('stays open when a patient who was chosen before by mistake has been linked', async () => {
    const link = later<object>()
    patch.mockReturnValueOnce(link.promise)
    const { user } = show()
    await user.keyboard('/rav')
    await user.click(await screen.findByRole('option', { name: /46 yrs/ }))
    await user.click(screen.getByRole('option', { name: /as new patient/ }))
    // The age is typed in two halves with the link of the other patient finishing in between. The
    // form and the focus have to survive that for 3 and 0 to become 30.
    await user.type(await screen.findByRole('textbox', { name: 'Age' }), '3')
    link.settle({ success: true })
    await button(/^Edit patient details.*Ravi/)
    await user.keyboard('0')
    await user.click(await button('Female'))
    await user.click(await button('Save patient'))
    await waitFor(() => expect(sessionOf(sessionId)?.patient_details).toMatchObject({ oid: 'new', age: 30 }))
  })

  it('does not start once the doctor has moved on to the next patient', async () => {
    const creation = later<object>()
    directory.createPatient.mockReturnValue(creation.promise)
    useAppStore.getState().setRecordingSessionId(sessionId)
    const { user, onStartRecording } = show()
    await user.keyboard('/Z{Enter}')
    await user.type(await screen.findByRole('textbox', { name: 'Age' }), '15')
    await user.click(await button('Female'))
    await user.click(await button('Save and start'))
    // Moves the recording on to another session while the patient is still being created. The link
    // is still completed, but the recording must not start.
    act(() => useAppStore.getState().setRecordingSessionId('next'))
    await act(async () => creation.settle({ oid: 'new' }))
    await button(/^Edit patient details/)
    expect(onStartRecording).not.toHaveBeenCalled()
  })
})

describe('editing', () => {
  // Context that belongs to the patient. An edit has to leave it alone, while an unlink has to
  // remove both the past session and the attachment.
  const session_context = {
    past_sessions: [{ session_id: 's0', date_epoch: 1 }],
    visits: [],
    attachments: [{ id: 'd1' }],
  }
  async function openForm() {
    const { user } = show({ ...linkedRavi, session_context })
    await user.click(await button(/^Edit patient details/))
    await screen.findByRole('heading', { name: 'Edit patient' })
    return user
  }

  // The keys are added at the end of the field, so 46 becomes 47 and SC1 becomes SC10. The last
  // column is the whole update expected, with nothing about the other fields.
  it.each([
    ['Full name', ' Jr', { fln: 'Ravi Sample Jr' }],
    ['Age', '{Backspace}7', { dob: dobFromAge(47), is_age: true }],
    ['UHID', '0', { username: 'SC10' }],
  ])('leaves alone what the doctor has not changed: %s', async (name, keys, changed) => {
    // Two numbers in one field: the update must not send them back in any form, since the doctor
    // didn't touch them.
    directory.patients.get.mockResolvedValue({ ...ravi, mobile: '98765 43210, 98111 22222' })
    const user = await openForm()
    // The UHID comes from the directory and not from the session, so once it shows, the profile
    // has loaded.
    await screen.findByDisplayValue('SC1')
    await user.type(screen.getByRole('textbox', { name }), `${keys}{Enter}`)
    await waitFor(() => expect(patch).toHaveBeenCalled())
    expect(directory.updatePatient.mock.calls[0]?.[0].data).toEqual(changed)
    // The patient's id stays the same, so `setSessionPatient` writes directly and skips the
    // removal that would clear the context.
    expect(removeContext).not.toHaveBeenCalled()
  })

  // A corrected name, date of birth or gender makes an already published note outdated. The UHID
  // is not one of the fields for which `updatePatient` calls `offerToPublishAgain`, so that note
  // stays as it was.
  it.each([
    ['Full name', 'success', 'earlier_patient_details'],
    ['Full name', 'unconfirmed', 'earlier_patient_details'],
    ['UHID', 'success', 'success'],
  ])('after a correction of the %s, a note that was "%s" is "%s"', async (name, before, after) => {
    // The storage is shared by the rows, so an entry left by an earlier one could satisfy the
    // check at the end.
    getStorage().local.clear()
    const publish = { emr_webhook: { status: before } }
    const { user } = show({ ...linkedRavi, documents: [note('n1', { publish })] })
    await user.click(await button(/^Edit patient details/))
    await screen.findByDisplayValue('SC1')
    await user.type(screen.getByRole('textbox', { name }), '0{Enter}')
    await waitFor(() => expect(patch).toHaveBeenCalled())
    expect(sessionOf(sessionId)?.documents[0]?.publish.emr_webhook?.status).toBe(after)
    // The service doesn't know it, so the next start reads it here
    const stored = getStorage().local.get('nalvoscribe.pending_withdrawals')
    expect(stored?.includes(`"isKept":true`) ?? false).toBe(after !== 'success')
  })

  // The session was filed at the age of 44, and he is 46 now. Correcting the number leaves the
  // current age alone, so 44 is kept. An age of 47 differs from the one in `patientsByOid`, so it
  // counts as a correction and is sent.
  it.each([
    ['Mobile', 44, '{Backspace}1'],
    ['Age', 47, '{Backspace}7'],
  ])('after a correction of the %s, an earlier session has the age %i', async (name, age, keys) => {
    const patient_details = { ...linkedRavi.patient_details, age: 44 }
    const { user } = show({ patient_details, created_at: '2024-01-01T10:00:00Z' })
    await user.click(await button(/^Edit patient details/))
    await screen.findByDisplayValue('SC1')
    await user.type(screen.getByRole('textbox', { name }), `${keys}{Enter}`)
    await waitFor(() => expect(patch).toHaveBeenCalled())
    expect(patch.mock.calls[0]?.[0]).toMatchObject({ patient_details: { age: String(age) } })
  })

  it('keeps the caret and what was typed when the profile arrives late', async () => {
    const profile = later<object>()
    directory.patients.get.mockReturnValue(profile.promise)
    const user = await openForm()
    // Erases 46 and types the first digit before the profile arrives. The 2 that follows must land
    // behind the 5 to make 52; a field that was refilled or had lost its caret would give another
    // date of birth.
    await user.type(screen.getByRole('textbox', { name: 'Age' }), '{Backspace}{Backspace}5')
    profile.settle(ravi)
    await screen.findByDisplayValue('SC1')
    await user.keyboard('2{Enter}')
    await waitFor(() => expect(patch).toHaveBeenCalled())
    expect(directory.updatePatient.mock.calls[0]?.[0].data).toMatchObject({ dob: dobFromAge(52) })
  })

  it('keeps a change that was still being saved when the form was opened again', async () => {
    const save = later<object>()
    directory.updatePatient.mockReturnValueOnce(save.promise)
    const user = await openForm()
    await user.type(screen.getByRole('textbox', { name: 'Full name' }), ' Jr{Enter}{Escape}')
    await user.click(await button(/^Edit patient details/))
    // This save is turned away: the first edit is still running, and to `runAction` a second edit
    // of the same session is a repeat. The 47 has to stay in the form until it is saved below.
    await user.type(await screen.findByRole('textbox', { name: 'Age' }), '{Backspace}7{Enter}')
    directory.patients.get.mockResolvedValue({ ...ravi, fln: 'Ravi Sample Jr' })
    save.settle({})
    // The name saved first has to reach the reopened form without undoing the typed age. Otherwise
    // the next save would put the old name back.
    await screen.findByDisplayValue('Ravi Sample Jr')
    await user.click(await button('Save changes'))
    await waitFor(() => expect(patch).toHaveBeenCalledTimes(2))
    expect(sessionOf(sessionId)?.patient_details).toMatchObject({ username: 'Ravi Sample Jr', age: 47 })
  })

  it('reports a failed change also after the form was closed', async () => {
    const toasts = watchToasts()
    const save = later<object>()
    directory.updatePatient.mockReturnValue(save.promise)
    const user = await openForm()
    await screen.findByDisplayValue('SC1')
    await user.type(screen.getByRole('textbox', { name: 'Mobile' }), '{Backspace}1{Enter}')
    await user.keyboard('{Escape}')
    // The rejected promise is made just now, so the pending request fails after the form was
    // closed.
    save.settle(Promise.reject(new Error('Bad Gateway')))
    await waitFor(() => expect(toasts).toEqual(['Ravi Sample: Failed to update patient.']))
  })

  it('keeps the number and UHID that it could not load', async () => {
    directory.patients.get.mockRejectedValue(new Error('down'))
    const user = await openForm()
    await user.type(screen.getByRole('textbox', { name: 'Full name' }), ' Jr{Enter}')
    await waitFor(() => expect(patch).toHaveBeenCalled())
    // The form has neither number nor UHID to show here. Sending them as empty would erase what
    // the directory holds.
    expect(directory.updatePatient.mock.calls[0]?.[0].data).toEqual({ fln: 'Ravi Sample Jr' })
  })

  it("unlinks only together with the patient's context", async () => {
    // Fails the first removal of the context. As that comes before the patient is unlinked, the
    // patient and the context must both still be there afterwards.
    removeContext.mockResolvedValueOnce({ ok: false, status_code: 0 })
    const toasts = watchToasts()
    const user = await openForm()
    await screen.findByDisplayValue('SC1')
    await user.click(await button('Unlink patient'))
    await waitFor(() => expect(toasts).toEqual(['Ravi Sample: Failed to remove patient.']))
    expect(sessionOf(sessionId)).toMatchObject({ ...linkedRavi, session_context })

    await user.click(await button('Unlink patient'))
    await button('Search or add patient')
    expect(removeContext).toHaveBeenLastCalledWith({
      txn_id: sessionId,
      context: { past_sessions: ['s0'], attachments: [{ id: 'd1', patient_oid: 'p1' }] },
    })
    // A single request in all, from the second attempt: the first stopped before it reached the
    // session. An empty `patient_details` is what unlinks.
    expect(patch.mock.calls).toEqual([[{ patient_details: {} }, sessionId]])
    expect(sessionOf(sessionId)?.session_context).toEqual({})
  })

  it('waits for a link that is on its way, and then removes it too', async () => {
    const link = later<object>()
    addContext.mockReturnValue(link.promise)
    const user = await openForm()
    await screen.findByDisplayValue('SC1')
    // `void` keeps `act` from waiting for the link, which can't finish before `link` is settled
    // further down.
    await act(async () => void handleReplaceLinkedSession(sessionId, { txn_id: 's9' }))
    // Forgets the calls made so far but keeps the default answer, so the checks below see just
    // what the unlink removes.
    removeContext.mockClear()
    await user.click(await button('Unlink patient'))
    expect(removeContext).not.toHaveBeenCalled()

    link.settle({ ok: true, status_code: 200 })
    await button('Search or add patient')
    expect(removeContext.mock.calls).toMatchObject([[{ context: { past_sessions: ['s9'] } }]])
  })

  it('does not attach an upload that ends during the unlink', async () => {
    const unlink = later<object>()
    patch.mockReturnValue(unlink.promise)
    const user = await openForm()
    await screen.findByDisplayValue('SC1')
    await user.click(await button('Unlink patient'))
    // By now the context has been cleared and the unlink itself is pending. An attachment added at
    // this point would be missed by that clearing and stay behind for the next patient.
    await waitFor(() => expect(patch).toHaveBeenCalled())
    await handleReplaceAttachment(sessionId, { documentId: 'd2', name: 'Scan' })
    unlink.settle({ success: true })
    await button('Search or add patient')
    expect(addContext).not.toHaveBeenCalled()
  })
})
