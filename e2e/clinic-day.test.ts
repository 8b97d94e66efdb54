/*
 * Takes one doctor through a clinic day in a single test: recording a patient, correcting and
 * publishing the note, sending it by WhatsApp, then logging out while the next patient is being
 * recorded. A second doctor signs in, and the test searches the screen, the tray, the page storage
 * and finally the disk for anything left of the first doctor's patients. Values taken early, such
 * as the seconds recorded, the messages sent and the page errors, are compared much later, so the
 * steps depend on their order.
 */
import { readdirSync } from 'node:fs'
import { expect, it, onTestFinished } from 'vitest'
import { services as allServices } from '@services/all.ts'
import type { RealtimeDatabase } from '@services/realtime/index.ts'
import { appointmentFor, prescribedFor } from '@services/sample/appointments.ts'
import { dentalPatient } from '@services/sample/patients.ts'
import { otherSampleDoctor, samplePatients } from '@services/sample/people.ts'
import type { BridgeObjects } from '../host/bridge/contract.ts'
import { askAiOf } from './harness/ask-ai.ts'
import {
  applicationPage,
  expectAllAudio,
  heldSessions,
  recordedSeconds,
  recordSpeech,
  signIn,
} from './harness/consultation.ts'
import { waitForFocus } from './harness/keyboard.ts'
import { textOfPdf } from './harness/pdf.ts'
import { startProgram, startTestServices } from './harness/program.ts'
import { pageStorage, tracesIn } from './harness/storage.ts'
import { until } from './harness/until.ts'
import { linkPhone, openWidgetSettings } from './harness/whatsapp.ts'
import { workspaceOf } from './harness/workspace.ts'

/**
 * Exists only inside the page. The test uses it in a function passed to evaluate, which runs
 * there.
 */
declare const desktopSettingsApi: BridgeObjects['desktopSettingsApi']

const { ravi, meera } = samplePatients
const ravisAppointment = 'appointments/sample-appointment-3'
/** The Records tab checks whether each opened record is a published note, and Chromium logs the 404. */
const publishedNoteProbe = /status of 404 .*\/voice\/api\/v1\/documents\/sample-lab-report/

it('runs a clinic day from sign-in to the next doctor', { timeout: 300_000 }, async () => {
  const list = allServices()
  const database = list.find(({ name }) => name === 'realtime-database') as RealtimeDatabase
  const appointment = () => database.get(ravisAppointment) as { status: string }
  const services = await startTestServices(list)
  const speech = recordSpeech()
  // Ravi has not arrived yet
  database.put(ravisAppointment, {})
  const program = await startProgram({
    services,
    microphone: speech.microphone,
    env: { SHELL_WHATSAPP: '1' },
  })
  // Registered as soon as the program runs, so the cleanup also happens when an expectation fails
  // halfway.
  onTestFinished(async () => {
    await program.stop()
    await services.close()
    speech.remove()
  })

  // One window shows the login page and the application in turn
  const page = await program.page()
  const errors: string[] = []
  page.on('pageerror', (error) => errors.push(error.message))
  page.on('console', (message) => {
    // The address is added because the browser's text for a failed request leaves it out, and the
    // 404 pattern needs both.
    const line = `${message.text()} ${message.location().url}`
    if (message.type() === 'error' && !publishedNoteProbe.test(line)) errors.push(line)
  })
  const { press, tab, note, footer } = workspaceOf(page)
  const sidebar = page.getByRole('complementary', { name: 'Sidebar' })
  const cardOf = (name: string) => sidebar.getByRole('listitem').filter({ hasText: name })
  /** Returns the seconds recorded so far. */
  async function recordFromCard(name: string): Promise<number> {
    await cardOf(name).getByRole('button', { name: 'Start recording' }).press('Enter')
    await page.getByRole('button', { name: 'Edit patient details' }).getByText(name).waitFor()
    return recordedSeconds(page, 3)
  }

  // While signed out, this must not start a recording after the sign-in
  await program.call('pressMenu', 'Start Recording')
  await signIn(program)
  await page.setViewportSize({ width: 1024, height: 660 })
  await linkPhone(page, program)
  expect(services.log.filter(({ body }) => body.includes('recording_started'))).toEqual([])

  // A patient checks in, and is recorded from his card
  await sidebar.getByRole('tab', { name: 'Queue' }).click()
  // Her card shows that the queue has loaded, so his arrival below has to reach it as a live
  // change.
  await cardOf(meera.name).waitFor()
  database.put(ravisAppointment, appointmentFor(ravi, '9:30', 'CK'))
  const ravisSeconds = await recordFromCard(ravi.name)
  // The focus has followed into the workspace, where a repeated Enter does nothing and two Tabs reach the end
  await waitForFocus(page.getByRole('group', { name: 'Recording' }))
  for (const key of ['Enter', 'Tab', 'Tab']) await page.keyboard.press(key)
  await page.getByRole('button', { name: 'Pause' }).waitFor()
  await waitForFocus(page.getByRole('button', { name: 'End session' }))
  await page.keyboard.press('Enter')
  // Searches for the patient's id anywhere in a session, since his is no longer the newest once
  // the next patient is recorded.
  const ravisSession = () =>
    heldSessions(services.url).then((all) => all.find((one) => JSON.stringify(one).includes(ravi.oid))!)

  // The note streams in, and the doctor corrects a medicine
  await footer.getByRole('button', { name: 'Review & publish', disabled: false }).waitFor({ timeout: 60_000 })
  await note.getByLabel('Duration', { exact: true }).first().click()
  await page.keyboard.press('ControlOrMeta+a')
  // Shorthand that has to be expanded: the published note is expected to say 9 days.
  await page.keyboard.type('9d')
  await page.keyboard.press('Tab')

  // A lab reading from the records
  await tab('Records').click()
  await page
    .getByRole('main')
    .getByRole('region')
    .getByRole('button', { name: /Lab Report.*vitals/ })
    .click()
  await page.getByRole('checkbox', { name: 'Haemoglobin', exact: true }).click()
  await press('Copy reading')
  await page.getByRole('menuitem', { name: 'Clinical Notes' }).click()
  await note.waitFor()

  // The assistant suggests a wording and a medicine; only the medicine is accepted
  const askAi = askAiOf(page)
  await askAi.open()
  await askAi.button('Suggest changes').click()
  await askAi.panel.getByText('Accept or dismiss them in the note.').waitFor()
  // Taking the last button relies on the medicine being listed after the wording.
  await note
    .getByRole('button', { name: /^(Accept|Add)$/ })
    .last()
    .click()

  await press('Review & publish')
  await page.frameLocator('[title="Document preview"]').getByText('Cetirizine').first().waitFor()
  await page.getByRole('button', { name: 'Publish', exact: true }).press('Enter')
  await waitForFocus(footer.getByText('Published'))
  await press('Share')
  await page.getByRole('dialog').getByRole('button', { name: 'Send' }).click()
  await page.getByText('Prescription sent via WhatsApp').waitFor()

  const published = services.log.filter(({ method, path }) => method === 'POST' && path.endsWith('/publish'))
  const messages = await program.call('whatsAppMessages')
  expect(published).toHaveLength(1)
  expect(messages).toMatchObject([{ to: `91${ravi.mobile}@s.whatsapp.net` }])
  // The document id is the part before the last in the path: abc/publish gives abc. The message
  // carries its PDF as text with one character per byte, so latin1 restores the bytes, where UTF-8
  // would turn each one above 127 into two.
  const pdfs = [
    await textOfPdf(`${services.url}/vault-storage/${published[0]!.path.split('/').at(-2)}`),
    await textOfPdf(Buffer.from(messages[0]!.text, 'latin1')),
  ]
  // The published request and both PDFs must agree, so an edit lost on the way to one of them
  // fails here.
  for (const sent of [published[0]!.body, ...pdfs]) {
    for (const text of ['9 days', 'Haemoglobin', 'Cetirizine', 'No breathlessness'])
      expect(sent).toContain(text)
    expect(sent).not.toContain('wheeze, breathlessness')
  }
  for (const pdf of pdfs) expect(pdf).toContain(ravi.name)

  await footer.getByRole('button', { name: 'End visit' }).click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'End visit' }).click()
  await footer.getByText('Visit ended').waitFor()
  expect(appointment().status).toMatch(/^CM/)

  // Record the next patient straight away. Signing out mid-recording uploads the audio first.
  await askAi.button('Collapse Ask AI').click()
  const meerasSeconds = await recordFromCard(meera.name)
  // Proves that the storage holds his id before the logout; without this, finding nothing there
  // afterwards would mean little.
  expect(await pageStorage(page)).toContain(ravi.oid)
  await page.evaluate(() => void open('/settings/print', '_blank', 'noopener,noreferrer'))
  await (await program.page((url) => url.endsWith('/settings/print'))).getByRole('heading').first().waitFor()
  await program.call('pressMenu', 'Logout')
  await page
    .getByRole('alertdialog')
    .getByRole('button', { name: /log out/i })
    .click()
  await page.waitForURL(/main_window/, { timeout: 90_000 })
  // Matching an array also compares its length, so the print window opened above must be gone
  // after the logout.
  expect(await program.call('windows')).toMatchObject([{ url: page.url() }])
  const [meerasSession] = await heldSessions(services.url)
  expect(JSON.stringify(meerasSession)).toContain(meera.oid)
  expectAllAudio(meerasSession!, meerasSeconds)
  expectAllAudio(await ravisSession(), ravisSeconds)

  // The other doctor sees none of this
  await signIn(program, otherSampleDoctor)
  const next = await applicationPage(program)
  await next.getByRole('button', { name: 'Dr. Neel Sample' }).waitFor()
  // Waits for the session list in either form, so that the screen is not searched too early. Both
  // texts may match, hence first.
  await next.getByText('No past sessions').or(sidebar.getByText('Session Created')).first().waitFor()
  const { trays } = await program.call('desk')
  const places = {
    screen: await next.content(),
    tray: JSON.stringify(trays),
    'page storage': await pageStorage(next),
  }
  const traces = [
    ...[ravi, meera].flatMap(({ name, oid, mobile }) => [name, oid, String(mobile)]),
    'Haemoglobin',
  ]
  // Each hit becomes a line such as "Haemoglobin in tray", so a failure names both what was left
  // and where.
  const found = Object.entries(places).flatMap(([place, text]) =>
    traces.filter((trace) => text.includes(trace)).map((trace) => `${trace} in ${place}`),
  )
  expect(found).toEqual([])
  expect(
    readdirSync(program.userData, { recursive: true }).filter((path) => String(path).endsWith('.mp3')),
  ).toEqual([])

  // His prescriptions don't leave from her phone until he allows it
  const complete = (id: string) => {
    const { oid, workspaceId } = otherSampleDoctor
    // Puts the second doctor and his workspace into the sample prescription, so that the completed
    // visit counts as his own.
    const own = { ...prescribedFor(dentalPatient), rx_created_by: oid, doctor_oid: oid, bid: workspaceId }
    database.put(`appointments/${id}`, appointmentFor(dentalPatient, '12:00', 'CM', own))
  }
  await openWidgetSettings(next, 'Dr. Neel Sample')
  await next.getByText('+919800000001').waitFor()
  const autoSend = next.getByRole('switch', { name: 'Allow Auto Send on Partner EMR/EHR' })
  expect(await autoSend.isChecked()).toBe(false)
  // Completed while the switch is off, so it must not be sent now, nor later when the permission
  // is given.
  complete('before')
  await autoSend.click()
  // The click only starts the change, so the stored permission is read back before the next visit
  // is completed.
  await until('the permission', () =>
    next.evaluate(
      async () => (await desktopSettingsApi.getWhatsAppAutoSendPrefs()).allow_partner_emr_auto_send,
    ),
  )
  complete('after')
  // Skips the messages sent before the second doctor signed in: with one of those, the slice
  // starts at index 1.
  const sent = async () => (await program.call('whatsAppMessages')).slice(messages.length)
  await until('the allowed prescription', async () => (await sent()).length)
  // The length counts here too, so this also shows that nothing was sent for the visit completed
  // before the permission.
  expect(await sent()).toMatchObject([
    { to: `91${dentalPatient.mobile}@s.whatsapp.net`, fileName: 'prescription-after.pdf' },
  ])
  expect(errors).toEqual([])

  // The disk holds nothing of her patients
  await program.call('quit')
  await program.exited
  // Searched after the exit, when the program can no longer write to its folder, and for the same
  // strings as above.
  expect(tracesIn(program.userData, traces)).toEqual([])
})
