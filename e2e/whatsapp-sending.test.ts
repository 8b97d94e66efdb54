/*
 * Runs the whole application and checks the two ways a document leaves by WhatsApp: a note shared
 * by hand from a dialog, and prescriptions that go out by themselves once an appointment is
 * completed. Both tests link the phone first, act on the page, and then read what was sent with
 * program.call('whatsAppMessages'). The second one steers the app through the clinic's database
 * and waits for the status written back there before its next step, so the order of its calls is
 * part of the check.
 */
import { expect, it } from 'vitest'
import { appointmentFor, prescribedFor } from '@services/sample/appointments.ts'
import { pastSessions } from '@services/sample/past-sessions.ts'
import { clinicPatients } from '@services/sample/patients.ts'
import { sampleDoctor } from '@services/sample/people.ts'
import { openApp } from './harness/app.ts'
import { startClinic } from './harness/clinic.ts'
import { textOfPdf } from './harness/pdf.ts'
import { until } from './harness/until.ts'
import { linkPhone, openWidgetSettings } from './harness/whatsapp.ts'
import { workspaceOf } from './harness/workspace.ts'

const env = { SHELL_WHATSAPP: '1' }

it('links the phone and shares the note that was open with its patient', async () => {
  const { page, program } = await openApp({ env })
  const { press, tab } = workspaceOf(page)
  const { patient } = pastSessions[0]!
  await tab('Clinical Notes').waitFor()
  await linkPhone(page, program)
  await page.goBack()
  await tab('Clinical Notes').click()
  await press('Share')
  await page.getByLabel('WhatsApp Number').waitFor()
  // Switch tabs behind the open dialog, as the end of processing or the assistant would.
  await page.locator('[role=tab]', { hasText: 'Transcript' }).dispatchEvent('click')
  // The dialog must keep the note it was opened for: the Transcript tab is active now, yet the
  // file is expected to be Clinical-Notes.pdf.
  await press('Send')
  await page.getByText('Prescription sent via WhatsApp').waitFor()
  // Sharing again sends the same note
  await tab('Clinical Notes').and(page.locator('[aria-selected=true]')).waitFor()

  const [message, ...others] = await program.call('whatsAppMessages')
  expect(others).toEqual([])
  expect(message).toMatchObject({ to: `91${patient.mobile}@s.whatsapp.net`, fileName: 'Clinical-Notes.pdf' })
  // The s flag lets `.*` run across the line breaks of the caption, and `$` without the m flag
  // allows nothing after the doctor's name.
  expect(message!.caption).toMatch(
    new RegExp(`^Hi \\*${patient.name}\\*,.*Visit Date.*Regards\nDr. Asha Sample$`, 's'),
  )
  // The PDF arrives as a string with one latin1 character per byte, so decoding it as UTF-8 would
  // corrupt it.
  expect(await textOfPdf(Buffer.from(message!.text, 'latin1'))).toMatch(
    new RegExp(`${patient.name}.*Paracetamol`),
  )
})

it('sends each newly completed prescription once and within the rate limit, after a start without the database', async () => {
  const { services, database } = await startClinic()
  // Set before the start, so that the first attempt to listen to the database already fails.
  services.fail({ path: '/Listen/channel', status: 503 })
  const { page, program } = await openApp({ env, services })
  const complete = (index: number, more = {}) => {
    const patient = clinicPatients[index]!
    database.put(
      `appointments/rx-${index}`,
      appointmentFor(patient, '12:00', 'CM', { ...prescribedFor(patient), ...more }),
    )
  }
  const stateOf = (index: number) =>
    (database.get(`appointments/rx-${index}`) as Record<string, unknown>)['prescription_whatsapp_status']

  await linkPhone(page, program)
  await openWidgetSettings(page)
  await page.getByLabel('Rate limit').fill('3')
  await page.keyboard.press('Enter')
  await workspaceOf(page).press('Cancel')
  // Completed before this computer connected, although the server's first snapshot lists it as new.
  complete(20)
  await page.getByRole('tab', { name: 'Queue' }).click()
  await page.getByText("Can't reach the queue").first().waitFor()
  services.clearFaults()
  await until('the queue', async () => (await page.getByText("Can't reach the queue").count()) === 0, 60_000)

  complete(21)
  await until('the first send', () => stateOf(21) === 'SENT')
  // Checked once 21 is sent, when the app has had the list: a missing status means that 20 was
  // passed over.
  expect(stateOf(20)).toBeUndefined()
  complete(20, { prescription_whatsapp_status: 'AUTO_SEND' })
  await until('the requested send', () => stateOf(20) === 'SENT')
  // The doctor has changed the patient of this visit's session, who has another number
  const txn_id = pastSessions[0]!.id
  complete(23, { meta_data: { scribe_sessions: { [sampleDoctor.oid]: [{ txn_id }] } } })
  await until('the missing number', () => stateOf(23) === 'PENDING')
  complete(22)
  await until('the rate limit', () => stateOf(22) === 'PENDING')

  const messages = await program.call('whatsAppMessages')
  // Arrays must match in length and order too: 21 before 20, and no message for 23 and 22, which
  // stay PENDING.
  expect(messages).toMatchObject(
    [21, 20].map((index) => ({
      to: `91${clinicPatients[index]!.mobile}@s.whatsapp.net`,
      text: expect.stringContaining(clinicPatients[index]!.oid) as string,
    })),
  )
})
