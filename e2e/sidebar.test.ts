/*
 * Drives the sidebar in a real page against a clinic started for the test, covering the queue,
 * recording from a patient's row and the session history. State is set up through `database` and
 * `services`, actions go through accessible roles, and results are read from the page or from what
 * the services hold. Because the page updates on its own schedule, steps wait for a visible sign
 * or a polled condition before the next action. The later steps of the first test rely on the
 * appointment and session made by the earlier ones.
 */
import { expect, it, onTestFinished } from 'vitest'
import { appointmentFor } from '@services/sample/appointments.ts'
import { clinicPatients } from '@services/sample/patients.ts'
import { openApp } from './harness/app.ts'
import { startClinic } from './harness/clinic.ts'
import { heldSessions, recordedSeconds, recordSpeech } from './harness/consultation.ts'
import { until } from './harness/until.ts'

it('a patient checks in, is recorded from their card, and ends up in the history', async () => {
  const { services, database } = await startClinic()
  const speech = recordSpeech()
  onTestFinished(speech.remove)
  const { page, program } = await openApp({ services, microphone: speech.microphone })
  const sidebar = page.getByRole('complementary', { name: 'Sidebar' })
  // Locators are resolved again at each use, so a row found by name keeps working after the list
  // re-renders and also matches in the Sessions tab.
  const rowOf = (name: string) => sidebar.getByRole('listitem').filter({ hasText: name })
  const patient = clinicPatients[20]!
  const card = rowOf(patient.name)
  // Reads the document on each call, because its status and metadata change while the test runs.
  const appointment = () => database.get('appointments/walk-in') as { status: string; meta_data?: object }

  await sidebar.getByRole('tab', { name: 'Queue 10' }).click()
  await rowOf('Meera Sample').waitFor()
  // Added only after the queue has shown ten, so the step from 10 to 11 proves that an open list
  // takes in a new appointment.
  database.put('appointments/walk-in', appointmentFor(patient, '8:00', 'CK'))
  await sidebar.getByRole('tab', { name: 'Queue 11' }).waitFor()
  await until('the patient in the tray', async () =>
    (await program.call('desk')).trays[0]?.items?.some(({ label }) => label?.includes(patient.name)),
  )

  await card.getByRole('button', { name: 'Start recording' }).click()
  await card.getByText('Recording...').waitFor()
  await page.getByRole('button', { name: 'Edit patient details' }).getByText(patient.name).waitFor()
  // While one patient is being recorded, a second recording can't be started from another row.
  expect(await rowOf('Meera Sample').getByRole('button', { name: 'Start recording' }).isDisabled()).toBe(true)
  await recordedSeconds(page, 2)
  await page.getByRole('button', { name: 'End session' }).click()
  await card.getByRole('img', { name: 'Session ended' }).waitFor()

  const [session] = await heldSessions(services.url)
  // This is matched against serialised JSON, so the three keys must stand next to each other in
  // this order. The id ties the link to the session that the services hold.
  const link = `"txn_id":"${session!.id}","context_synced":false,"completed":true`
  await until('the completed link', () => JSON.stringify(appointment().meta_data).includes(link))
  await card.getByRole('button', { name: /^More for/ }).click()
  await page.getByRole('menuitem', { name: 'End visit' }).click()
  // The status below is read once without polling, so the row must be gone first.
  await card.waitFor({ state: 'detached' })
  expect(appointment().status).toBe('CMNP')

  // The list grows as it is scrolled
  await until('the last patient', async () => {
    // The wheel scrolls whatever is under the pointer, hence the hover. The last row is looked up
    // anew on each attempt, so every round starts from the current end of the list, and a count of
    // 0 keeps the polling going.
    await sidebar.getByRole('listitem').last().hover()
    await page.mouse.wheel(0, 500)
    return rowOf('Priya Sample').count()
  })
  // Its first match would be out of sight above
  const search = sidebar.getByLabel('Search queue')
  // The row has no box until it is rendered. Its position is then undefined, which fails the
  // comparison and is retried by the poll.
  await search.fill('e')
  await expect
    .poll(async () => (await rowOf('Meera Sample').boundingBox())?.y)
    .toBeGreaterThan((await search.boundingBox())!.y)
  await search.fill('')

  await sidebar.getByRole('tab', { name: 'Sessions' }).click()
  await sidebar.getByRole('button', { name: 'New Session', exact: true }).click()
  await rowOf('Session Created').waitFor()
  await rowOf(patient.name).getByRole('img', { name: 'Completed' }).waitFor()
  // Opening the history row must lead to the very session that was recorded from the card, not
  // just to some session page.
  await rowOf(patient.name).getByRole('button').first().click()
  await page.waitForURL(`**/session?id=${session!.id}`)
})

it('a sidebar that starts without its services recovers when the network is back', async () => {
  const { services } = await startClinic()
  // The faults are set before the app opens, so that its first requests already meet them.
  for (const path of ['/firebase', '/configuration/', '/transaction/history'])
    services.fail({ path, drop: true })
  const { page } = await openApp({ services })
  const sidebar = page.getByRole('complementary', { name: 'Sidebar' })

  await sidebar.getByText('Failed to fetch session history').waitFor()
  await sidebar.getByRole('tab', { name: 'Queue' }).click()
  await sidebar.getByText("Couldn't load your clinic's queue.").waitFor()
  await page.getByRole('button', { name: 'Start transcribing' }).waitFor()

  await page.context().setOffline(true)
  // Waits until the page itself has noticed the loss. The faults are then cleared while it is
  // still offline, so requests made on reconnecting get real answers.
  await page.waitForFunction(() => !navigator.onLine)
  services.clearFaults()
  await page.context().setOffline(false)
  await sidebar.getByText('Meera Sample').waitFor()

  // The empty state can only be shown now that the queue has loaded
  await sidebar.getByRole('button', { name: 'View queue for other dates' }).click()
  // The digit filter leaves the day buttons, and `pressed: false` skips the selected day. The last
  // match is a day with no patients waiting.
  await page
    .getByRole('dialog')
    .getByRole('button', { pressed: false })
    .filter({ hasText: /\d/ })
    .last()
    .click()
  await page.getByText('All patients in queue have been attended').waitFor()
  await sidebar.getByRole('tab', { name: 'Sessions' }).click()
  await sidebar.getByText('Yesterday').waitFor()
})

it('keeps the sessions in place when older ones come in above them', async () => {
  const { services } = await startClinic()
  // A higher number means an older session, one minute apart: number 3 is created 180 seconds
  // before number 0.
  const session = (number: number) => ({
    txn_id: `s${number}`,
    created_at: 1_770_000_000 - number * 60,
    processing_status: 'success',
    patient_details: { name: `Patient ${number}` },
  })
  // Two pages of ten give numbers 0 to 9 and 10 to 19, and the empty page at offset 20 ends the
  // list.
  for (const [offset, count] of [
    [0, 10],
    [10, 10],
    [20, 0],
  ] as const) {
    const data = Array.from({ length: count }, (_, index) => session(offset + index))
    services.fail({ path: `/history.*offset=${offset}$/`, status: 200, delayMs: 500, body: { data } })
  }
  const { page } = await openApp({ services })
  await page.getByRole('tab', { name: 'Sessions' }).click()
  await page.getByRole('button', { name: 'Sort sessions' }).click()
  await page.getByRole('button', { name: 'Time (Ascending)' }).click()
  await page.keyboard.press('Escape')

  // In ascending order the newest session is at the bottom, so older pages are inserted above it
  // and would push it down if the scroll position were not corrected.
  const newest = page.getByText('Patient 0', { exact: true })
  await newest.hover()
  await page.mouse.wheel(0, 1000)
  // The wheel call returns before scrolling has finished, so the position is taken after a pause.
  await page.waitForTimeout(300)
  const place = await newest.boundingBox()
  // A non-zero status means that the request has been answered. The pause after it gives the page
  // time to render before the positions are compared.
  await until('all sessions', () =>
    services.log.some(({ path, status }) => path.endsWith('offset=20') && status),
  )
  await page.waitForTimeout(300)
  expect(await newest.boundingBox()).toEqual(place)
})
