/*
 * Takes one note through publishing, editing, a second publishing, printing and the end of the
 * visit, in one page against a sample clinic. The request log of `services` shows what left the
 * page, `database` holds the appointments that change behind its back, and the footer tells what
 * the doctor sees. Each step starts from the state that the one before it left, so the steps
 * cannot be reordered or run alone.
 */
import { expect, it } from 'vitest'
import { appointmentFor, sampleColleague } from '@services/sample/appointments.ts'
import { pastSessions } from '@services/sample/past-sessions.ts'
import { sampleDoctor, samplePatients } from '@services/sample/people.ts'
import { openApp } from './harness/app.ts'
import { startClinic } from './harness/clinic.ts'
import { waitForFocus } from './harness/keyboard.ts'
import { textOfPdf } from './harness/pdf.ts'
import { until } from './harness/until.ts'
import { workspaceOf } from './harness/workspace.ts'

it('publishes only the reviewed note, withdraws it when it is edited, and ends the visit', async () => {
  const { services, database } = await startClinic()
  const { page } = await openApp({ services })
  const { press, tab, note, footer, pickFromAddMenu } = workspaceOf(page)
  await tab('Clinical Notes').waitFor()
  // Links the past session to an appointment in the database, which the end of the visit needs
  // later on. The page had already loaded by then, so the reload makes it start from the linked
  // session.
  await fetch(`${services.url}/voice/recordings/v2/sessions/${pastSessions[0]!.id}`, {
    method: 'PATCH',
    headers: { authorization: 'Bearer access', 'x-timezone': 'UTC' },
    body: JSON.stringify({
      additional_data: { a_id: 'sample-appointment-3', doctor_id: sampleDoctor.oid },
    }),
  })
  await page.reload()

  // Returns both things that leave the clinic: the body of the publish request, and the text of
  // the PDF stored for the same document. It waits for "Paracetamol" in the preview, so that
  // medicine has to stay in the note for both calls.
  async function publish(): Promise<{ sections: string; pdf: string }> {
    await press('Review & publish')
    await page.frameLocator('[title="Document preview"]').getByText('Paracetamol').first().waitFor()
    // Switch tabs behind the open dialog, as the end of processing or the assistant would.
    await page.locator('[role=tab]', { hasText: 'Note 1' }).dispatchEvent('click')
    await press('Publish')
    await page.getByRole('dialog').waitFor({ state: 'detached' })
    await tab('Clinical Notes').click()
    await footer.getByText('Published').waitFor()
    // The log keeps the requests of earlier calls, so only the last match belongs to this one. In
    // a path that ends in `/abc/publish`, the second segment from the end, `abc`, is the id that
    // the PDF is fetched by.
    const { path, body } = services.log.findLast(
      ({ method, path }) => method === 'POST' && path.endsWith('/publish'),
    )!
    return { sections: body, pdf: await textOfPdf(`${services.url}/vault-storage/${path.split('/').at(-2)}`) }
  }

  // The doctor types at once, while the note is still being created
  services.fail({ method: 'POST', path: '/\\/documents$/', times: 1, delayMs: 1000 })
  await pickFromAddMenu('Add blank note')
  await page.keyboard.type('Suspects ')
  // The first word was typed without waiting, the second one only once the note has the focus.
  // Finding both as one phrase proves that no key was lost or put elsewhere.
  await waitForFocus(note)
  await page.keyboard.type('malingering')
  await note.getByText('Suspects malingering').waitFor()
  await tab('Clinical Notes').click()
  const first = await publish()
  // "Paracetamol" shows that there is text to look at. Without it, an empty output would pass the
  // check for the unreviewed note.
  for (const sent of [first.sections, first.pdf]) {
    expect(sent).toContain('Paracetamol')
    expect(sent).not.toContain('malingering')
  }
  expect(JSON.parse(first.sections)).toMatchObject({ publish_document_type: 'prescription' })
  expect(first.pdf).toContain(pastSessions[0]!.patient.name)

  // A function, because the log grows: the wait below has to filter it afresh on each try.
  const withdrawals = () => services.log.filter(({ body }) => body.includes('"unpublished"'))
  // With no `times`, this fault lasts until `clearFaults`, so no retry can save the edit early.
  services.fail({ method: 'POST', path: '/\\/documents$/', status: 503 })
  await note.getByText('Gargle with warm salt water').click()
  // Home and then Shift+End select the whole line, so that the typing replaces it.
  await page.keyboard.press('Home')
  await page.keyboard.press('Shift+End')
  await page.keyboard.type('Gargle with 10 ml of povidone')
  await footer.getByRole('button', { name: 'End visit', disabled: true }).waitFor()
  // Leaving the note and coming back must not hide that the save failed.
  await tab('Transcript').click()
  await tab('Clinical Notes').click()
  await footer.getByText('Failed to save').waitFor()
  await footer.getByRole('button', { name: 'Print', disabled: true }).waitFor()
  services.clearFaults()
  await press('Try again')
  // Refused attempts may be in the log too, hence the check for status 200.
  await until('the withdrawal', () => withdrawals().find(({ status }) => status === 200))
  await footer.getByText('Saved').waitFor()
  // Saved is not published: Print stays off until the note is published again.
  await footer.getByRole('button', { name: 'Print', disabled: true }).waitFor()

  const second = await publish()
  for (const sent of [second.sections, second.pdf]) {
    expect(sent).toContain('10 ml of povidone')
    expect(sent).not.toContain('salt water')
  }
  // Some take the "x" on the tab for closing it
  await press('Remove notes')
  await page.getByRole('alertdialog').getByRole('button', { name: 'Cancel' }).click()
  // No printer is installed where this runs.
  await press('Print')
  await page.getByText('Print standard').click()
  await page.getByText('Could not print the note. Check that a printer is set up').waitFor()
  // The front desk swaps two patients. Only the visit of the one on screen ends.
  const { ravi, meera } = samplePatients
  database.put('appointments/sample-appointment-3', appointmentFor(meera, '9:30', 'CK'))
  database.put('appointments/sample-appointment-4', appointmentFor(ravi, '9:45', 'CK'))
  await page.getByText(`Check the patient and the context of ${ravi.name}'s visit`).waitFor()
  await footer.getByRole('button', { name: 'End visit' }).click()
  const confirmation = page.getByRole('alertdialog')
  await confirmation.getByRole('button', { name: 'End visit' }).click()
  await footer.getByText('Visit ended').waitFor()
  // The session was linked to appointment 3, which is now Meera's and must stay at "CK". The visit
  // that ends is appointment 4, where Ravi was moved.
  expect(database.get('appointments/sample-appointment-3')).toMatchObject({ status: 'CK' })
  expect(database.get('appointments/sample-appointment-4')).toMatchObject({ status: 'CMNP' })
  // After a reload the status comes from the database, not from this page's own action.
  await page.reload()
  await tab('Clinical Notes').click()
  await footer.getByText('Visit ended').waitFor()
  // The front desk sends the patient on to a colleague, whose queue must not lose them unnoticed
  const withColleague = appointmentFor(ravi, '9:45', 'CK', { doctor_oid: sampleColleague.oid })
  database.put('appointments/sample-appointment-4', withColleague)
  await footer.getByRole('button', { name: 'End visit' }).click()
  await page.getByRole('alertdialog').getByText('It is now with another doctor').waitFor()
})
