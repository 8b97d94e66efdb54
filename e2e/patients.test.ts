/*
 * Takes one session through linking a patient found by search, unlinking, creating and editing a
 * new one, and enrolling a third in an embedded frame. Results are checked on the patient chip and
 * by reading the session and directory back from the services. The parts share one page and build
 * on each other, so each must leave the session without a patient and the popover closed before
 * the next starts.
 */
import { expect, it } from 'vitest'
import { samplePatients } from '@services/sample/people.ts'
import { openApp } from './harness/app.ts'
import { heldSessions } from './harness/consultation.ts'

it('a doctor finds, creates, edits and enrols the patient of a session', async () => {
  const { page, services } = await openApp()
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
  const read = async (path: string): Promise<unknown> =>
    (await fetch(services.url + path, { headers: { auth: 'access' } })).json()
  const inDirectory = (name: string) => read(`/profiles/v1/patient/search?prefix=${name}`)
  // Changes a patient directly at the service, without the page's knowledge. The page can show the
  // change only by asking again.
  const correctAtFrontDesk = (oid: string, changes: object) =>
    fetch(`${services.url}/profiles/v1/patient/${oid}`, {
      method: 'PATCH',
      headers: { auth: 'access' },
      body: JSON.stringify(changes),
    })
  // Reads the patient that the service holds for the first session listed. After unlinking this is
  // an empty object.
  const inSession = async () => {
    const [session] = await heldSessions(services.url)
    const details = await read(`/voice/api/v1/sessions/${session!.id}`)
    return (details as { data: { patient_details: unknown } }).data.patient_details
  }
  const searchBox = page.getByRole('button', { name: 'Search or add patient' })
  const chip = (text: string) => page.getByRole('button', { name: 'Edit patient details' }).getByText(text)
  const popoverClosed = () => page.getByRole('dialog').waitFor({ state: 'detached' })
  const edit = async () => {
    await popoverClosed()
    // The wait is set up before the click, because a quick response could otherwise pass
    // unnoticed. `finished` then waits for its body as well.
    const profile = page.waitForResponse(/flatten=true/)
    await page.getByRole('button', { name: 'Edit patient details' }).click()
    await (await profile).finished()
  }
  const unlink = async () => {
    await edit()
    await press('Unlink patient')
    await searchBox.waitFor()
    await popoverClosed()
  }

  await page.getByRole('button', { name: /^New session$/i }).click()
  // The pattern skips identifiers that begin with "5a0000", so only one with another beginning
  // ends the wait.
  await page.getByText(/^sc-(?!5a0000)/).waitFor()

  // Search with the keyboard only. Patients who arrive don't push "Add new patient" away from under the pointer
  const placeOfAdd = async () => {
    const add = await page.getByRole('option', { name: 'Add new patient' }).elementHandle()
    // The popover may still be opening
    await add.waitForElementState('stable')
    // Only the top edge matters, as the test is about vertical movement.
    return (await add.boundingBox())?.y
  }
  await correctAtFrontDesk(samplePatients.meera.oid, { fln: 'Meera Rao Sample' })
  // Holds back the recent patients by half a second, once, so the first position can be measured
  // before they arrive. The name changed just above then marks the arrival of the fresh list.
  services.fail({ path: '/history', delayMs: 500, times: 1 })
  await page.keyboard.press('/')
  await page.getByText('Recent patients').waitFor()
  const before = await placeOfAdd()
  await page.getByRole('option', { name: /Meera Rao Sample/ }).waitFor()
  expect(await placeOfAdd()).toBe(before)
  // The pointer, on its way up to a patient, crosses one who is cut off at the list's edge
  await page.keyboard.type('9000')
  const found = page.getByRole('listbox', { name: 'Patients' }).getByRole('option')
  // Counting starts at zero, so this waits for twenty results.
  await found.nth(19).waitFor()
  const [first, cutOff] = [await found.first().boundingBox(), (await found.nth(5).boundingBox())!]
  // Two positions make a real movement across the entry, not just an appearance on it.
  for (const x of [9, 99]) await page.mouse.move(cutOff.x + x, cutOff.y + 5)
  await found.nth(5).and(page.locator('[aria-selected=true]')).waitFor()
  // Selecting the cut-off entry must not scroll the list, or the patient the pointer was heading
  // for would move away.
  expect(await found.first().boundingBox()).toEqual(first)
  await page.keyboard.press('ControlOrMeta+a')
  await page.keyboard.type('rav')
  await page.getByRole('option', { name: /Ravindra Example/ }).waitFor()
  // Down and up cancel each other out, and Enter must then pick Ravi, though the search also lists
  // Ravindra.
  for (const key of ['ArrowDown', 'ArrowUp', 'Enter']) await page.keyboard.press(key)
  await chip('UHID SC1001').waitFor()
  expect(await inSession()).toMatchObject({ oid: samplePatients.ravi.oid, name: 'Ravi Sample', age: '46' })
  await unlink()
  expect(await inSession()).toEqual({})

  // Create a patient, then edit them
  await searchBox.click()
  await page.keyboard.type('Nila Sample')
  await page.getByText('No patients found').waitFor()
  // With no match, Enter leads on to the form for a new patient, which the following lines fill
  // in.
  await page.keyboard.press('Enter')
  await page.getByLabel('Age').fill('34')
  await press('Female')
  await page.getByRole('combobox', { name: 'Country code' }).click()
  await page.getByPlaceholder('Search country').fill('united k')
  await page.keyboard.press('Enter')
  await page.getByLabel('Mobile').fill('7700 900123')
  await press('Save patient')
  await chip('34 yrs, F').waitFor()
  // The form shows what the front desk has entered in the meantime
  const [{ oid }] = (await inDirectory('nila')) as [{ oid: string }]
  await correctAtFrontDesk(oid, { username: 'SC1999' })
  await edit()
  await page.getByRole('dialog').getByText('UHID SC1999').waitFor()
  // SC1001 belongs to Ravi, as his chip showed earlier, so saving has to be refused. The form
  // stays open for another try with SC2000.
  await page.getByLabel('UHID', { exact: true }).fill('SC1001')
  await press('Save changes')
  await page.getByText('Another patient already has this UHID.').waitFor()
  await page.getByLabel('UHID', { exact: true }).fill('SC2000')
  await page.keyboard.press('Enter')
  await chip('UHID SC2000').waitFor()
  expect(await inDirectory('nila')).toMatchObject([{ username: 'SC2000', ccd: '+44', mobile: '7700900123' }])
  // The session holds the mobile number as a number, the directory as text with the country code
  // apart.
  expect(await inSession()).toMatchObject({ name: 'Nila Sample', gender: 'F', mobile: 7700900123 })
  await unlink()

  // A script that does not match its digest never runs
  const enrol = async () => {
    await searchBox.click()
    await page.getByRole('option', { name: 'Add via ABHA' }).click()
  }
  // The second header lets the page read the script across origins, so that its digest can be
  // compared at all.
  const script = { 'content-type': 'text/javascript', 'access-control-allow-origin': '*' }
  // Answers a single request with a harmless script under the right address. The next enrolment
  // loads the proper one again.
  await page.route(
    '**/abha.js',
    (route) => route.fulfill({ headers: script, body: 'window.initAbhaApp = () => {}' }),
    { times: 1 },
  )
  await enrol()
  await page.getByText('Could not load the ABHA SDK. Please try again.').waitFor()
  await page.keyboard.press('Escape')
  await popoverClosed()

  // Escape works inside the frame too
  await enrol()
  // A frame locator is looked up anew on each use, so it also serves the frame of the next
  // enrolment.
  const frame = page.frameLocator('iframe[title="Add patient via ABHA"]')
  // Key presses inside a frame don't bubble to the page around it, so the popover must learn of
  // this one in another way.
  await frame.getByLabel('OTP').press('Escape')
  await popoverClosed()

  // The enrolment succeeds even though the first link request fails
  await enrol()
  await frame.getByLabel('OTP').fill('123456')
  // Fails only the request that links the patient, after the enrolment itself. "Try again" must
  // then complete the link.
  services.fail({ method: 'PATCH', path: '/sessions/', status: 400, times: 1 })
  await frame.getByRole('button', { name: 'Verify' }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Try again' }).click()
  await chip('Abha Sample').waitFor()
  expect(await inDirectory('abha')).toMatchObject([
    { dob: '1988-04-07', is_age: false, abha: 'abha.sample@sample' },
  ])
  expect(await inSession()).toMatchObject({ name: 'Abha Sample', mobile: 9000000101 })
})
