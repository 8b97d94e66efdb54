/*
 * Drives the session workspace through its page and checks what reaches the server: sessions made
 * from a transcript or a file, changes to the list of notes, and the text of the session context.
 * Each test opens an app of its own and takes its locators from workspaceOf. Faults on the
 * services create the awkward moments, such as a refused request or a load that hangs, while the
 * request log and page reloads tell what was really stored from what is merely on screen.
 */
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { openApp } from './harness/app.ts'
import { heldSessions } from './harness/consultation.ts'
import { waitForFocus } from './harness/keyboard.ts'
import { until } from './harness/until.ts'
import { workspaceOf } from './harness/workspace.ts'

/**
 * `entry` is the visible label of the menu item. The exact name keeps the first click off buttons
 * whose longer names contain it.
 */
async function chooseOtherStart(page: Page, entry: string): Promise<void> {
  await page.getByRole('button', { name: 'New Session', exact: true }).click()
  await page.getByRole('button', { name: 'More ways to start' }).click()
  await page.getByRole('menuitem', { name: entry }).click()
}

it('makes a note from a pasted transcript and from an uploaded file, and translates the transcript', async () => {
  const { page, services } = await openApp()
  const { press, tab, note } = workspaceOf(page)

  await chooseOtherStart(page, 'Generate from transcript')
  await page.getByPlaceholder('Paste the transcript here...').fill('Doctor: Is Hb <b>9</b> still?')
  await press('Generate notes')
  await note.getByRole('heading', { name: 'Diagnosis' }).waitFor()
  await tab('Transcript').click()
  // The tags typed above must appear as text, not turn the 9 bold.
  await page.getByText('Is Hb <b>9</b> still?').waitFor()
  await page.getByLabel('Output language').click()
  await page.getByRole('option', { name: 'Hindi' }).click()
  await page.getByText('this would be the transcript in "hi"').waitFor()

  await chooseOtherStart(page, 'Upload voice recording')
  const file = { name: 'visit.m4a', mimeType: 'audio/mp4', buffer: Buffer.from('recorded earlier') }
  await page.getByRole('dialog').locator('input[type=file]').setInputFiles(file)
  // Refuses the first attempt to end the session, so that the second press of the button has to
  // finish what the first one began.
  services.fail({ method: 'POST', path: '/end', status: 400, times: 1 })
  await press('Generate notes')
  await page.getByRole('dialog').getByRole('alert').waitFor()
  await press('Generate notes')
  await note.getByRole('heading', { name: 'Diagnosis' }).waitFor()
  // One file of 16 bytes, the length of "recorded earlier", and a count of 1: the second attempt
  // didn't add another copy.
  expect((await heldSessions(services.url))[0]).toMatchObject({
    files: { 'audio_1.mp3': file.buffer.length },
    end: { sent: 1, uploaded: 1 },
  })
})

it('adds, renames, copies, converts and removes notes', async () => {
  const { page, services } = await openApp()
  const { press, tab, note, footer, noteTabs, pickFromAddMenu } = workspaceOf(page)
  await tab('Clinical Notes').and(page.locator('[aria-selected=true]')).waitFor()

  // A double click adds one note.
  await pickFromAddMenu()
  await page.getByRole('button', { name: 'Add blank note' }).dblclick()
  await tab('Note 1').and(page.locator('[aria-selected=true]')).waitFor()
  await note.click()
  await page.keyboard.type('Call the daughter on Friday')
  await press('Rename notes')
  // The line break confirms the new name.
  await page.keyboard.type('Reminders\n')

  await pickFromAddMenu('Copy note from previous session', 'Visit on', 'SOAP')
  await tab('SOAP').and(page.locator('[aria-selected=true]')).waitFor()
  await note.getByText('Dry cough').first().waitFor()

  await tab('Patient Summary').click()
  await note.getByText('Amlodipine 5 mg').first().waitFor()
  await press('Remove notes')
  await page.getByRole('alertdialog', { name: 'Delete “Patient Summary”?' }).waitFor()
  await press('Delete')
  // The page may drop the tab before the server has answered, so the log is what proves the
  // removal.
  await until('the removal', () =>
    services.log.find(({ method, status }) => method === 'DELETE' && status === 200),
  )
  await pickFromAddMenu('Convert to another template', 'Clinical Notes')
  await footer.getByText('Saved').waitFor()

  await page.reload()
  await tab('Reminders').click()
  await note.getByText('Call the daughter on Friday').waitFor()
  // Sorted, because the order of the tabs is not the point here. The second Clinical Notes comes
  // from the conversion.
  await expect
    .poll(async () => (await noteTabs()).sort())
    .toEqual(['Clinical Notes', 'Clinical Notes', 'Reminders', 'SOAP Note'])

  // The doctor goes on to another session while a new note is still being loaded
  let load = () => {}
  // The promise's callback runs at once, so `load` is already the real resolver when the fault
  // below is set. The request then stays open until load() is called.
  const loaded = new Promise<void>((resolve) => (load = resolve))
  services.fail({ method: 'GET', path: '/documents/', times: 1, heldUntil: loaded })
  await pickFromAddMenu('Add blank note')
  await page.keyboard.type('Send the ECG')
  await page.getByRole('complementary', { name: 'Sidebar' }).getByText('Meera Sample').click()
  await page.getByRole('button', { name: 'Edit patient details' }).getByText('Meera Sample').waitFor()
  // The text has to be stored although its note was never loaded and its session is no longer on
  // screen.
  await until('the note', () => services.log.some(({ body }) => body.includes('Send the ECG')))
  load()
})

it('keeps typed context through a failed load, and links a past session', async () => {
  const { page, services } = await openApp()
  const { press, tab, note, footer } = workspaceOf(page)
  await tab('Clinical Notes').waitFor()
  await tab('Session Context').click()
  await note.click()
  await page.keyboard.type('Diabetic since 2015')
  await press('Link past session')
  await page.getByRole('radio', { name: /^Session on/ }).click()
  await footer.getByText('Saved').waitFor()
  await tab('Transcript').click()
  await page.getByText('What brings you in today?').waitFor()

  // From here the stored context can't be read, so text typed now must not simply replace it.
  services.fail({ method: 'GET', path: '/documents/', status: 503 })
  await tab('Session Context').click()
  await page.getByText('The saved context could not be loaded').waitFor()
  await note.click()
  await page.keyboard.type('Fasting today')
  // Leaving the tab and coming back shows whether the typed text and its failed save outlive the
  // editor.
  await tab('Transcript').click()
  await tab('Session Context').click()
  await page.getByText('Failed to save').waitFor()
  services.clearFaults()
  // The failed save is also retried by itself, which may happen first
  const retry = page.getByRole('button', { name: 'Try again', exact: true })
  await retry.or(footer.getByText('Saved')).waitFor()
  // The button can vanish between the check and the click if the automatic retry wins, so a failed
  // click is ignored and the next line decides.
  if (await retry.isVisible()) await retry.click({ timeout: 1000 }).catch(() => {})
  await footer.getByText('Saved').waitFor()

  await page.reload()
  await tab('Session Context').click()
  await page.getByRole('button', { name: 'Remove session' }).waitFor()
  // Both sentences, once each and in the order typed: the retried save has merged the new text
  // with the old.
  expect(await note.innerText()).toMatch(/^Diabetic since 2015\s+Fasting today\s*$/)

  // It is changed at another computer
  await note.click()
  // The latest saved request serves as a template, so the other computer's version differs in
  // nothing but the replaced words.
  const { body } = services.log.findLast(({ path }) => path.endsWith('/documents?tiptap_json=true'))!
  await fetch(`${services.url}/voice/api/v1/documents?tiptap_json=true`, {
    method: 'POST',
    headers: { authorization: 'Bearer access' },
    body: body.replace('Fasting today', 'Allergic to penicillin'),
  })
  // Stands for the doctor returning to the window, which is when the page has to fetch the newer
  // version.
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  await note.getByText('Allergic to penicillin').waitFor()
  // Replacing the text must not take the cursor out of the note that was clicked before.
  await waitForFocus(note)
})
