/*
 * Runs three patients' visits back to back, from recording and publishing to ending the visit,
 * while an observer in the page gathers the titles of dialogs and toasts. The observer is set up
 * before the first visit and read after the last, so a message that came and went in between still
 * counts. The comparison is with an exact list, so one unexpected toast fails the test.
 */
import { expect, it, onTestFinished } from 'vitest'
import { appointmentFor, sampleAppointments } from '@services/sample/appointments.ts'
import { clinicPatients } from '@services/sample/patients.ts'
import { openApp } from './harness/app.ts'
import { startClinic } from './harness/clinic.ts'
import { recordedSeconds, recordSpeech } from './harness/consultation.ts'
import { workspaceOf } from './harness/workspace.ts'

it('shows nothing in a row of ordinary visits but what the doctor asked for', async () => {
  const { services, database } = await startClinic()
  const speech = recordSpeech()
  onTestFinished(speech.remove)
  const patients = clinicPatients.slice(20, 23)
  // The samples are emptied before the test's own appointments are put. In the opposite order, a
  // path in both sets would lose its patient.
  for (const path of Object.keys(sampleAppointments())) database.put(path, {})
  // Indexes 0 to 2 give the times 9:00, 9:10 and 9:20.
  for (const [index, patient] of patients.entries())
    database.put(`appointments/${index}`, appointmentFor(patient, `9:${index}0`, 'CK'))
  const { page, program } = await openApp({ services, microphone: speech.microphone })
  const { press, tab, note, footer } = workspaceOf(page)
  const sidebar = page.getByRole('complementary', { name: 'Sidebar' })
  await sidebar.getByRole('tab', { name: 'Queue' }).click()

  /** The titles of all dialogs and messages that come up. */
  const shown = page.evaluateHandle(() => {
    // A set drops repeats and keeps the order of first appearance, so three visits still leave
    // each title once.
    const titles = new Set<string>()
    const note = () => {
      for (const one of document.querySelectorAll(
        '[role=dialog] h2, [role=alertdialog] h2, [data-sonner-toast]',
      ))
        titles.add((one as HTMLElement).innerText)
    }
    // `characterData` also catches a message whose text changes in place, without a new element.
    new MutationObserver(note).observe(document.body, { childList: true, subtree: true, characterData: true })
    return titles
  })

  for (const { name } of patients) {
    await sidebar
      .getByRole('listitem')
      .filter({ hasText: name })
      .getByRole('button', { name: 'Start recording' })
      .click()
    await recordedSeconds(page, 3)
    await press('End session')
    await footer
      .getByRole('button', { name: 'Review & publish', disabled: false })
      .waitFor({ timeout: 60_000 })
    await tab('Clinical Notes').click()
    await note.getByLabel('Duration', { exact: true }).first().click()
    // Selecting the old duration first makes "9d" replace it rather than join it.
    await page.keyboard.press('ControlOrMeta+a')
    await page.keyboard.type('9d')
    await press('Review & publish')
    await press('Publish')
    await footer.getByText('Published').waitFor()
    await footer.getByRole('button', { name: 'End visit' }).click()
    await page.getByRole('alertdialog').getByRole('button', { name: 'End visit' }).click()
    await footer.getByText('Visit ended').waitFor()
  }

  expect(await (await shown).evaluate((titles) => [...titles])).toEqual([
    'Review document',
    'End this visit?',
  ])
  // No window has the focus here, so the system says when notes are ready
  const { notifications } = await program.call('desk')
  // Compared as a set, so the number of notifications is left open but a different title fails.
  expect(new Set(notifications.map(({ title }) => title))).toEqual(new Set(['Analysis Complete']))
})
