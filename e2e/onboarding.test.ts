/*
 * Walks a new doctor from the welcome screen to a running recording, with the microphone first
 * denied and then granted. The choices are made by mouse and keyboard, checked again after a step
 * back, and at the end compared with the settings that were sent to the server. The order of those
 * requests is part of the check.
 */
import { rmSync } from 'node:fs'
import { expect, it, onTestFinished } from 'vitest'
import { newSampleDoctor } from '@services/sample/people.ts'
import { createToken } from '@services/sign-in/tokens.ts'
import { openApp } from './harness/app.ts'
import { heldSessions, recordSpeech } from './harness/consultation.ts'
import { waitForFocus } from './harness/keyboard.ts'
import { signedInFolder } from './harness/signed-in.ts'
import { until } from './harness/until.ts'
import { workspaceOf } from './harness/workspace.ts'

it('takes a new doctor through the onboarding to a first recording', async () => {
  const userData = signedInFolder({ authToken: createToken(newSampleDoctor.uuid), refreshToken: 'refresh' })
  const { microphone, remove } = recordSpeech()
  onTestFinished(() => {
    remove()
    rmSync(userData, { recursive: true, force: true, maxRetries: 10 })
  })
  const { page, program, services } = await openApp({
    userData,
    microphone,
    settings: { platform: 'darwin' },
  })
  // Set before the microphone step is reached, so that the step opens in its blocked state.
  await program.call('setMicrophone', 'denied')
  const { press } = workspaceOf(page)

  await page.getByRole('button', { name: 'Get started' }).press('Enter')
  // The keyboard goes on at the top of the new screen, not at "Skip step"
  await waitForFocus(page.getByRole('main'))
  // Both lists have a box of the same name, so it is looked up within the region of its group.
  const search = (group: string) =>
    page.getByRole('region', { name: group }).getByRole('combobox', { name: 'Select from dropdown' })
  await press('Cardiology')
  await search('speciality').click()
  await page.keyboard.type('endocr')
  await page.keyboard.press('Enter')
  await search('speciality').click()
  await page.getByRole('option', { name: 'Add custom' }).click()
  // The comma is deliberate test input: the choices are sent as one list with commas between them,
  // so one inside a name would split it. Comma and space each become an underscore, which gives
  // "custom_sleep__adults".
  await page.getByLabel('Speciality', { exact: true }).fill('Sleep, adults')
  await press('Add')
  await press('Hindi')
  await search('languages').click()
  await page.getByRole('option', { name: 'Tamil' }).click()
  await press('Next')
  const blocked = page.getByText('Mic access blocked')
  await blocked.waitFor()
  // What was chosen is still there after a step back
  await press('Back')
  // Shown again while it fades, it would go with the first one
  await blocked.waitFor({ state: 'detached' })
  // Polled because the step may still be fading in. The order is that of the page, with the added
  // choices among the others of their group.
  await expect
    .poll(() => page.locator('[aria-pressed=true]').allInnerTexts())
    .toEqual(['Cardiology', 'Endocrinologist', 'Sleep, adults', 'Hindi', 'Tamil'])
  await press('Next')
  await page.getByText('All servers reachable').waitFor()
  await blocked.waitFor()
  expect(await page.getByRole('button', { name: 'Next' }).isDisabled()).toBe(true)
  // Allowed in the system's settings, and back
  await program.call('setMicrophone', 'granted')
  // Stands for the return to the window, after which the app has to look at the permission again
  // without a restart.
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  await page.locator('.bg-success').first().waitFor()
  await press('Next')
  await page.getByRole('heading', { name: 'Dr. Kiran' }).waitFor()
  await press('Record my first session')
  // Asks the server, since a recording that merely looks started in the window would not have
  // reached it.
  await until('the recording', async () =>
    (await heldSessions(services.url)).some(({ userStatus }) => userStatus === 'recording_started'),
  )

  const preferences = {
    specialization: 'cardiologist,endocrinologist,custom_sleep__adults',
    sys_info: { consult_language: ['hi', 'ta'] },
  }
  const writes = services.log.filter(({ method, path }) => method === 'PUT' && path.includes('/config/'))
  // The preferences are there twice because "Next" was pressed twice on that step, before and
  // after going back. Both times they must be complete.
  expect(writes.map(({ body }) => (JSON.parse(body) as { data: object }).data)).toEqual([
    { onboarding_step: 'onboarding_started' },
    preferences,
    preferences,
    { onboarding_step: 'onboarding_completed' },
  ])
})
