/*
 * Runs manual and automatic sends against a local services server that holds the appointments and
 * serves the PDFs, while the patient directory and WhatsApp are mocks. Each test stores its own
 * completed appointment, sends it, then compares the result with the state in the database and the
 * calls to WhatsApp. The database and the auto-sender's rate window outlive a test; the daily
 * count, the faults and the signed-in user are reset before each.
 */
import { setDailyCount, whatsappApi } from '../whatsapp.testing'
import { terminate } from 'firebase/firestore'
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { getFirestoreDb } from '@/core/realtime'
import { settings } from '@/core/settings'
import { useAppStore } from '@/core/store'
import { fetchPatientsBulk, type PatientInfo } from '@/features/patient'
import { scribeService } from '@/features/recording/engine'
import { partnerSystems } from '@services/integrations/index.ts'
import { realtimeDatabase } from '@services/realtime/index.ts'
import { appointmentFor, prescribedFor } from '@services/sample/appointments.ts'
import { samplePatients } from '@services/sample/people.ts'
import { startServices, type ServicesServer } from '@services/server.ts'
import { getWhatsAppDailyCount } from '../daily-counter'
import { setPrescriptionWhatsAppStatus } from './appointment-delivery'
import { sendAutomatically } from './auto-sender'
import { sendPrescriptionViaWhatsApp } from './send-prescription'

// Use the browser builds, as the page does, instead of the packages' Node builds.
const packages = vi.hoisted(() => '../../../../../node_modules/@firebase')
vi.mock('firebase/auth', () => import(`${packages}/auth/dist/esm/index.js`))
vi.mock('firebase/firestore', () => import(`${packages}/firestore/dist/index.esm.js`))
vi.mock('@/features/patient', async (original) => ({
  ...(await original<object>()),
  fetchPatientsBulk: vi.fn(),
}))
// Spying keeps the real database writes, yet lets a test make a single one fail.
vi.mock('./appointment-delivery', { spy: true })

const { ravi } = samplePatients
const database = realtimeDatabase()
let services: ServicesServer
let appointments = 0

// Port 0 takes any free port, so the settings get the address only once the server is up, and
// before a test opens the database.
beforeAll(async () => {
  services = await startServices({ services: [database, ...partnerSystems()], port: 0 })
  settings.realtimeDatabase.standIn = services.url
})
beforeEach(() => {
  vi.clearAllMocks()
  services.clearFaults()
  setDailyCount(0)
  useAppStore.setState({ loggedInUserDetails: null })
  // The wrong patient comes first, so taking the first result instead of matching the oid would
  // fail. The relative and Ravi have one number written in two ways: both come down to the digits
  // 19175550123.
  vi.mocked(fetchPatientsBulk).mockResolvedValue([
    { oid: 'another', fullName: 'Someone Else', mobile: '9000000009' },
    { oid: 'relative', fullName: 'Uma Sample', mobile: '+1 917 555 0123' },
    { oid: ravi.oid, fullName: ravi.name, mobile: '9175550123', ccd: '+1' },
  ] as PatientInfo[])
})
// The client says goodbye with a request of its own, so the server stays up until that has reached
// its log.
afterAll(async () => {
  await terminate(await getFirestoreDb())
  await vi.waitFor(() => expect(services.log.some(({ path }) => path.includes('TYPE=terminate'))).toBe(true))
  await services.close()
})

/**
 * Fresh ids (a1, a2 and so on) keep an earlier test's state from blocking a send. The fields in
 * `more` win over the defaults, so a test can blank one out.
 */
function completed(more: object = {}): string {
  const id = `a${++appointments}`
  const fields = { ...prescribedFor(ravi, services.url), ...more }
  database.put(`appointments/${id}`, appointmentFor(ravi, '9:30', 'CM', fields))
  return id
}
/**
 * Reads the server's own data, not the client's view of it.
 */
const stateOf = (id: string) =>
  (database.get(`appointments/${id}`) as { prescription_whatsapp_status?: string })
    .prescription_whatsapp_status

it('sends once, to the patient of the appointment, when two callers ask at the same time', async () => {
  const id = completed()
  const results = await Promise.all([sendPrescriptionViaWhatsApp(id), sendPrescriptionViaWhatsApp(id)])
  // Either caller may win the transaction, so the order is left open. The loser finds SENDING or
  // SENT, and maySend refuses both.
  expect(results).toContainEqual({ success: true, state: 'SENT', patientName: ravi.name })
  expect(results).toContainEqual(expect.objectContaining({ reason: 'already_sent' }))
  expect(whatsappApi.sendDocument.mock.calls).toMatchObject([
    [{ phoneNumber: '+19175550123', fileName: `prescription-${id}.pdf` }],
  ])
  expect([stateOf(id), getWhatsAppDailyCount()]).toEqual(['SENT', 1])
})

// The first two are refused before SENDING is written, so no state appears. Later failures replace
// SENDING: PENDING for a missing number or the daily limit, FAILED for the rest. The PDF faults
// have no `times`, so they also meet the retry; the one with status 200 fails because its body
// lacks the %PDF mark.
it.each([
  ['not_completed', undefined, { status: 'CMNP' }, () => {}],
  ['no_prescription_url', undefined, { prescription_url: '' }, () => {}],
  ['mobile_missing', 'PENDING', { patient_oid: '' }, () => {}],
  ['mobile_missing', 'PENDING', { patient_oid: 'unknown' }, () => {}],
  ['daily_limit_reached', 'PENDING', {}, () => setDailyCount(20)],
  ['pdf_fetch_failed', 'FAILED', {}, () => services.fail({ path: '/prescriptions/', status: 404 })],
  [
    'pdf_fetch_failed',
    'FAILED',
    {},
    () => services.fail({ path: '/prescriptions/', status: 200, body: { error: 'The link has expired' } }),
  ],
  [
    'whatsapp_disconnected',
    'FAILED',
    {},
    () => whatsappApi.getStatus.mockResolvedValueOnce({ status: 'connecting' }),
  ],
])('returns %s, leaves the state %s and sends nothing (%j)', async (reason, state, fields, arrange) => {
  const id = completed(fields)
  arrange()
  expect(await sendPrescriptionViaWhatsApp(id)).toMatchObject({ success: false, reason })
  expect(stateOf(id)).toBe(state)
  expect(whatsappApi.sendDocument).not.toHaveBeenCalled()
})

// The second column is what the session service returns. Null counts as unreadable even after the
// retry, so the send is held back. The relative has another oid but the same digits, which is
// enough to send. An empty patient, or an `init` session without documents, is left out of the
// comparison.
it.each([
  ['another patient', { patient_details: { oid: 'another', name: 'Someone Else' } }, 'PENDING'],
  ['an unregistered patient', { patient_details: { name: 'Walk-in' } }, 'PENDING'],
  ['nobody knows whom', null, 'PENDING'],
  ['a relative with the same phone', { patient_details: { oid: 'relative', name: 'Uma' } }, 'SENT'],
  ['the same patient', { patient_details: { oid: ravi.oid, name: ravi.name } }, 'SENT'],
  ['no patient', { patient_details: {} }, 'SENT'],
  [
    'another patient, but was never used',
    { user_status: 'init', patient_details: { oid: 'another', name: 'Someone Else' } },
    'SENT',
  ],
])("when the visit's session is for %s (%j), is %s", async (_who, data, state) => {
  // The appointment lists its sessions under the doctor's oid, so this has to match the `doctor`
  // key below for s1 to be looked up.
  useAppStore.getState().setLoggedInUserDetails({ oid: 'doctor' })
  const details = vi.spyOn(scribeService, 'getSessionDetails').mockResolvedValue({ ok: true, data } as never)
  const id = completed({ meta_data: { scribe_sessions: { doctor: [{ txn_id: 's1' }] } } })
  const onMissingMobile = vi.fn<() => null>(() => null)
  await sendPrescriptionViaWhatsApp(id, { onMissingMobile })
  expect(details).toHaveBeenCalledWith('s1', false, 'v2')
  expect(stateOf(id)).toBe(state)
  // Counts of prompts and sends: a doubtful recipient leads to one prompt and no send, a settled
  // one to the reverse.
  expect([onMissingMobile, whatsappApi.sendDocument].map(({ mock }) => mock.calls.length)).toEqual(
    state === 'SENT' ? [0, 1] : [1, 0],
  )
})

it('marks FAILED on an error before the send, and retries a failed write of SENT after it', async () => {
  const id = completed()
  const failure = new Error('No directory')
  // Two rejections, because the directory lookup is retried once and a single one would go
  // unnoticed.
  vi.mocked(fetchPatientsBulk).mockRejectedValueOnce(failure).mockRejectedValueOnce(failure)
  await expect(sendPrescriptionViaWhatsApp(id)).rejects.toThrow('No directory')
  expect(stateOf(id)).toBe('FAILED')
  // SENDING is written by the transaction, so this rejection hits the write of SENT. The send can
  // start at all because FAILED may be tried again.
  vi.mocked(setPrescriptionWhatsAppStatus).mockRejectedValueOnce(new Error('Refused'))
  expect(await sendPrescriptionViaWhatsApp(id)).toMatchObject({ success: true })
  expect(stateOf(id)).toBe('SENT')
})

it('sends although one request of each kind has failed', async () => {
  useAppStore.getState().setLoggedInUserDetails({ oid: 'doctor' })
  const data = { patient_details: { oid: 'relative', name: 'Uma' } }
  // The first answer is not ok and the later ones are. The session, the directory and the PDF each
  // have their own single retry, so three separate failures still end in a send.
  vi.spyOn(scribeService, 'getSessionDetails')
    .mockResolvedValue({ ok: true, data } as never)
    .mockResolvedValueOnce({ ok: false } as never)
  vi.mocked(fetchPatientsBulk).mockRejectedValueOnce(new Error('No directory'))
  services.fail({ path: '/prescriptions/', status: 503, times: 1 })
  const id = completed({ meta_data: { scribe_sessions: { doctor: [{ txn_id: 's1' }] } } })
  expect(await sendPrescriptionViaWhatsApp(id)).toMatchObject({ success: true })
})

it('keeps the page open while a prescription is being sent', async () => {
  // dispatchEvent returns false when a listener cancels the event, which is how a page asks to
  // stay open. The guard must be in place as soon as the call returns, before anything is awaited.
  const mayLeave = () => dispatchEvent(new Event('beforeunload', { cancelable: true }))
  const sending = sendPrescriptionViaWhatsApp(completed())
  expect(mayLeave()).toBe(false)
  await sending
  expect(mayLeave()).toBe(true)
})

it('lets only one send take the last slot of the daily limit', async () => {
  setDailyCount(19)
  const [first, second] = [completed(), completed()]
  let finish = (_result: object) => {}
  // Holds the first send open after it has taken slot 20. The second must be refused although
  // nothing has been confirmed yet, so the slot has to count from the start of a send.
  whatsappApi.sendDocument.mockReturnValueOnce(new Promise((resolve) => (finish = resolve)))
  const sending = sendPrescriptionViaWhatsApp(first)
  await vi.waitFor(() => expect(whatsappApi.sendDocument).toHaveBeenCalled(), 15_000)
  expect(await sendPrescriptionViaWhatsApp(second)).toMatchObject({ reason: 'daily_limit_reached' })
  finish({ success: true })
  await sending
  expect(getWhatsAppDailyCount()).toBe(20)
})

it('sends automatically only when allowed and within the rate limit, and never resets SENT', async () => {
  const prefs = { send_via_linked_device: true, allow_partner_emr_auto_send: true, auto_send_rate_limit: 1 }
  // With a limit of 1, the first id never gets past the preferences, the second uses the only slot
  // and the third becomes PENDING. The fourth is over the limit too, but the transaction's check
  // leaves SENT alone. No earlier test here sends automatically, so the rate window starts empty.
  const ids = [completed(), completed(), completed(), completed({ prescription_whatsapp_status: 'SENT' })]
  await sendAutomatically(ids[0]!, null)
  await sendAutomatically(ids[0]!, { ...prefs, allow_partner_emr_auto_send: false })
  for (const id of ids.slice(1)) await sendAutomatically(id, prefs)
  expect(ids.map(stateOf)).toEqual([undefined, 'SENT', 'PENDING', 'SENT'])
  // A minute later, with the clock set back by an hour
  vi.setSystemTime(Date.now() - 3_600_000)
  // The window is measured with performance.now, so only this jump matters: 61,000 ms is past the
  // 60,000 ms window, the old start drops out and the PENDING appointment can go. Measured by the
  // date, the hour set back would keep the slot taken.
  const counted = vi.spyOn(performance, 'now').mockReturnValue(performance.now() + 61_000)
  await sendAutomatically(ids[2]!, prefs).finally(vi.useRealTimers)
  counted.mockRestore()
  expect(stateOf(ids[2]!)).toBe('SENT')
})
