/*
 * Follows one window through a clinic day and checks that the name on screen and the patient in
 * the recorded session agree. Patients are opened, swapped by the front desk or reopened from the
 * list, and recordings are started from the card, the keyboard and the program's menu. After each
 * start, the sessions held by the service are matched to patients by their ids. The order of the
 * steps matters, since the final check compares the full list of recordings.
 */
import type { Page } from 'playwright-core'
import { expect, it, onTestFinished } from 'vitest'
import { sleep } from '../common/sleep.ts'
import { appointmentFor } from '@services/sample/appointments.ts'
import { pastSessions } from '@services/sample/past-sessions.ts'
import { clinicPatients } from '@services/sample/patients.ts'
import { samplePatients, type SamplePatient } from '@services/sample/people.ts'
import { bringForward, openApp } from './harness/app.ts'
import { startClinic } from './harness/clinic.ts'
import { heldSessions, recordedSeconds, recordSpeech } from './harness/consultation.ts'

const { ravi, meera, john } = samplePatients
const bhavna = clinicPatients.find(({ name }) => name === 'Bhavna Demo')!

/** The real limit is 500, which takes hours. */
async function limitRecordingsToOneChunk(page: Page): Promise<void> {
  // Rewrites the app's scripts on their way to the browser: a comparison such as "getFileCount()
  // >= limit" becomes "getFileCount() >= 1". A script without that text passes through unchanged.
  await page.route(/\.js$/, async (route) => {
    const response = await route.fetch()
    const script = await response.text()
    await route.fulfill({
      response,
      body: script.replace(/(getFileCount\(\)\s*>=\s*)\w+/, (_all, comparison: string) => `${comparison}1`),
    })
  })
  // The scripts were loaded before the route existed, so only a reload makes the lower limit take
  // effect.
  await page.reload()
}

it('records the patient whose name is on screen, however the recording starts', async () => {
  const { services, database } = await startClinic()
  const speech = recordSpeech()
  onTestFinished(speech.remove)
  const { page, program } = await openApp({ services, microphone: speech.microphone })
  await limitRecordingsToOneChunk(page)
  // Slow answers leave a gap between the press and the session, in which the wrong patient could
  // slip in.
  services.fail({ path: '/sessions', delayMs: 400 })

  const sidebar = page.getByRole('complementary', { name: 'Sidebar' })
  const cardOf = ({ name }: SamplePatient) => sidebar.getByRole('listitem').filter({ hasText: name })
  const isOnScreen = ({ name }: SamplePatient) =>
    page.getByRole('button', { name: 'Edit patient details' }).getByText(name).waitFor()
  // Looks up the registered keys by their ending, because the part before "+S" isn't fixed here.
  const pressShortcut = async () => {
    const { shortcuts } = await program.call('desk')
    await program.call(
      'pressShortcut',
      shortcuts.find((keys) => keys.endsWith('+S'))!,
    )
  }
  async function prepare(patient: SamplePatient): Promise<void> {
    await cardOf(patient).getByText(patient.name).click()
    await isOnScreen(patient)
    // The name can appear before recording is possible, so both are awaited.
    await page.getByText('Ready to transcribe').waitFor()
  }
  /** The patients whose sessions were recorded, as the service knows them. */
  const recorded = async () =>
    (await heldSessions(services.url))
      .filter(({ id, userStatus }) => userStatus && !pastSessions.some((past) => past.id === id))
      .map((session) => clinicPatients.find(({ oid }) => JSON.stringify(session).includes(oid))?.name)
      .reverse()
  async function expectRecordingOf(patient: SamplePatient): Promise<void> {
    await isOnScreen(patient)
    await recordedSeconds(page, 2)
    // The sample sessions are left out and the list runs from oldest to newest, so the last name
    // belongs to the recording now running.
    expect((await recorded()).at(-1)).toBe(patient.name)
  }

  // The front desk corrects the patient of an appointment that the doctor has opened
  await sidebar.getByRole('tab', { name: 'Queue' }).click()
  await prepare(ravi)
  // Puts Bhavna into the appointment that is open as Ravi's. The card then starts the recording
  // while his page is still on screen.
  database.put('appointments/sample-appointment-3', appointmentFor(bhavna, '9:30', 'CK'))
  await cardOf(bhavna).getByRole('button', { name: 'Start recording' }).click()
  await expectRecordingOf(bhavna)
  // A double press ends the recording, and starts nothing
  await pressShortcut()
  // Long enough for the first press to act, and short enough to count as a double press.
  await sleep(400)
  await pressShortcut()
  await page.getByText('Session complete').waitFor()
  await isOnScreen(bhavna)

  // Of two prepared patients, the first one is opened again
  await prepare(meera)
  await prepare(john)
  await sidebar.getByRole('tab', { name: 'Sessions' }).click()
  const visitsOfMeera = sidebar.getByRole('listitem').filter({ hasText: meera.name })
  // Until the list is up to date, it has only her last visit
  await visitsOfMeera.nth(1).waitFor()
  // The first entry is the visit just prepared, ahead of her earlier one. John was opened last, so
  // a start that used the latest patient would record him.
  await visitsOfMeera.first().click()
  await isOnScreen(meera)
  await page.keyboard.press('Alt+s')
  await expectRecordingOf(meera)
  await page.keyboard.press('Alt+s')
  await page.getByText('Session complete').waitFor()

  await sidebar.getByRole('tab', { name: 'Queue' }).click()
  await prepare(john)
  await bringForward(page)
  await program.call('pressMenu', 'Start Recording')
  await expectRecordingOf(john)
  // At the length limit, the shortcut still ends this recording
  await page.getByText('This recording has reached its length limit.').waitFor({ timeout: 60_000 })
  await cardOf(john).getByText('Paused').waitFor()
  // The recording is already paused by the limit, so this press has to end it and not resume it or
  // start another.
  await pressShortcut()
  await page.getByText('Session complete').waitFor()
  await isOnScreen(john)
  // Exactly three, in this order: a session begun by the second press of the double one would
  // appear here as an extra entry.
  expect(await recorded()).toEqual([bhavna.name, meera.name, john.name])
})
