/*
 * Runs the program with its platform set to macOS, allows notifications in the prompt window, and
 * checks that the system settings are opened. Then it shows a notification from the application
 * page and finds it in what program.call('desk') reports.
 */
import { rmSync } from 'node:fs'
import { expect, it } from 'vitest'
import type { BridgeObjects } from '../host/bridge/contract.ts'
import { createSettingsStore, defaultStoreName } from '../host/settings-store.ts'
import { applicationPage } from './harness/consultation.ts'
import { startProgram, startTestServices } from './harness/program.ts'
import { signedInFolder } from './harness/signed-in.ts'
import { until } from './harness/until.ts'

declare const notificationApi: BridgeObjects['notificationApi']

it('asks the doctor on macOS to allow notifications, and shows them', async () => {
  const userData = signedInFolder()
  // Removed before the program starts, so that a stored wish not to be asked can't keep the prompt
  // away.
  createSettingsStore(userData, defaultStoreName).delete('notification.neverAsk')
  const services = await startTestServices([])
  const program = await startProgram({ userData, services, settings: { platform: 'darwin' } })
  try {
    const prompt = await program.page((url) => url.includes('notification_prompt'))
    await until('its title', async () => (await prompt.title()) === 'Enable Notifications')
    await prompt.getByRole('button', { name: 'Allow Notifications' }).click()
    // One window left means that the prompt has closed and the application's own window has not.
    await until('the end of the prompt', async () => (await program.call('windows')).length === 1)
    const settings = 'x-apple.systempreferences:com.apple.preference.notifications'
    expect((await program.call('desk')).opened).toEqual([settings])

    const page = await applicationPage(program)
    await page.evaluate(() => notificationApi.show({ title: 'Notes', body: 'Ready' }))
    const { notifications } = await program.call('desk')
    expect(notifications).toContainEqual({ title: 'Notes', body: 'Ready' })
  } finally {
    // The program stops before its services and its folder go, since it uses both while it runs.
    await program.stop()
    await services.close()
    rmSync(userData, { recursive: true, force: true })
  }
})
