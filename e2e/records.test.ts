/*
 * Takes a past consultation through the records tab: sections, lab readings and whole documents
 * are copied into its notes, files are attached, and long lists and PDFs are browsed. A shared
 * opener brings the session to its notes and returns the actions that the tests combine. Much of
 * the work is about timing: a request is held on a promise, the doctor types, undoes or unlinks
 * the patient meanwhile, and the request is then released. Results are read from the note on
 * screen and from the service's log of requests.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { pastSessions } from '@services/sample/past-sessions.ts'
import { pdfFile } from '@services/sample/records/files.ts'
import { sampleRecordIds } from '@services/sample/records/index.ts'
import { openApp } from './harness/app.ts'
import { workspaceOf } from './harness/workspace.ts'

/** Opens Ravi's consultation of yesterday, at its clinical notes. */
async function openRavisSession(page: Page) {
  const workspace = workspaceOf(page)
  // Goes straight to the session by its id, so no test depends on the sidebar's list.
  await page.goto(new URL(`/session?id=${pastSessions[0]!.id}`, page.url()).href)
  await workspace.tab('Clinical Notes').click()
  // The heading shows that the note has loaded. Typing before that could go into an editor that is
  // still being filled.
  await workspace.note.getByRole('heading', { name: 'Diagnosis' }).waitFor()
  return {
    ...workspace,
    // Entries are in the navigation list and cards in the main area. Both can carry the same
    // record's name, so the two are looked up in separate regions.
    openEntry: (name: RegExp) =>
      page.getByRole('navigation', { name: 'Records' }).getByRole('button', { name }).click(),
    openCard: (name: RegExp) =>
      page.getByRole('main').getByRole('region').getByRole('button', { name }).click(),
    tick: (name: string) => page.getByRole('checkbox', { name, exact: true }).click(),
    choose: (name: string) => page.getByRole('menuitem', { name }).click(),
  }
}

it('copies sections and readings from the records into a note, attaches a file and pages through a PDF', async () => {
  const { page, program, services } = await openApp()
  // The helper below reads the values of inputs, because what is typed in a table cell is not part
  // of the note's text.
  const { tab, note, press, openEntry, openCard, tick, choose } = await openRavisSession(page)
  const cells = (label: string) =>
    note
      .getByLabel(label, { exact: true })
      .evaluateAll((all) => all.map((cell) => (cell as HTMLInputElement).value))

  // Text that was just typed is kept
  await note.locator('p').first().click()
  await page.keyboard.press('End')
  await page.keyboard.type(' Typed just now.')
  await tab('Records').click()
  await openCard(/Clinic Prescription.*EMR/)
  // Two ticks, hence the "2 sections" in the button's label, which would not be found with another
  // number selected.
  for (const name of ['Select Medications', 'Select Advice']) await tick(name)
  await press('Copy 2 sections to note')
  await choose('Clinical Notes')
  await note.getByText('Keep salt under 5 g a day').waitFor()
  await note.getByText('Typed just now.').waitFor()
  expect(await cells('Frequency')).toContain('1 time a week')
  // The readings will bring a new column into this table
  await press('Add section')
  await page.getByRole('option', { name: 'Lab Result Table' }).click()

  await tab('Records').click()
  await press('Back')
  await openCard(/Lab Report.*vitals/)
  await tick('Haemoglobin')
  // The doctor goes on writing before the readings arrive
  let release = () => {}
  // The executor runs at once, so release is already the real resolver when the next statement
  // runs. The empty function above only gives the variable a first value.
  const heldUntil = new Promise<void>((resolve) => (release = resolve))
  // Holds a single save, so the readings can't arrive until the doctor is in the middle of a
  // sentence.
  services.fail({ method: 'PUT', path: '/documents-storage/', times: 1, heldUntil })
  await press('Copy all readings')
  await choose('Clinical Notes')
  await tab('Clinical Notes').click()
  await note.getByText('Typed just now.').click()
  await page.keyboard.press('End')
  await page.keyboard.type(' Typed before')
  release()
  await note.getByTitle('Trend').first().waitFor()
  // Typed without clicking again. Unless the caret stayed where it was when the readings came in,
  // the two halves would not join into "Typed before and after."
  await page.keyboard.type(' and after.')
  await note.getByText('Typed before and after.').waitFor()
  await note.getByTitle('Trend').click()
  await page.getByRole('dialog', { name: 'Trend' }).getByText('12.4').waitFor()
  await page.keyboard.press('Escape')

  // The previous report has a different value
  await tab('Records').click()
  await page
    .getByRole('navigation', { name: 'Records' })
    .getByRole('button', { name: /Lab Report/ })
    .first()
    .click()
  // The same reading from another report: 13.1 against the 12.4 already in the note, which has to
  // raise a conflict and not replace the value silently.
  await tick('Haemoglobin')
  await press('Copy reading')
  await choose('Clinical Notes')
  await page.getByText('Review the conflict').waitFor()
  await press('Review & publish')
  await page.getByText('leaves out 1 copied lab value').waitFor()
  // Leaves the publishing dialog without publishing, so the conflict is still open to be resolved
  // in the note.
  await page.keyboard.press('Escape')
  // Beside the assistant, the columns are narrow
  await press('Ask AI')
  // A trial click only checks that the button is visible and not covered. Nothing is pressed, so
  // the other choice can still be made.
  await note.getByTitle('Keep current value').click({ trial: true })
  await note.getByTitle('Replace with new value').click()
  await press('Collapse Ask AI')
  await expect.poll(() => cells('Value')).toContain('13.1')

  await tab('Session Context').click()
  const path = join(program.userData, 'referral.pdf')
  writeFileSync(path, pdfFile([['Referral']]).bytes)
  // The file is named before the click that asks for one.
  await program.call('chooseFiles', [path])
  await press('Add attachment')
  await page.getByText('Click to upload or drag and drop').click()
  await page.getByRole('button', { name: 'referral.pdf' }).waitFor()
  // Requires an answered save that mentions attachments, because the name on screen alone would
  // not show that the service has the file.
  const attached = () =>
    services.log.find(({ body, status }) => body.includes('"attachments"') && status === 200)
  await expect.poll(attached).toBeDefined()

  await tab('Records').click()
  await openEntry(/Untitled/)
  await page.getByText('1 / 1').waitFor()
  await openEntry(/Appendectomy/)
  // The pattern ends in two digits to select the one card whose name closes that way.
  await openCard(/Discharge Summary.*\d\d$/)
  await page.getByText('1 / 4').waitFor()
  for (const position of ['2 / 4', '3 / 4']) {
    // A message may be above the button
    await page.getByRole('button', { name: 'Next page' }).press('Enter')
    await page.getByText(position).waitFor()
  }
})

it('recovers from an outage, and never shows an expired link’s error page as the record', async () => {
  const { page, services } = await openApp()
  const { tab, note, press, openEntry, choose } = await openRavisSession(page)
  services.fail({ path: '/mr/', status: 503 })
  await tab('Records').click()
  await page.getByText('We ran into an error when fetching records.').waitFor()
  services.clearFaults()
  // A load that was still under way may have succeeded, and replaced the button
  await press('Retry').catch(() => {})

  const link = 'https://files.test/letter'
  const body = { files: [{ asset_url: link, file_type: 'HTML' }] }
  services.fail({ path: `/docs/${sampleRecordIds.letter}`, status: 200, body })
  // Each part tests the conversion: a hidden word that must disappear, a floated cell that must
  // not run into the next word, and a strike-through that exists only in a style sheet.
  const html = `<section>Heart sounds <i hidden>not</i> normal, <x-cell style="float: left">2</x-cell>5 µg</section>
    <style>.stopped { text-decoration: line-through }</style><p class="stopped">Digoxin</p>`
  // In Latin-1 the "µ" is one byte that is not valid UTF-8 by itself, and the content type names
  // no charset. The page has to work out the encoding to show "5 µg".
  const letter = { status: 200, body: Buffer.from(html, 'latin1') }
  let answer = letter
  const headers = { 'access-control-allow-origin': '*', 'content-type': 'text/html' }
  await page.route(link, (route) => route.fulfill({ ...answer, headers }))
  await openEntry(/Other/)
  await page.getByTitle('HTML preview').waitFor()
  answer = { status: 403, body: Buffer.from('<p>Request has expired</p>') }
  await press('Copy to note')
  await page.getByText('Failed to copy document text').waitFor()
  // A failed copy must not go on to ask where to put the text.
  expect(await page.getByRole('menu').count()).toBe(0)

  answer = letter
  await press('Copy to note')
  await choose('Clinical Notes')
  await choose('At the top')
  // The "s" flag lets the pattern run over line breaks, so it also proves that the letter stands
  // above the Diagnosis heading.
  await expect.poll(() => note.innerText()).toMatch(/^\s*Heart sounds normal, 2 5 µg.*Diagnosis/s)

  // The strike-through from the style sheet has become an element of the note, since the note
  // doesn't carry the record's styles.
  expect(await note.locator('s').innerText()).toBe('Digoxin')
  // It was the wrong record, or not
  await page.keyboard.press('Control+z')
  await note.getByText('Digoxin').waitFor({ state: 'detached' })
  await page.keyboard.press('Control+Shift+z')
  await note.getByText('Digoxin').waitFor()

  // It arrives again while the caret is in the note, and is undone
  await tab('Records').click()
  let release = () => {}
  const heldUntil = new Promise<void>((resolve) => (release = resolve))
  services.fail({ method: 'PUT', path: '/documents-storage/', times: 1, heldUntil })
  await press('Copy to note')
  await choose('Clinical Notes')
  await choose('At the top')
  await tab('Clinical Notes').click()
  const letters = note.getByText('Heart sounds normal')
  // Puts the caret inside the first copy before the second one is let in above it.
  await letters.click()
  release()
  // Counting starts at zero, so this is the second copy. The undo must remove that one and leave
  // the first.
  await letters.nth(1).waitFor()
  await page.keyboard.press('Control+z')
  await letters.nth(1).waitFor({ state: 'detached' })
  await tab('Records').click()
  const saved = () => services.log.findLast(({ body }) => body.includes('"tiptap_json"'))?.body
  // Splitting on a phrase that occurs once gives two parts. Three would mean that the undone copy
  // was saved, and no save yet gives undefined, which keeps the poll going.
  await expect.poll(() => saved()?.split('Heart sounds normal').length).toBe(2)
})

it('opens no copy menu over another tab, and drops a copy whose patient was replaced', async () => {
  const { page, services } = await openApp()
  const { tab, note, press, openCard, tick, choose } = await openRavisSession(page)
  let release = () => {}
  // Every call makes a new promise and points release at it, so the earlier request must be
  // released before the next one is held.
  const held = () => new Promise<void>((resolve) => (release = resolve))
  services.fail({ path: 'lab-haemoglobin', heldUntil: held() })
  await tab('Records').click()
  await openCard(/Lab Report.*vitals/)
  await tick('Haemoglobin')
  await press('Copy all readings')
  await tab('Clinical Notes').click()
  await note.locator('p').first().click()
  await page.keyboard.press('End')
  await page.keyboard.type(' Sleeps well')
  release()
  // Typed slowly, so the readings arrive between keystrokes. A menu that opened now would take the
  // focus and swallow letters.
  await page.keyboard.type(' and walks every day.', { delay: 80 })
  await note.getByText('Sleeps well and walks every day.').waitFor()
  expect(await page.getByRole('menu').count()).toBe(0)

  await tab('Records').click()
  await press('Back')
  await openCard(/Clinic Prescription.*EMR/)
  await tick('Select Medications')
  await press('Copy 1 section to note')
  // Set up before the target is chosen, so the patient can be unlinked while the copy still waits
  // for the documents.
  services.fail({ method: 'GET', path: '/documents', heldUntil: held() })
  await choose('Clinical Notes')
  await page.getByRole('button', { name: 'Edit patient details' }).click()
  await press('Unlink patient')
  release()
  await page.getByText('Could not copy to note. Please try again.').waitFor()
  await page.getByRole('button', { name: 'Search or add patient' }).waitFor()
  await tab('Clinical Notes').click()
  // The message alone isn't enough: the note itself must be free of the prescription's text.
  expect(await note.innerText()).not.toContain('Cholecalciferol')
})

it('loads more records on scroll, and enough to fill a tall window', async () => {
  const { page, services } = await openApp()
  const { tab, press } = await openRavisSession(page)
  // The newest is first, and each is a day (86,400 seconds) older than the one before.
  const items = Array.from({ length: 130 }, (_, day) => ({
    record: {
      item: { document_id: `r${day}`, document_type: 'ps', upload_date: 1_600_000_000 - day * 86_400 },
    },
  }))
  services.fail({ method: 'GET', path: '/docs([?]|$)/', status: 200, body: { items } })
  const rows = page.getByRole('navigation', { name: 'Records' }).getByRole('button', { name: /Prescription/ })
  await tab('Records').click()
  await rows.nth(2).click()
  // All 130 are in the answer, yet at most 30 rows may be drawn at first.
  expect(await rows.count()).toBeLessThanOrEqual(30)

  await rows.last().scrollIntoViewIfNeeded()
  // The forty-first row, which can exist only if the scroll brought in more.
  await rows.nth(40).waitFor()
  await press('Jump to selected')
  await page.getByText('Jump to selected').waitFor({ state: 'detached' })
  // So tall that rows must be added without any scrolling until the window is full.
  await page.setViewportSize({ width: 1024, height: 8000 })
  await page.getByText('You have reached the oldest record').waitFor()
  // The exact number shows that loading in portions neither skipped nor repeated a record.
  expect(await rows.count()).toBe(130)
})
