/*
 * Changes settings in the dialog while their saves are slow, and checks that the controls, the
 * requests and a later start of the app agree. One table holds the target values and drives both
 * the changes and the comparisons, so its labels and texts must match the dialog exactly. Settings
 * of two pages are expected on the server and are looked for in a second app that shares only the
 * services. Those of the widget page are looked for after a reload of the first app.
 */
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { openApp } from './harness/app.ts'
import { linkPhone, openWidgetSettings } from './harness/whatsapp.ts'
import { workspaceOf } from './harness/workspace.ts'

/** By page of the dialog: what the doctor changes each setting to, in this order. */
const SETTINGS = {
  'User Defaults': {
    'AI model': 'Lite',
    'Speech Recognition': 'English (India), Hindi',
    'Default Output Format(s)': 'SOAP Note',
    'Default mode': 'Dictation',
    'Auto Download': 'on',
    'Integration Templates': 'Sample EMR',
  },
  'Customise Print Settings': { 'Compact print layout': 'on' },
  'Desktop Widget': {
    'Rate limit': '4',
    'Send via WhatsApp': 'off',
    'Start session': 'off',
    Recording: 'off',
    'Session complete': 'off',
    'Quick access shortcut': 'off',
  },
}
/**
 * Ties the page names to the table, so a misspelt page is a type error.
 */
type SettingsPage = keyof typeof SETTINGS

it('stores each setting as it is shown, without resetting one that is still being saved', async () => {
  const { page, program, services } = await openApp({ env: { SHELL_WHATSAPP: '1' } })
  const { press, tab } = workspaceOf(page)
  await tab('Clinical Notes').waitFor()
  await linkPhone(page, program)

  // Each save takes at least a second and a half, so the next change is made while the last one is
  // still pending.
  services.fail({ method: 'PUT', path: '/config/', delayMs: 1500 })
  for (const name of Object.keys(SETTINGS) as SettingsPage[]) {
    await openPage(page, name)
    for (const [setting, value] of Object.entries(SETTINGS[name])) {
      await change(page, setting, value)
      await expect.poll(() => shownOn(page)).toMatchObject({ [setting]: value })
      // On this page each setting is saved by itself and the dialog is opened again at once. An
      // old value loaded meanwhile would undo the setting just changed.
      if (name !== 'User Defaults') continue
      await press('Save changes')
      await page.keyboard.press('Escape')
      await openPage(page, name)
    }
    if (name === 'Desktop Widget') await press('Save changes')
    else await page.keyboard.press('Escape')
  }

  // Counts only requests that have a status, so a save still being delayed isn't taken as done.
  const sent = (method: string, path: string) =>
    services.log.filter(
      (request) => request.method === method && request.path.includes(path) && request.status,
    )
  const onServer = { ...SETTINGS['User Defaults'], ...SETTINGS['Customise Print Settings'] }
  // Six defaults and one print setting make seven saves. An eighth would mean that one was sent
  // twice.
  await expect.poll(() => sent('PUT', '/config/').length).toBe(Object.keys(onServer).length)
  // A new session must use the values behind the labels: "English (India), Hindi" in the dialog is
  // sent as "en-IN" and "hi".
  await press('New Session')
  await expect
    .poll(() => JSON.parse(sent('POST', '/sessions?').at(-1)?.body ?? '{}') as object)
    .toMatchObject({
      model: 'lite',
      language_hint: ['en-IN', 'hi'],
      templates: ['sample-soap'],
      session_mode: 'dictation',
    })
  expect((await program.call('desk')).shortcuts).toEqual(['Control+P'])
  await page.reload()
  await expectSaved(page, ['Desktop Widget'])

  // Shares nothing with the first app but the services, so what it shows must have come from them.
  const other = await openApp({ services })
  await expectSaved(other.page, ['User Defaults', 'Customise Print Settings'])
  // The shortcuts in force do nothing while a new one is set
  const url = other.page.url()
  await openPage(other.page, 'Desktop Widget')
  await other.page.getByRole('tab', { name: 'Set a custom key' }).click()
  await other.page.getByText('Click to change').click()
  // Both presses would otherwise be commands. The second must only be taken down as the new key,
  // and the unchanged address shows that no session was opened.
  await other.program.call('pressShortcut', 'Control+S')
  await other.page.keyboard.press('Alt+n')
  await other.page.getByText('Alt + N').waitFor()
  expect(other.page.url()).toBe(url)
})

const dialogOf = (page: Page) => page.getByRole('dialog', { name: 'Settings' })

async function openPage(page: Page, name: SettingsPage): Promise<void> {
  await openWidgetSettings(page)
  await dialogOf(page).getByRole('navigation').getByRole('button', { name }).click()
}

async function expectSaved(page: Page, names: SettingsPage[]): Promise<void> {
  for (const name of names) {
    await openPage(page, name)
    await expect.poll(() => shownOn(page)).toMatchObject(SETTINGS[name])
    await page.keyboard.press('Escape')
  }
}

/** What the controls show, by their labels. */
const shownOn = (page: Page) =>
  dialogOf(page)
    .locator('[role=switch], [role=combobox], [aria-haspopup=dialog], input:not([type=checkbox])')
    .evaluateAll((controls) =>
      Object.fromEntries(
        controls.map((control) => {
          // A control that opens a list is named by the section around it, because its own label
          // holds the current choice.
          const card = control.closest('section')?.ariaLabel
          if (control.ariaHasPopup === 'dialog') return [card, control.ariaLabel]
          // An empty id gives an empty string here, and the control's own label is used instead.
          const label = control.id && document.querySelector(`[for="${control.id}"]`)?.textContent
          // A switch becomes "on" or "off", so "Recording" with aria-checked "false" gives
          // ["Recording", "off"]. Other controls have no state and fall back to their value or
          // text.
          const state = { true: 'on', false: 'off' }[control.ariaChecked ?? '']
          const text = 'value' in control ? control.value || control.textContent : control.textContent
          return [label || control.ariaLabel, state ?? text]
        }),
      ),
    )

async function change(page: Page, name: string, value: string): Promise<void> {
  const control = dialogOf(page).getByLabel(name, { exact: true })
  // A click flips the switch and does not set it, so the table must name the opposite of the state
  // it starts in.
  if (value === 'on' || value === 'off') return control.and(page.getByRole('switch')).click()
  // Digits alone mean a number field, such as "4" for the rate limit.
  if (/^\d+$/.test(value)) return control.fill(value)
  const options = page.getByRole('option')
  const list = control.locator('[aria-haspopup=dialog]')
  // Without a list inside the section, the control is a plain choice, and the first words of an
  // option are enough to pick it.
  if (!(await list.count())) {
    await control.click()
    return options.filter({ hasText: new RegExp(`^${value}`) }).click()
  }
  // Read before the list opens, as it tells which option is already chosen.
  const shown = await list.getAttribute('aria-label')
  await list.press('Enter')
  // Only one template fits
  if (shown === 'Clinical Notes') await options.getByText(shown).click()
  // Clicking a chosen option would clear it, so that one is skipped. If "English (India)" is shown
  // and both languages are wanted, only "Hindi" is clicked.
  for (const option of value.split(', ')) if (option !== shown) await options.getByText(option).click()
  await page.keyboard.press('Escape')
}
