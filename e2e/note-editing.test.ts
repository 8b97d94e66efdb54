/*
 * Drives the note editor of a running app with real clicks and keys, then checks the screen and
 * the requests that the test services logged. A test opens the app with openApp, finds its way
 * with workspaceOf, and makes requests fail, wait or get lost with services.fail until
 * clearFaults. The app saves in the background, so the tests wait for "Saved", for a logged
 * request or for text after a reload before they judge what was kept. The quit and crash tests
 * start the services themselves, because a second run of the program has to find what the first
 * one left there.
 */
import { rmSync } from 'node:fs'
import { expect, it, onTestFinished } from 'vitest'
import { sleep } from '../common/sleep.ts'
import type { ServicesServer } from '@services/server.ts'
import type { BridgeObjects } from '../host/bridge/contract.ts'
import { openApp } from './harness/app.ts'
import { startTestServices } from './harness/program.ts'
import { signedInFolder } from './harness/signed-in.ts'
import { until } from './harness/until.ts'
import { workspaceOf } from './harness/workspace.ts'

/**
 * A type for callbacks given to page.evaluate, which run in the page. The test process has no such
 * value, so a use outside such a callback would compile and then throw.
 */
declare const blobApi: BridgeObjects['blobApi']

/**
 * Spread into services.fail together with what should happen to the request: a status, a heldUntil
 * promise or a delayMs.
 */
const DOCUMENT_WRITES = { method: 'POST', path: '/documents' }

/**
 * Counts successful saves so far. A save answered with 503 doesn't count, so a test can wait for
 * the first success or for more than an earlier count.
 */
const savedNotes = ({ log }: ServicesServer) =>
  log.filter(
    ({ method, path, status }) => method === 'POST' && path.includes('tiptap_json=true') && status === 200,
  ).length

it('edits a generated note, and keeps the edits after a reload', async () => {
  const { page } = await openApp()
  const { press, note, footer } = workspaceOf(page)
  await press('New Session')
  await press('More ways to start')
  await page.getByRole('menuitem', { name: 'Generate from transcript' }).click()
  await page.getByPlaceholder('Paste the transcript here...').fill('Doctor: What brings you in?')
  // The lines move as the note becomes editable
  const firstEditableFrameTakesPress = page.evaluate(
    () =>
      new Promise((resolve) => {
        // Looks again in each animation frame until an editable title exists, then asks what lies
        // 5 pixels inside its corner. The polling starts before "Generate notes" is pressed and
        // isn't awaited until after it: awaited earlier it would hang, started later it could miss
        // the first editable frame.
        const look = () => {
          const title = document.querySelector('.ProseMirror[contenteditable=true] h3')
          if (!title) return requestAnimationFrame(look)
          const { x, y } = title.getBoundingClientRect()
          return resolve(title.contains(document.elementFromPoint(x + 5, y + 5)))
        }
        look()
      }),
  )
  await press('Generate notes')
  // False means that something other than the title would get a press in that frame, so a click
  // aimed at a line that is still moving can't land in the wrong text.
  expect(await firstEditableFrameTakesPress).toBe(false)
  // "Once a day (OD)" needs a second line, which must not move the text below at the click
  await note.getByLabel('Frequency', { exact: true }).last().click()
  await page.keyboard.press('ControlOrMeta+a')
  await page.keyboard.type('od')
  // Asking for the editable note makes the click wait until editing is possible. The click also
  // takes the focus out of the Frequency field.
  await note.and(page.locator('[contenteditable=true]')).getByText('Gargle with warm salt water').click()
  await page.keyboard.press('End')
  // The line break is typed as Enter, so the advice gets a new line of its own.
  await page.keyboard.type('\nCome back if SpO2 <92%')
  await note.getByText('No breathlessness').click()
  // Pressed one by one because of the Tab in the middle. After the reload the text is looked up as
  // "BP 90", so Tab has to leave a gap there and may not carry the 9 and 0 off to another field.
  for (const key of ['End', 'B', 'P', 'Tab', '9', '0']) await page.keyboard.press(key)

  // Typing in the middle of a title or a label must keep the caret
  for (const field of [
    note.getByRole('heading', { name: 'Advice' }),
    note.getByLabel('Label', { exact: true }),
  ]) {
    await field.click()
    // The caret goes behind the first letter, so "Advice" becomes "AXYZdvice". If it jumped to the
    // end after the X, the title would read "AXdviceYZ".
    for (const key of ['Home', 'ArrowRight', 'X', 'Y', 'Z']) await page.keyboard.press(key)
  }

  // Select-all in a title must not reach the note around it
  await note.getByRole('heading', { name: 'Allergies' }).click()
  await page.keyboard.press('ControlOrMeta+a')
  await page.keyboard.type('Reactions')

  // The first hover also scrolls the note, and the handle may be gone after that
  await until('the drag handle', async () => {
    await note.getByRole('heading', { name: 'Chief Complaints' }).hover()
    await page.getByRole('button', { name: 'Drag to move' }).hover({ timeout: 3000 })
    return true
  })
  // Presses where the last hover left the pointer, which is on the handle. Nothing may move the
  // mouse between the two.
  await page.mouse.down()
  const next = (await note.locator('.scribe-section').nth(1).boundingBox())!
  // Drops the first section at the lower edge of the second, which makes "History" the first
  // heading. The steps give the page several move events on the way, as a real drag does.
  await page.mouse.move(next.x, next.y + next.height, { steps: 4 })
  await page.mouse.up()
  await expect.poll(() => note.getByRole('heading').first().textContent()).toBe('History')
  // A reload before this could overtake the save, and the checks below would then read an older
  // note.
  await footer.getByText('Saved').waitFor()

  await page.reload()
  await note.getByText('Come back if SpO2 <92%').waitFor()
  await note.getByText('BP 90').waitFor()
  expect(await note.getByLabel('Label', { exact: true }).inputValue()).toBe('AXYZmlodipine 5 mg')
  const titles = await note.getByRole('heading').allTextContents()
  expect(titles[0]).toBe('History')
  // Accepts other titles and any order. The drag is judged by the first title alone, and these two
  // show that the edits in the titles were saved.
  expect(titles).toEqual(expect.arrayContaining(['AXYZdvice', 'Reactions']))
})

it('loses nothing through a failed read, a failed save and typing during a save', async () => {
  const { page, services } = await openApp()
  const { press, note, footer } = workspaceOf(page)
  // A locator is resolved anew at each use and matches part of a text, so it still finds the line
  // after ", one" was added to it.
  const advice = note.getByText('Gargle with warm salt water')
  const append = async (text: string) => {
    await advice.click()
    await page.keyboard.press('End')
    await page.keyboard.type(text)
  }
  // Takes the focus out of the note without changing the tab. The test uses this to have the note
  // saved right after typing.
  const leaveNote = () => page.getByRole('main').getByRole('tab', { selected: true }).focus()
  // Counts failed and held writes too, unlike savedNotes, since this test has to see a save that
  // has no good answer yet.
  const writes = () =>
    services.log.filter(({ method, path }) => method === 'POST' && path.includes('/documents'))
  await advice.waitFor()

  services.fail({ method: 'GET', path: '/documents/', status: 503 })
  await page.reload()
  await page.getByRole('heading', { name: 'Failed to load document' }).waitFor()
  // Must come before "Try again", which would otherwise get the same 503.
  services.clearFaults()
  await press('Try again')

  services.fail({ ...DOCUMENT_WRITES, status: 503 })
  await append(', one')
  await leaveNote()
  await page.getByText('This note could not be saved.').waitFor()

  services.clearFaults()
  let release = () => {}
  // The promise runs its callback at once, so release is the real resolver before a request can
  // arrive. The held save then stays open for exactly as long as the test wants.
  services.fail({ ...DOCUMENT_WRITES, heldUntil: new Promise<void>((resolve) => (release = resolve)) })
  const failedWrites = writes().length
  await page.getByRole('status').getByRole('button', { name: 'Try again' }).click()
  // Undefined until one more write is logged: after 2 failed writes, index 2 is the third one.
  await until('the second save', () => writes()[failedWrites])
  // Typed while the save with ", one" is still waiting for its answer. That answer may not mark ",
  // two" as saved too, which the reload below would show.
  await append(', two')
  release()
  await page.getByText('This note could not be saved.').waitFor({ state: 'detached' })
  await leaveNote()
  await footer.getByText('Saved').waitFor()

  await page.reload()
  await note.getByText('Gargle with warm salt water, one, two').waitFor()
  // None of the failures may make the app ask for a run of the agent, neither the failed read nor
  // the failed save.
  expect(services.log.filter(({ path }) => path.includes('/agent/runs'))).toEqual([])
})

it('saves what was just typed before it quits', async () => {
  const services = await startTestServices()
  const { page, program } = await openApp({ services })
  await workspaceOf(page).note.getByLabel('Instructions').first().fill('With food')
  // Half a second makes the save outlast a quit that doesn't wait for it.
  services.fail({ ...DOCUMENT_WRITES, delayMs: 500 })
  // Wrapped in an object because the exit code itself may be 0 or null. The loop below could not
  // tell those from the undefined that stands for "still running".
  const exited = program.exited.then((code) => ({ code }))
  // On a busy machine the save may take too long for one quit. The doctor is then asked, stays, and quits again.
  let end: { code: number | null } | undefined
  while (!end) {
    // The program may end before it answers the call, so a rejection says nothing here. The exit
    // decides.
    await program.call('quit').catch(() => {})
    // Whichever comes first: the exit, or ten seconds after which the loop quits once more.
    end = await Promise.race([exited, sleep(10_000).then(() => undefined)])
  }
  expect(end.code).toBe(0)

  // A second run on the same services. It can show "With food" only if the first one got it out
  // before the exit.
  const { note } = workspaceOf((await openApp({ services })).page)
  expect(await note.getByLabel('Instructions').first().inputValue()).toBe('With food')
})

it('loses only the last seconds of typing when the program or the page crashes, and says so', async () => {
  const services = await startTestServices()
  const userData = signedInFolder()
  // Both runs share this folder, so it goes at the end of the test. The retries are for files that
  // a process which has just ended may still hold for a moment.
  onTestFinished(() => rmSync(userData, { recursive: true, force: true, maxRetries: 10 }))
  const warning = 'What you typed last in Clinical Notes (Ravi Sample) may be missing.'
  const first = await openApp({ services, userData })
  await workspaceOf(first.page).note.getByText('Gargle with warm salt water').click()
  await first.page.keyboard.press('End')
  let typed = ''
  // The doctor doesn't pause, and a save must not take away the caret
  for (let word = 10; !savedNotes(services); word++) {
    // Types " 10", " 11" and so on, key by key, until a first save has succeeded. The save
    // therefore has to happen in the middle of typing, not in a pause after it.
    await first.page.keyboard.type(` ${word}`, { delay: 100 })
    typed += ` ${word}`
  }
  const isListed = () =>
    first.page.evaluate(async () =>
      new TextDecoder()
        .decode((await blobApi.get('unsaved-typing', 'note.json'))!)
        .includes('Clinical Notes'),
    )
  // A known starting point: with nothing left unsaved, the note can get on the list again only
  // through the " 9" typed below.
  await until('everything to be saved', async () => !(await isListed()))
  // A slow test must not give it the time for another save
  const neverSaved = { method: 'POST', path: 'tiptap_json=true', delayMs: 3_600_000, drop: true }
  // The delay is an hour, far longer than the test, so what is typed from here on doesn't reach
  // the server.
  services.fail(neverSaved)
  await first.page.keyboard.type(' 9')
  typed += ' 9'
  // Shows that the caret survived the save: the words stand in one piece, such as "salt water 10
  // 11 12 9".
  expect(await workspaceOf(first.page).note.textContent()).toContain(`salt water${typed}`)
  // The list has to be stored before the kill, since the next run can warn only about what the
  // last one left behind.
  await until('the list of unsaved notes', isListed)
  await first.program.call('kill').catch(() => {})
  // The second run opens the same folder, so the first must be gone by then. The kill itself may
  // cut off its own answer, which is why a rejection is ignored above.
  await first.program.exited
  services.clearFaults()

  const { page, program } = await openApp({ services, userData })
  const { note } = workspaceOf(page)
  await page.getByText(warning).waitFor()
  const kept = /salt water([ \d]*)/.exec((await note.textContent())!)![1]!
  // With " 10 11 12 9" typed and " 9" lost, " 10 11 12" is kept: 9 of 11 characters, well over
  // half. The next check also wants it to be an unbroken part of what was typed.
  expect(kept.length).toBeGreaterThan(typed.length / 2)
  expect(typed).toContain(kept)

  await note.getByText('Gargle with warm salt water').click()
  await page.keyboard.press('End')
  // Taken before the typing, so that the wait below ends with a new save and not with one of the
  // earlier ones.
  const savesBefore = savedNotes(services)
  await page.keyboard.type(' saved')
  await until('the save', () => savedNotes(services) > savesBefore)
  services.fail(neverSaved)
  await page.keyboard.type(' lost')
  // Playwright would pause the page that loads after the crash
  await page.context().browser()?.close()
  await program.call('crashPage')
  // Page locators no longer work once the browser connection is closed, so the program itself has
  // to read the text of the page.
  const shown = () => program.call('evaluate', 'document.body.innerText')
  await until('the warning', async () => String(await shown()).includes(warning))
  // Asks for " saved" but not for " lost", which was typed last and may be gone.
  await until('the note', async () => String(await shown()).includes(`${kept} saved`))
})

it.each([
  ['Clinical Notes', '[aria-label=Instructions]'],
  ['Session Context', '.ProseMirror'],
])('saves the %s before it logs out, and asks if that fails', async (name, field) => {
  const { page, program, services } = await openApp()
  const { press, tab } = workspaceOf(page)
  await tab(name).click()
  // Fields of a tab that isn't shown may be in the page as well, so the first match has to be a
  // visible one.
  await page.locator(field).filter({ visible: true }).first().fill('With food')
  services.fail({ ...DOCUMENT_WRITES, status: 503 })
  await program.call('pressMenu', 'Logout')
  await page.getByText('Log out with unsaved changes?').waitFor()
  // The question comes first: as long as the doctor hasn't answered, the session must not be ended
  // on the server.
  expect(services.log.filter(({ path }) => path.includes('/logout'))).toEqual([])
  await press('Log out anyway')
  await page.waitForURL(/main_window/)
})

it('reaches the prescription and the footer with Tab, and changes nothing on the way', async () => {
  const { page, services } = await openApp()
  const { tab, note, footer } = workspaceOf(page)
  await tab('Clinical Notes').click()
  await note.getByText('No breathlessness').click()
  const writes = () =>
    services.log.filter(({ method, path }) => method === 'POST' && path.includes('tiptap_json=true'))
  // Clicking and opening the tab come before this count, so it is the Tab presses that are
  // measured.
  const before = writes().length

  for (const control of [
    note.getByLabel('Duration', { exact: true }).first(),
    footer.getByRole('button', { name: 'Review & publish' }),
  ]) {
    await control.waitFor()
    // The count is 1 once the control has the focus. The limit keeps a focus trap from looping
    // forever: it throws after 101 presses. The second control goes on from where the first was
    // reached.
    for (let presses = 0; !(await control.and(page.locator(':focus')).count()); presses++) {
      if (presses > 100) throw new Error(`Tab does not reach ${control.toString()}`)
      await page.keyboard.press('Tab')
    }
  }
  expect(writes()).toHaveLength(before)
})

it('dims a column that is partly scrolled away, and scrolls back to it at a click', async () => {
  const { page } = await openApp()
  const { tab, note } = workspaceOf(page)
  await tab('Patient Summary').click()
  const dosage = page.getByLabel('Dosage', { exact: true })
  const scroller = note.locator('.scribe-table-scroller', { has: dosage })
  // The dimming is drawn by a pseudo-element, which no locator can find, so its computed width is
  // read through the parent of the scroller. parseFloat drops the "px".
  const dimmedWidth = () =>
    scroller.evaluate((element) => parseFloat(getComputedStyle(element.parentElement!, '::after').width))
  const cell = scroller.locator('.scribe-table-cell', { has: dosage }).first()
  const { width } = (await cell.boundingBox())!

  // "1 tablet" would read "tablet"
  await scroller.evaluate((element) => (element.scrollLeft = 30))
  // Only the part still in sight is dimmed: a column of 140 pixels scrolled by 30 leaves 110. The
  // 0 allows a difference of less than half a pixel.
  await expect.poll(dimmedWidth).toBeCloseTo(width - 30, 0)
  // 50 pixels into the cell is beyond the 30 that are hidden, so the press lands on its visible
  // part.
  await cell.click({ position: { x: 50, y: 16 } })
  await expect.poll(() => scroller.evaluate((element) => element.scrollLeft)).toBe(0)
})

it('scrolls to what is undone, as one press too many takes back a correction further up', async () => {
  const { page } = await openApp()
  const { note } = workspaceOf(page)
  const history = note.getByText('No breathlessness')
  const throat = note.getByLabel('Finding', { exact: true }).first()
  // Low enough that the upper part of the note is out of sight while the last table is being
  // edited.
  await page.setViewportSize({ width: 1024, height: 500 })
  await history.click()
  await page.keyboard.type('x')
  await note.getByRole('button', { name: 'Delete row' }).first().click()
  // Undo goes backwards, so the deleted row comes back first and the typed "x" goes second.
  for (const undone of [throat, history]) {
    await note.getByLabel('Instructions', { exact: true }).last().click()
    // A negative y is above the window. Without this the check after the undo could pass though
    // nothing had scrolled.
    await expect.poll(async () => (await undone.boundingBox())!.y).toBeLessThan(0)
    await page.keyboard.press('ControlOrMeta+z')
    await expect.poll(async () => (await undone.boundingBox())!.y).toBeGreaterThan(0)
  }

  // What is in sight stays where it is
  const addRow = note.getByRole('button', { name: 'Add row' }).last()
  await addRow.click()
  await page.keyboard.press('ControlOrMeta+z')
  // Two frames give a scroll that was put off to the next frame the time to happen before the
  // position is read.
  await page.evaluate(
    () => new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve))),
  )
  expect((await addRow.boundingBox())!.y).toBeLessThan(500)
})

it('removes no row at a click just before its first letter', async () => {
  const { page } = await openApp()
  const { note } = workspaceOf(page)
  await note.getByText('Gargle with warm salt water').click()
  // Builds the paste event in the page, so the test needs no table on the system's clipboard.
  await note.evaluate((editor) => {
    const clipboardData = new DataTransfer()
    clipboardData.setData('text/html', '<table><tr><td>Test</td></tr><tr><td>Creatinine</td></tr></table>')
    editor.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  })
  const cell = note.getByRole('cell', { name: 'Creatinine' })
  await cell.hover()
  await page.getByRole('button', { name: 'Remove row' }).waitFor()
  // The button is up by now, and 5 pixels from the left edge is just before the first letter.
  // Playwright doesn't click while something else covers that point.
  await cell.click({ position: { x: 5, y: 15 } })
  await page.keyboard.type('S. ')
  await note.getByText('S. Creatinine').waitFor()
})

it('keeps what clinical fields say through a double click, the keyboard, a paste and a copy', async () => {
  const { page } = await openApp()
  const { note } = workspaceOf(page)
  const sections = note.locator('.scribe-section')

  // The press may not move the line, or the second click would select a word of the next section
  const advice = note.getByText('Gargle with warm salt water')
  await advice.evaluate((line) => line.scrollIntoView({ block: 'end' }))
  // Selects "Gargle", which the typed "Rinse" then replaces.
  await advice.dblclick({ position: { x: 10, y: 8 } })
  await page.keyboard.type('Rinse')
  await note.getByText('Rinse with warm salt water').waitFor()

  // Enter takes no other condition than the typed one
  await note.getByRole('button', { name: 'Add an entry to Diagnosis' }).click()
  await page.keyboard.type('infection')
  await page.getByRole('option', { name: 'Urinary tract infection' }).waitFor()
  await page.keyboard.press('Enter')
  // Matches the whole name, as "Urinary tract infection" contains the same word.
  const infection = note.locator('.line-item-name', { hasText: /^infection$/ })
  await infection.waitFor()

  // The empty entry above goes, but may not move the next name under the pointer before the second click
  for (const name of ['Flat feet', 'Tennis elbow']) {
    await page.keyboard.type(name)
    await page.keyboard.press('Enter')
  }
  await infection.click()
  for (const key of ['End', 'Enter']) await page.keyboard.press(key)
  // The delay holds the button down for 50 ms in each click, which gives the layout time to shift.
  // If the line stays, "Flat" is selected and "Flat feet" becomes "Swollen feet".
  await note.getByText('Flat feet').dblclick({ position: { x: 10, y: 8 }, delay: 50 })
  await page.keyboard.type('Swollen')
  await note.getByText('Swollen feet').waitFor()

  // Nor may it move a list of options, in which the doctor is about to click one
  await infection.click()
  for (const key of ['End', 'Enter']) await page.keyboard.press(key)
  const listed = note.getByText('Tennis elbow')
  await listed.click()
  await page.getByRole('option').first().waitFor()
  const position = await listed.boundingBox()
  // There is no event to wait for when nothing should happen, so the list gets a fixed time in
  // which it could still move.
  await page.waitForTimeout(700)
  expect(await listed.boundingBox()).toEqual(position)
  await page.keyboard.press('Escape')

  const count = await sections.count()
  await note.getByRole('button', { name: 'Add an entry to Symptoms' }).click()
  await page.keyboard.type('---')
  await note.evaluate((editor) => {
    const clipboardData = new DataTransfer()
    clipboardData.setData('text/plain', ' Chills\nsince Monday')
    editor.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  })
  await note.locator('.line-item-name', { hasText: 'Chills since Monday' }).waitFor()
  // Neither the three dashes nor the line break in the paste may split the section: both pasted
  // lines end up in one entry.
  expect(await sections.count()).toBe(count)

  await note.getByText('once a day in the morning').click()
  expect(await page.getByRole('button', { name: 'Bullet List' }).isDisabled()).toBe(true)
  // A disabled button doesn't stop the keyboard shortcut for the same command, so that is tried as
  // well.
  await page.keyboard.press('ControlOrMeta+Shift+8')
  const label = note.getByLabel('Label', { exact: true })
  expect(await label.inputValue()).toBe('Amlodipine 5 mg')

  // The first press selects only the field
  for (let press = 0; press < 2; press++) await page.keyboard.press('ControlOrMeta+a')
  // The listener must be there before the key is pressed
  const copied = await page.evaluateHandle(() => ({
    html: new Promise<string>((resolve) =>
      document.addEventListener('copy', ({ clipboardData }) => resolve(clipboardData!.getData('text/html'))),
    ),
  }))
  // The promise above sits in an object because evaluateHandle would wait for a bare one, and this
  // key would then never be pressed.
  await page.keyboard.press('ControlOrMeta+c')
  // Tags become spaces, so the texts of neighbouring cells don't run together.
  const text = (await copied.evaluate(({ html }) => html)).replace(/<[^>]*>/g, ' ')
  for (const part of [
    'Chief Complaints',
    'Amlodipine 5 mg',
    'Paracetamol 650 mg',
    'Temperature',
    'Follow-up',
  ])
    expect(text).toContain(part)

  // The press selects the whole dose, which the mouse would then drag into the next cell
  const frequency = note.getByLabel('Frequency', { exact: true }).first()
  const frequencyBefore = await frequency.inputValue()
  await note.getByLabel('Dosage', { exact: true }).first().dragTo(frequency)
  expect(await frequency.inputValue()).toBe(frequencyBefore)

  // Bold text comes into a cell without its asterisks
  await note.getByText('Drink plenty, and rest').click({ clickCount: 3 })
  for (const key of ['b', 'c']) await page.keyboard.press(`ControlOrMeta+${key}`)
  const detail = note.getByLabel('Detail', { exact: true }).last()
  await detail.click()
  await page.keyboard.press('ControlOrMeta+v')
  expect(await detail.inputValue()).toBe('Drink plenty, and rest')

  // Typed after a click on a place without text or on a button, which left the caret where it was
  const texts = () => note.locator('p, .line-item-name, .follow-up-date').allInnerTexts()
  for (const place of ['.vital-row', '.scribe-table-header-cell', '[title="Remove vital"]']) {
    await note.getByText('Rinse with warm salt water').click()
    const before = await texts()
    await note
      .locator(place)
      .first()
      .click({ position: { x: 2, y: 2 } })
    // The caret leaves right after the click
    await page.evaluate(() => new Promise((resolve) => setTimeout(resolve)))
    await page.keyboard.type('99')
    // The 99 must not land in the line clicked before. The place is passed along so that a failure
    // names it.
    expect(await texts(), place).toEqual(before)
  }

  // What is typed after Tab in a table's last cell begins a new row
  await note.getByTitle('Add row').last().focus()
  await page.keyboard.type('Cetirizine')
  // Wants the whole word, so the letter that creates the row may not be lost while the focus moves
  // to its first cell.
  await expect.poll(() => note.getByLabel('Medicine').last().inputValue()).toBe('Cetirizine')

  // The next one takes the place of a deleted one, under the second click
  for (const name of ['Delete entry', 'Remove vital', 'Delete row']) {
    const buttons = note.getByTitle(name, { exact: true })
    const before = await buttons.count()
    await buttons.first().dblclick({ delay: 50, force: true })
    // The double click counts as one deletion: of 3 rows 2 must be left, not 1.
    await expect.poll(() => buttons.count()).toBe(before - 1)
  }
})

it('takes the next letters after a message was closed', async () => {
  const { page } = await openApp()
  const { note } = workspaceOf(page)
  const line = note.getByText('Drink plenty')
  await line.click()
  await page.keyboard.press('End')
  // Without a connection the next typing brings up a message whose cross can be clicked.
  await page.context().setOffline(true)
  const cross = page.getByRole('button', { name: 'Close toast' })
  await page.keyboard.type(' and')
  await cross.click()
  // Typed with no click back into the note, so closing the message must leave the caret behind "
  // and".
  await page.keyboard.type(' walk')
  await page.context().setOffline(false)
  await line.filter({ hasText: 'and walk' }).waitFor()
})
