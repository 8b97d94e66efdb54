/*
 * Walks one page at a time through the app's screens and collects accessibility findings at each
 * stop, first as a signed-in doctor and then through the onboarding. A stop goes through `check`,
 * which waits for something typical of the screen and then examines the page around it. The steps
 * share their page and start from whatever the step before left behind, so moving one means
 * restoring the open tab, window size and focus it relies on. Findings are soft failures and let
 * the walk go on, while a wait that runs out ends the test.
 */
import { rmSync } from 'node:fs'
import type { Locator } from 'playwright-core'
import { expect, it, onTestFinished } from 'vitest'
import { everyKindSections } from '@services/sample/every-kind-note.ts'
import { newSampleDoctor } from '@services/sample/people.ts'
import { createToken } from '@services/sign-in/tokens.ts'
import { accessibilityFindings } from './harness/accessibility.ts'
import { openApp } from './harness/app.ts'
import { openAppWithAssistant } from './harness/ask-ai.ts'
import { recordSpeech } from './harness/consultation.ts'
import { everyKindRun } from './harness/every-kind.ts'
import { waitForFocus } from './harness/keyboard.ts'
import { signedInFolder } from './harness/signed-in.ts'
import { workspaceOf } from './harness/workspace.ts'

/**
 * Checks the whole page once `shown` is visible. Uses soft assertions, so that one run lists every screen's findings.
 */
async function check(screen: string, shown: Locator): Promise<void> {
  // Some callers pass a locator that matches many elements, such as the options of a list.
  // Playwright refuses to wait on an ambiguous locator, hence `first()`.
  await shown.first().waitFor()
  // The page comes from the locator, and `screen` labels the failure in the report.
  expect.soft(await accessibilityFindings(shown.page()), screen).toEqual([])
}

/**
 * In the first test, the long note is the one screen not checked at this size. Its check changes
 * the height alone, so the layout keeps its width.
 */
const smallest = { width: 1024, height: 660 }

// The limit covers the whole walk, not a single screen.
it('the main screens have no serious accessibility findings', { timeout: 240_000 }, async () => {
  const { microphone, remove } = recordSpeech()
  // Registered before the app opens, so the recording is removed even if opening fails.
  onTestFinished(remove)
  const { page, services, askAi } = await openAppWithAssistant({ microphone })
  const { press, tab, note, pickFromAddMenu } = workspaceOf(page)
  const button = (name: string | RegExp) => page.getByRole('button', { name })
  const sidebar = page.getByRole('complementary', { name: 'Sidebar' })

  await page.setViewportSize(smallest)
  await tab('Transcript').click()
  // `check` waits for a single locator. The sidebar fills separately, so it is awaited here to be
  // examined with its list in place.
  await sidebar.getByText('Meera Sample').waitFor()
  await check('history and transcript', page.getByText('What brings you in today?'))
  await tab('Session Context').click()
  await sidebar.getByRole('tab', { name: 'Queue' }).click()
  await sidebar.getByText('Fatima Demo').waitFor()
  await check('queue and context', button('Link past session'))

  await tab('Records').click()
  await check('records', button(/Lab Report.*vitals/))
  await button(/Lab Report.*vitals/).click()
  await check('lab report', page.getByRole('checkbox', { name: 'Haemoglobin' }))
  // After going back, focus is expected on the parked element in the main area. Waiting for it
  // keeps the next click from landing during the change of view.
  await button('Back').press('Enter')
  await waitForFocus(page.getByRole('main').locator('[data-focus-parked]'))
  await button(/Clinic Prescription.*EMR/).click()
  await check('prescription record', page.getByRole('checkbox', { name: 'Select Advice' }))

  await tab('Clinical Notes').click()
  await askAi.open()
  await askAi.button('Suggest changes').click()
  await askAi.panel.getByText('Accept or dismiss them in the note.').waitFor()
  await check('Ask AI and its suggestions', note.getByRole('button', { name: 'Accept' }))
  await press('Collapse Ask AI')

  // With status 200 this is a prepared answer, not a failure. It has to be in place before the
  // conversion below sends its request.
  services.fail({ method: 'POST', path: '/scribe/agent/runs/', status: 200, body: everyKindRun() })
  await pickFromAddMenu('Convert to another template', 'SOAP Note')
  // `and` demands that one element meets both conditions, so a SOAP tab that exists but is not yet
  // selected does not end the wait.
  await tab('SOAP Note').and(page.locator('[aria-selected=true]')).waitFor()
  await note.and(page.locator('[contenteditable=true]')).waitFor()
  // Blocks that are off screen are not rendered, so their contrast could not be checked
  await page.setViewportSize({ ...smallest, height: 4000 })
  await check('note with every block', note.getByText(everyKindSections.at(-1)!.display_name))
  await page.setViewportSize(smallest)

  await press('Templates')
  await check('templates', page.getByRole('listitem', { name: 'SOAP Note' }))
  await page.getByText('Create Template').click()
  await check('template editor', page.locator('.CodeMirror'))
  await press('Integrations')
  await page.getByRole('tab', { name: 'EMR/HIS Integrations' }).click()
  await check('integrations', page.getByText('Sample Practice Manager'))

  await sidebar.getByRole('tab', { name: 'Sessions' }).click()
  await press('New Session')
  await check('idle session', page.getByText('Ready to transcribe'))
  // Each round opens with Enter, closes with Escape and waits until focus is back on the opener.
  // Without that wait, the next round could start while the old popup is still closing.
  for (const [opener, shown] of [
    [/^Microphone/, page.getByRole('menu')],
    ['Filter sessions by date', page.getByRole('grid')],
  ] as const) {
    await button(opener).press('Enter')
    await check(`popup of ${opener}`, shown)
    await page.keyboard.press('Escape')
    await waitForFocus(button(opener))
  }
  await button('Search or add patient').click()
  await page.getByRole('option', { name: /new patient/i }).click()
  await page.getByRole('combobox', { name: 'Country code' }).click()
  await check('patient form and its countries', page.getByPlaceholder('Search country'))

  await press('Dr. Asha Sample')
  await press('User Defaults')
  await check('settings', page.getByText('AI Model Preferences'))
  // These openers are locators instead of button names, since the first is a combobox.
  for (const [opener, shown] of [
    [page.getByRole('combobox', { name: 'AI model' }), page.getByRole('option')],
    [
      button('Select integration template'),
      page.getByRole('dialog', { name: 'Select integration template' }),
    ],
  ] as const) {
    await opener.press('Enter')
    await check('a list in the settings', shown)
    await page.keyboard.press('Escape')
    await waitForFocus(opener)
  }
  await press('Desktop Widget')
  await check('widget settings', page.getByText('Quick access shortcut'))

  // The leading slash replaces the whole path and query of the current address and keeps its host
  // and port.
  await page.goto(new URL('/settings/print', page.url()).href)
  await check('print settings', page.getByLabel('Header Height'))
})

it('the onboarding has no serious accessibility findings', async () => {
  // The folder already holds tokens for the new doctor, so the app starts at the welcome screen.
  const userData = signedInFolder({ authToken: createToken(newSampleDoctor.uuid), refreshToken: 'refresh' })
  // The retries help where files are still locked or being written as the app shuts down.
  onTestFinished(() => rmSync(userData, { recursive: true, force: true, maxRetries: 10 }))
  const { page } = await openApp({ userData })
  const { press } = workspaceOf(page)

  await check('welcome', page.getByRole('button', { name: 'Get started' }))
  await press('Get started')
  await press('Cardiology')
  await press('Hindi')
  await check('preferences', page.getByRole('button', { name: 'Next' }))
  await press('Next')
  // This text reports the outcome of the server check, so the page is examined with its result
  // showing.
  await check('setup check', page.getByText('All servers reachable'))
})
