import { cleanup, screen, waitFor } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { beforeEach, expect, it, vi } from 'vitest'
import { captureShortcut } from './desktop-widget/shortcut-keys'

// Modules such as the store keep state between tests. After the reset, the dynamic imports in
// `openApp` load new copies, which a static import at the top would not do.
beforeEach(() => void vi.resetModules())

/**
 * Opens nothing on screen yet: rendering waits for `show`, so a test can first install faults or
 * globals that the first render must meet.
 */
async function openApp() {
  const testing = await import('@/core/stand-ins.testing')
  const server = await (await import('@/features/templates/library.testing')).connectUserConfig()
  const { SettingsDialog } = await import('.')
  const { useAppConfigFetch } = await import('@/core/user-config')
  const onOpenChange = vi.fn()
  // `open` is fixed, so the dialog stays up after a save. Closing is observed through
  // `onOpenChange(false)`.
  function Shell() {
    useAppConfigFetch()
    return <SettingsDialog open onOpenChange={onOpenChange} />
  }
  return {
    server,
    onOpenChange,
    toasts: testing.watchToasts(),
    writes: () => testing.configWrites(server),
    show: () => testing.renderPage(<Shell />),
  }
}

const button = (name: string | RegExp) => screen.getByRole<HTMLButtonElement>('button', { name })

it("never saves defaults over a configuration that could not be read, and then saves only the doctor's edit", async () => {
  const app = await openApp()
  const stored = { selected_preferences: null, settings: { model_training_consent: { value: false } } }
  app.server.fail({ method: 'GET', path: '/config/', status: 500 })
  app.show()
  await screen.findByText('English (United States)')
  await userEvent.click(screen.getByRole('switch', { name: 'Auto Download' }))
  await userEvent.click(button('Save changes'))
  await waitFor(() => expect(app.toasts).toEqual(['Something went wrong. Please try again.']))
  // The save reported an error instead of writing the defaults on screen over settings it had not
  // seen.
  expect(app.writes()).toEqual([])

  app.server.clearFaults()
  app.server.fail({ method: 'GET', path: '/config/', status: 200, body: { data: stored } })
  await userEvent.click(button('Save changes'))
  await waitFor(() => expect(app.onOpenChange).toHaveBeenCalledWith(false))
  // `auto_download` is the doctor's edit. `scribe_enabled: false` comes from the stored consent,
  // which shows that the configuration was read before writing.
  expect(app.writes()).toMatchObject([{ auto_download: true, scribe_enabled: false }])
})

it('keeps what another computer has saved since, and shows it when the doctor returns', async () => {
  const app = await openApp()
  app.show()
  await screen.findByRole('button', { name: 'English (India)' })
  const { getSDK } = await import('@/features/recording/engine')
  const { useAppStore } = await import('@/core/store')
  const { sessions } = getSDK()
  // Writes through the SDK, past the dialog, as a second computer would.
  const saveElsewhere = (data: object) => sessions.updateConfig({ request_type: 'user', data: { ...data } })
  const consent = () => useAppStore.getState().userLevelPreferences.model_training_consent.value

  await saveElsewhere({ scribe_enabled: false, input_languages: [{ id: 'hi', name: 'Hindi' }] })
  await userEvent.click(screen.getByRole('switch', { name: 'Auto Download' }))
  await userEvent.click(button('Save changes'))
  await waitFor(() => expect(app.onOpenChange).toHaveBeenCalledWith(false))
  // The other computer's consent and Hindi survive beside the new `auto_download`.
  expect((await sessions.getConfig()).data).toMatchObject({
    settings: { model_training_consent: { value: false } },
    selected_preferences: { auto_download: true, languages: [{ id: 'hi' }] },
  })
  expect(consent()).toBe(false)

  await saveElsewhere({ scribe_enabled: true })
  // The window may have kept the focus
  const clock = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 86_400_000)
  // With the clock a day ahead (86,400,000 ms), a pointer movement is enough to fetch the
  // configuration again, without a focus event. The clock is restored right after the dispatch, so
  // the waiting below uses real time.
  window.dispatchEvent(new Event('pointermove'))
  clock.mockRestore()
  await waitFor(() => expect(consent()).toBe(true))
})

it('keeps both changes when the dialog is used again during a slow save', async () => {
  const app = await openApp()
  app.server.fail({ method: 'PUT', path: '/config/', delayMs: 1500, times: 1 })
  app.show()
  await screen.findByRole('button', { name: 'English (India)' })
  await userEvent.click(screen.getByRole('switch', { name: 'Auto Download' }))
  await userEvent.click(button('Save changes'))
  // A quit waits for it
  expect(dispatchEvent(new Event('beforeunload', { cancelable: true }))).toBe(false)
  // Unmounts the dialog while the first save is still on its way. The second one must build on
  // that unfinished change.
  cleanup()
  app.show()
  await userEvent.click(await screen.findByRole('button', { name: 'English (India)' }))
  await userEvent.click(screen.getByRole('option', { name: 'Hindi' }))
  await userEvent.click(button('Save changes'))
  // The first write is held for 1500 ms, longer than the default one-second wait.
  await waitFor(() => expect(app.writes()).toHaveLength(2), { timeout: 5000 })
  // The second write repeats the first change and adds Hindi after the existing language; `{}`
  // accepts whatever comes first.
  expect(app.writes()[1]).toMatchObject({ auto_download: true, input_languages: [{}, { id: 'hi' }] })
})

it('saves the defaults too that were changed before another page was saved', async () => {
  const app = await openApp()
  vi.stubGlobal('desktopSettingsApi', {})
  app.show()
  await screen.findByRole('button', { name: 'English (India)' })
  await userEvent.click(screen.getByRole('switch', { name: 'Auto Download' }))
  await userEvent.click(button('Desktop Widget'))
  // This button belongs to the shortcut page. The shortcut is unchanged, so nothing is sent for
  // it, yet the pending edit from the first page must be written.
  await userEvent.click(button('Save changes'))
  await waitFor(() => expect(app.onOpenChange).toHaveBeenCalledWith(false))
  expect(app.writes()).toMatchObject([{ auto_download: true }])
})

it('lets automatic detection replace the other languages, and needs a language to save', async () => {
  const app = await openApp()
  app.show()
  await userEvent.click(await screen.findByRole('button', { name: 'English (India)' }))
  expect(button('Save changes').disabled).toBe(true)
  await userEvent.click(screen.getByRole('option', { name: 'Auto Detect Language' }))
  await userEvent.click(screen.getByRole('option', { name: 'Hindi' }))
  // The exact name shows that Hindi, clicked after automatic detection, did not join the
  // selection.
  expect(button('Auto Detect Language')).toBeTruthy()
  expect(button('Save changes').disabled).toBe(false)
  await userEvent.click(screen.getByRole('option', { name: /Auto Detect/ }))
  // Taking away automatic detection leaves no language, so saving is blocked again.
  expect(button('Save changes').disabled).toBe(true)
})

it('captures a shortcut without closing on Escape, and keeps it when the stored one comes late', async () => {
  // Holds the promise's `resolve`, so the test decides when the stored shortcut arrives.
  let answer = (_stored: object) => {}
  const updateShortcutPreferences = vi.fn(async (changes: object) => ({ enabled: false, ...changes }))
  const app = await openApp()
  vi.stubGlobal('desktopSettingsApi', {
    getShortcutPreferences: () => new Promise((resolve) => (answer = resolve)),
    updateShortcutPreferences,
  })
  app.show()
  await userEvent.click(button('Desktop Widget'))
  await userEvent.click(screen.getByRole('tab', { name: 'Set a custom key' }))
  await userEvent.click(button(/Click to change/))
  // Escape is captured as a key without a modifier. That is invalid, so the dialog stays open and
  // saving is disabled.
  await userEvent.keyboard('{Escape}')
  expect(app.onOpenChange).not.toHaveBeenCalled()
  expect(button('Save changes').disabled).toBe(true)
  await userEvent.click(button(/Click to change/))
  await userEvent.keyboard('{Control>}k{/Control}')
  answer({ enabled: false, shortcut: 'Alt + R' })
  // The switch turning off proves that the late answer was applied before the save.
  await screen.findByRole('switch', { name: 'Quick access shortcut', checked: false })
  await userEvent.click(button('Save changes'))
  // `enabled` is not sent, because the form took it from the late answer and it no longer differs.
  // The captured key outlived the stored `Alt + R`.
  expect(updateShortcutPreferences).toHaveBeenCalledWith({ shortcut: 'Ctrl + K' })
})

const noModifier = { code: '', ctrlKey: false, altKey: false, shiftKey: false, metaKey: false }
// The rows cover characters that must be resolved through the physical key, reserved combinations,
// too many modifiers, and Shift, which is refused with a letter but allowed with a function key.
// The last row shows that `other` does not reserve `Ctrl + C`.
it.each([
  ['mac', { key: 'ß', code: 'KeyS', altKey: true }, 'Alt + S', null],
  ['mac', { key: 'Dead', code: 'Backquote', ctrlKey: true }, 'Ctrl + `', null],
  ['windows', { key: 'व', code: 'KeyB', ctrlKey: true }, 'Ctrl + B', null],
  ['mac', { key: ' ', metaKey: true }, 'Cmd + Space', /reserved/],
  ['mac', { key: 'z', metaKey: true, shiftKey: true }, 'Shift + Cmd + Z', /exactly two keys/],
  ['windows', { key: 'F4', code: 'F4', altKey: true }, 'Alt + F4', /reserved/],
  ['windows', { key: 'p', code: 'KeyP', altKey: true }, 'Alt + P', /reserved/],
  ['windows', { key: 'S', shiftKey: true }, 'Shift + S', /reserved/],
  ['windows', { key: 'F9', shiftKey: true }, 'Shift + F9', null],
  ['other', { key: 'c', ctrlKey: true }, 'Ctrl + C', null],
] as const)('on %s, %j is captured as %s', (os, press, shortcut, error) => {
  // A null error passes through `&&` and must match exactly; a pattern becomes a matcher for the
  // message.
  expect(captureShortcut({ ...noModifier, ...press }, os)).toEqual({
    shortcut,
    error: error && (expect.stringMatching(error) as string),
  })
})
