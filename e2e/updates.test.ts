/*
 * Runs the updater against local services with a small test page in place of the application. The
 * page records update events in `heard`, and the updater's log shows what happened outside the
 * page. The first run covers a spoiled download, a good one and a plain close; the second, with
 * the same folders, installs on request. The order matters, since one call to `relaunchAndInstall`
 * downloads and a further one installs.
 */
import { chmodSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import type { BridgeObjects } from '../host/bridge/contract.ts'
import { applicationPage } from './harness/consultation.ts'
import { startProgram, startTestServices } from './harness/program.ts'
import { signedInFolder } from './harness/signed-in.ts'
import { appFolderWith } from './harness/test-page.ts'
import { until } from './harness/until.ts'

/**
 * The first attempt to unload is blocked and the edit counts as saved 100 ms later, so an install
 * has to wait for the page. The logged line lets the test check that order.
 */
const testPage = `<!doctype html><title>Test page</title><body><script>
  heard = []
  desktopSettingsApi.onUpdateAvailable(({ version }) => heard.push(version))
  desktopSettingsApi.onUpdateReady(() => heard.push('ready'))
  let unsaved = true
  addEventListener('beforeunload', (event) => {
    if (!unsaved) return
    event.preventDefault()
    setTimeout(() => {
      unsaved = false
      desktopSettingsApi.logDebug('the last edit was saved')
    }, 100)
  })
</script>`

declare const heard: string[]
declare const desktopSettingsApi: BridgeObjects['desktopSettingsApi']

it('finds a new version, downloads and verifies it, and replaces itself on request only', async () => {
  const userData = signedInFolder()
  const appFolder = appFolderWith({ 'index.html': testPage })
  // This name and `XDG_CACHE_HOME` together decide where downloads are kept, and the installer
  // path further down must match both.
  writeFileSync(join(appFolder, 'app-update.yml'), 'updaterCacheDirName: nalvoscribe-updater')
  const services = await startTestServices()
  const updatesBaseUrl = `${services.url}/nalvoscribe`
  const settings = { appFolder, platform: 'win32', packaged: true, updatesBaseUrl } as const
  const env = { XDG_CACHE_HOME: join(appFolder, 'cache') }
  const options = { userData, services, settings, env }
  let program = await startProgram(options)
  const updaterLog = () => readFileSync(join(userData, 'updater.log'), 'utf8')
  try {
    let page = await applicationPage(program)
    // Reads the variable `page` when called, so after the restart it asks the new page, whose list
    // starts empty.
    const heardBy = () => page.evaluate(() => heard)
    await until('the offer', async () => (await heardBy()).includes('99.0.0'))
    // A download that was tampered with is not installed
    services.fail({ path: '/\\.exe$/', times: 1, status: 200, body: 'something else' })
    await page.evaluate(() => desktopSettingsApi.relaunchAndInstall())
    // The same version may have been offered twice before, so only the log tells when the download has failed
    await until('the failure', () => updaterLog().includes('auto update download failed'))
    expect(await heardBy()).not.toContain('ready')

    await page.evaluate(() => desktopSettingsApi.relaunchAndInstall())
    await until('the download', async () => (await heardBy()).includes('ready'))
    // An ordinary close with a finished download must leave the update uninstalled, which the
    // missing `Executing` line confirms.
    await program.call('closeWindow')
    expect(await program.exited).toBe(0)
    expect(updaterLog()).not.toContain('Executing')

    program = await startProgram(options)
    page = await applicationPage(program)
    await until('the offer', async () => (await heardBy()).includes('99.0.0'))
    await page.evaluate(() => desktopSettingsApi.relaunchAndInstall())
    await until('the download', async () => (await heardBy()).includes('ready'))
    // The downloaded file has no execute permission by itself, and the program has to be able to
    // start it as the installer.
    chmodSync(join(appFolder, 'cache/nalvoscribe-updater/pending/NalvoScribe-99.0.0.exe'), 0o755)
    await page.evaluate(() => desktopSettingsApi.relaunchAndInstall())
    expect(await program.exited).toBe(0)
    // Takes the log after the install request. Without that entry the value is undefined and the
    // match fails. The `s` flag lets the pattern span lines, so the save must be logged before the
    // installer is started.
    const [, sinceInstall] = updaterLog().split('quit and install triggered')
    expect(sinceInstall).toMatch(/the last edit was saved.*Executing/s)
  } finally {
    await program.stop()
    await services.close()
    // The cache lies inside the app folder, so downloads are removed along with it.
    for (const folder of [userData, appFolder]) rmSync(folder, { recursive: true, force: true })
  }
})
