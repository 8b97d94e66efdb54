/*
 * Checks which earlier sessions lead to a warning when a patient gets a new one. The test sets the
 * date back to create sessions in different states, returns to the present, and opens a queue card
 * for each of two patients. Four sessions must be reported, each under its own toast ID; those
 * left out of `prepared` must not be. A further check for the same opened session then has to stay
 * silent.
 */
import { expect, it, vi } from 'vitest'
import { changeSession, useAppStore } from '@/core/store'
import { connectStandIns } from '@/core/stand-ins.testing'
import { toast } from '@/core/ui'
import { documentSaveQueue } from '@/features/note/documents'
import {
  configureSDK,
  createSession,
  ensureContextDocument,
  scribeService,
} from '@/features/recording/engine'
import { warnIfPreparedElsewhere } from '@/features/session/context'
import { wireFeatures } from './wire-features'

const DAY = 86_400_000
/**
 * Appointments by ID, dated two days back, one day back and today. 'recorded', 'ravi' and 'meera'
 * have no entry, so looking them up gives undefined.
 */
const APPOINTMENTS = new Map([
  ['earlier', { full_date: new Date(Date.now() - 2 * DAY), status: 'CK' }],
  ['missed', { full_date: new Date(Date.now() - DAY), status: 'BK' }],
  ['rebooked', { full_date: new Date(), status: 'CN' }],
])
vi.mock('@/features/queue', async (original) => ({
  ...(await original<object>()),
  // The map may be read only inside this function: Vitest moves `vi.mock` above the imports, where
  // `APPOINTMENTS` has no value yet.
  readAppointment: async (id: string) => APPOINTMENTS.get(id),
}))

wireFeatures()

const patientNamed = (username: string) => ({ oid: username, username, age: 40, biologicalSex: 'F' })

/**
 * The patient reaches the session through the store, so the handoff must be set before
 * `createSession` is called.
 */
async function openCard(appointmentId: string, patient: ReturnType<typeof patientNamed>) {
  const rest = { doctorId: null, clinicId: null, teleLink: null, partnerSource: null }
  const handoff = { ...rest, partnerConversationId: null, appointmentId, patient }
  useAppStore.getState().setPendingQueueHandoff(handoff)
  return (await createSession({ force: true }))!
}

/**
 * Only the markdown carries the text here; the editor JSON stays an empty document.
 */
async function typeIn(sessionId: string) {
  const documentId = (await ensureContextDocument(sessionId))!
  const json = { type: 'doc', content: [] }
  await documentSaveQueue({ sessionId, documentId, json, markdown: 'Allergic to penicillin' })
}

it('says so when a patient gets another session after text was typed in one for this visit', async () => {
  await connectStandIns()
  configureSDK()
  const warning = vi.spyOn(toast, 'warning')
  const [meera, ravi] = [patientNamed('Meera'), patientNamed('Ravi')]
  const now = Date.now()

  // These visits have taken place, Meera's without a recording
  vi.setSystemTime(now - 2 * DAY)
  await typeIn(await openCard('earlier', meera))
  await typeIn((await createSession({ patient_details: ravi, force: true }))!)
  // One second later, so that Ravi's recorded session is newer than the one with his text, which
  // is then expected to cause no warning.
  vi.setSystemTime(now - 2 * DAY + 1000)
  changeSession(await openCard('recorded', ravi), { phase: 'processing' })

  // On the evening before, in a "New Session" and from the queue
  vi.setSystemTime(now - DAY)
  const prepared = [
    (await createSession({ patient_details: meera, force: true }))!,
    await openCard('missed', meera),
  ]
  // Kept out of `prepared` until after the typing loop, so that this session holds an attachment
  // but no text.
  const withReport = await openCard('rebooked', meera)
  vi.useRealTimers()
  // This session gets a context document without text and must not be reported.
  await ensureContextDocument((await createSession({ patient_details: meera, force: true }))!)
  // Before the patient was registered
  prepared.push((await createSession({ force: true }))!)
  for (const sessionId of prepared) await typeIn(sessionId)
  await scribeService.addSessionContext({ txn_id: withReport, context: { attachments: [{ id: 'report' }] } })
  prepared.push(withReport)

  // Drops warnings raised while the sessions were being set up, so that only the two cards opened
  // next count.
  warning.mockClear()
  await openCard('ravi', ravi)
  const opened = await openCard('meera', meera)
  // "Sessions" can't be opened while a patient from the queue is recorded
  useAppStore.getState().setQueueRecordingAppointmentId('appointment')
  // A set, so that a repeated warning for one session counts once: the size reaches 4 only when
  // four different sessions were named.
  const idsOf = () => new Set(warning.mock.calls.map(([, options]) => options?.id))
  await vi.waitFor(() => expect(idsOf().size).toBe(prepared.length), 15_000)
  expect(idsOf()).toEqual(new Set(prepared.map((id) => `prepared-${id}`)))
  expect(warning.mock.lastCall?.[1]?.description).toContain('once you have ended this recording')

  // The doctor has read the messages, and starts the recording
  warning.mockClear()
  await warnIfPreparedElsewhere(opened, meera)
  expect(warning).not.toHaveBeenCalled()
})
