/*
 * Replays a table of actions on the cards of three patients, and after each one compares the
 * cards, the header, the stored session and the appointment with the expected state. `states` is
 * the model: a step changes its own patient and, but for a replaced patient, leaves the others
 * alone, so a control that disturbs another card fails as well. The steps build on each other and
 * have to run in order. A second test checks that a card stays under a moving pointer while the
 * queue grows.
 */
import { expect, it, onTestFinished } from 'vitest'
import { appointmentFor, sampleAppointments, sampleColleague } from '@services/sample/appointments.ts'
import { clinicPatients } from '@services/sample/patients.ts'
import type { SamplePatient } from '@services/sample/people.ts'
import { openApp } from './harness/app.ts'
import { startClinic } from './harness/clinic.ts'
import { recordSpeech, untilFreeToLeave } from './harness/consultation.ts'

/** The card's icon or button, the text in the session's header, the stored session's phase, and the appointment. */
const STATES = {
  waiting: ['Start recording', 'Start transcribing', 'created', 'CK'],
  recording: ['Recording...', 'End session', 'recording', 'CK'],
  paused: ['Paused', 'Resume', 'recording', 'CK'],
  failed: ['Start recording', 'We could not upload your recording', 'recording', 'CK'],
  done: ['Session ended', 'Session complete', 'completed', 'CK with notes'],
  ended: ['Visit ended', 'Session complete', 'completed', 'CMNP with notes'],
}
type State = keyof typeof STATES
/**
 * One selector for each icon in `STATES`. Joined with commas, they find whichever one a card
 * shows.
 */
const ICONS = Object.values(STATES).map(([icon]) => `[aria-label="${icon}"]`)

const patientOf = (name: string) => clinicPatients.find((patient) => patient.name === name)!
const [zoya, chetan, gauri] = [
  patientOf('Zoya Sample'),
  patientOf('Chetan Sample'),
  patientOf('Gauri Example'),
]

/** What the doctor uses, and the state of the patient who is on screen afterwards. The others keep theirs. */
const STEPS: [patient: SamplePatient, control: string, state: State][] = [
  [zoya, 'Card', 'waiting'],
  [chetan, 'Card', 'waiting'],
  [zoya, 'Start recording', 'recording'],
  [zoya, 'Card', 'recording'],
  [zoya, 'Pause', 'paused'],
  [zoya, 'Card', 'paused'],
  [zoya, 'Resume', 'recording'],
  [zoya, 'End session', 'done'],
  [chetan, 'Start new session', 'recording'],
  [chetan, 'End session without a network', 'failed'],
  [chetan, 'Card', 'failed'],
  [zoya, 'Card', 'done'],
  [zoya, 'Start new session', 'recording'],
  [zoya, 'Discard session', 'done'],
  // Opening it again retries the upload
  [chetan, 'Card', 'done'],
  // It was the wrong card, and a colleague's patient
  [gauri, 'Replace patient', 'done'],
  [chetan, 'Start recording', 'recording'],
  [chetan, 'End visit', 'ended'],
  [gauri, 'Reload', 'done'],
  [chetan, 'Card', 'ended'],
  [chetan, 'Reopen at the front desk', 'done'],
]

/**
 * Only the parts of a stored session that `read` compares. `a_id` leads from the session to its
 * appointment.
 */
interface HeldSession {
  id: string
  phase: string
  fields: { patient_details?: { name: string }; additional_data?: { a_id: string } }
}
interface Appointment {
  patient_oid: string
  status: string
  meta_data?: { scribe_sessions: Record<string, { txn_id: string; completed: boolean }[]> }
}

it('shows and stores the same patient and state after each control of the queue', async () => {
  const { services, database } = await startClinic()
  const speech = recordSpeech()
  onTestFinished(speech.remove)
  const appointmentOf = (oid = '') => database.get(`appointments/${oid}`) as Appointment | undefined
  // Appointments are stored under the patient's own oid, so checking in twice overwrites the first
  // one. The old `meta_data` is carried over because it links the sessions: after "End visit", a
  // new check-in turns "CMNP with notes" into "CK with notes", not into plain "CK". Chetan is
  // always booked with the colleague.
  const checkIn = (patient: SamplePatient) => {
    const { meta_data } = appointmentOf(patient.oid) ?? {}
    const more = { meta_data, ...(patient === chetan && { doctor_oid: sampleColleague.oid }) }
    database.put(`appointments/${patient.oid}`, appointmentFor(patient, '8:00', 'CK', more))
  }
  // Blanks the sample appointments before the three patients are checked in, so that the queue is
  // theirs.
  for (const path of Object.keys(sampleAppointments())) database.put(path, {})
  // A `Map` keeps the order of its first insertions even when a value is set again. The icons read
  // from the page and the expected ones therefore line up by position.
  const states = new Map<SamplePatient, State>([zoya, chetan, gauri].map((patient) => [patient, 'waiting']))
  for (const patient of states.keys()) checkIn(patient)

  const { page } = await openApp({ services, microphone: speech.microphone })
  const header = page.getByRole('main').locator('header').first()
  const sidebar = page.getByRole('complementary', { name: 'Sidebar' })
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
  const cardOf = ({ name }: SamplePatient) => sidebar.getByRole('listitem').filter({ hasText: name })
  const openCard = async (patient: SamplePatient) => {
    await sidebar.getByRole('tab', { name: 'Queue' }).click()
    await cardOf(patient).getByRole('button').first().click()
  }
  // Returns a control rather than running one, so that it fits into the table below.
  const pickFromMenu = (name: string) => async (patient: SamplePatient) => {
    await cardOf(patient)
      .getByRole('button', { name: /^More for/ })
      .click()
    await page.getByRole('menuitem', { name, exact: true }).click()
  }
  // The patient shown before the current step. It is the first step's patient at the start, and
  // moves on only after a control has run.
  let onScreen = zoya
  // Controls that need more than one press, a certain card or no page at all. Names that are
  // missing here, such as "Pause", are pressed as buttons.
  const controls: Record<string, (patient: SamplePatient) => Promise<void>> = {
    Card: openCard,
    'Start recording': (patient) => cardOf(patient).getByRole('button', { name: 'Start recording' }).click(),
    'Start new session': pickFromMenu('Start new session'),
    'End visit': pickFromMenu('End visit'),
    'End session without a network': async () => {
      // The fault is lifted only once the header reports the failure. Lifted earlier, a retry
      // could succeed and the step would never reach "failed". Left in place, opening the card
      // later could not finish the upload.
      services.fail({ method: 'POST', path: '/storage/', status: 503 })
      await press('End session')
      await header.getByText('We could not upload your recording').waitFor()
      services.clearFaults()
    },
    'Discard session': async (patient) => {
      // The second press confirms the first. Opening the card again then brings back the patient's
      // earlier, completed session.
      await press('Discard session')
      await press('Discard this session')
      await openCard(patient)
    },
    'Replace patient': async ({ name }) => {
      // The session leaves the patient on screen, who has none afterwards. In the table, Chetan
      // goes from "done" back to "waiting" while Gauri takes over his finished session.
      states.set(onScreen, 'waiting')
      await header.getByRole('button', { name: 'Edit patient details' }).click()
      await press('Unlink patient')
      await page.getByRole('dialog').waitFor({ state: 'detached' })
      await press('Search or add patient')
      await page.keyboard.type(name)
      await page.getByRole('option', { name }).filter({ hasText: 'yrs' }).click()
    },
    Reload: async (patient) => {
      // The end of the visit may still be on its way back, though the queue shows it already
      await untilFreeToLeave(page)
      await page.reload()
      await openCard(patient)
    },
    'Reopen at the front desk': async (patient) => checkIn(patient),
  }

  // Gathers the four views in one object, so that a single poll can wait until they all agree. The
  // chain starts at the header: the session is the one whose id is shown there, and its `a_id`
  // finds the appointment. A link to the wrong visit thus shows up as a wrong `patient_oid`.
  const read = async () => {
    const icons = [...states.keys()].map((patient) => cardOf(patient).locator(ICONS.join()))
    const shown = await header.innerText()
    const held = (await (await fetch(`${services.url}/recording-sessions/held`)).json()) as HeldSession[]
    const session = held.find(({ id }) => shown.includes(id))
    const { patient_details, additional_data } = session?.fields ?? {}
    const appointment = appointmentOf(additional_data?.a_id)
    const links = Object.values(appointment?.meta_data?.scribe_sessions ?? {}).flat()
    // "with notes" needs a completed link to this very session. Another session's link on the same
    // appointment does not count.
    const hasNotes = links.some(({ txn_id, completed }) => txn_id === session?.id && completed)
    return {
      cards: await Promise.all(icons.map((icon) => icon.getAttribute('aria-label'))),
      header: shown,
      session: [patient_details?.name, session?.phase],
      appointment: [appointment?.patient_oid, `${appointment?.status}${hasNotes ? ' with notes' : ''}`],
    }
  }

  await sidebar.getByRole('tab', { name: 'Queue' }).click()
  // Chetan is booked with a colleague, so his card is listed only for all doctors. The "Completed"
  // queue is added for the visit that ends in the course of the steps.
  await sidebar.getByLabel('Doctor').click()
  await page.getByRole('option', { name: 'All Doctors' }).click()
  await press('Choose queues')
  await page.getByRole('checkbox', { name: 'Completed' }).click()
  await page.keyboard.press('Escape')
  for (const [patient, control, state] of STEPS) {
    // A control from the table returns a promise, which is never nullish, so `press` runs only for
    // names without an entry.
    await (controls[control]?.(patient) ?? press(control))
    // Set after the control has run, as "Replace patient" first resets the previous patient
    // through `onScreen`.
    states.set(patient, state)
    onScreen = patient
    const [, text, phase, appointment] = STATES[state]
    // The header must show the name before the state's text. The `s` flag lets `.*` run across the
    // line breaks between them.
    await expect.poll(read, { message: `${patient.name}: ${control}` }).toEqual({
      cards: [...states.values()].map((one) => STATES[one][0]),
      header: expect.stringMatching(RegExp(`${patient.name}.*${text}`, 's')) as string,
      session: [patient.name, phase],
      appointment: [patient.oid, appointment],
    })
    // "Pause" and "End session" ignore a press in a recording's first second
    if (state === 'recording') await page.waitForTimeout(1000)
  }
})

it('opens the card that the doctor was on the way to, though the front desk adds a patient above it', async () => {
  const { services, database } = await startClinic()
  const { page } = await openApp({ services })
  await page.getByRole('tab', { name: 'Queue' }).click()
  const card = page.getByRole('list', { name: 'Appointments' }).getByRole('listitem').nth(3)
  // Position and name are taken before the queue changes. The click goes to this old position, and
  // must still open this patient.
  const { x, y } = (await card.boundingBox())!
  const name = /\w+ (Sample|Example|Demo)/.exec(await card.innerText())![0]
  // In the page, since a busy machine may delay the moves of a test until the pointer seems to rest
  await page.evaluate(() => {
    // `clientX` alternates between 100 and 0 every 50 ms, so the document sees a pointer that
    // never rests.
    let clientX = 0
    const move = () => {
      clientX = 100 - clientX
      document.dispatchEvent(new MouseEvent('mousemove', { clientX }))
    }
    move()
    setInterval(move, 50)
  })
  // The early time, 0:05, is meant to place the new patient above the chosen card. If the list
  // moved at once, the click would hit a neighbour.
  database.put('appointments/walk-in', appointmentFor(clinicPatients.at(-1)!, '0:05', 'CK'))
  await page.waitForTimeout(1000)
  await page.mouse.click(x + 80, y + 20)
  await page.getByRole('main').getByText(name).first().waitFor()
})
