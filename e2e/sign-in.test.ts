/*
 * Follows one doctor through a cancelled, a denied and a successful sign-in, then a restart and a
 * sign-out. The app's windows are driven through `program`, while the addresses it hands to the
 * browser are opened in a separate Chromium profile, as on a real desktop. The stages share one
 * user data folder and one browser profile and depend on their order: the restart needs the tokens
 * stored before it, and the last step needs the browser's earlier login.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium, type Browser, type BrowserContext, type Page } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { sampleDoctor } from '@services/sample/people.ts'
import { chromiumPath } from '../dev/shell/browser.ts'
import { createSafeStorage } from '../dev/shell/safe-storage.ts'
import type { BridgeObjects } from '../host/bridge/contract.ts'
import { createSettingsStore, defaultStoreName } from '../host/settings-store.ts'
import { startProgram, startTestServices, type Program } from './harness/program.ts'
import { until } from './harness/until.ts'

declare const authApi: BridgeObjects['authApi']

/** The doctor's own browser, separate from the app. */
let browser: Browser
let profile: BrowserContext
let userData: string
beforeAll(async () => {
  userData = mkdtempSync(join(tmpdir(), 'nalvoscribe-e2e-'))
  // Chromium won't start its sandbox as root, which is common in containers. `getuid` doesn't
  // exist on Windows, hence the optional call.
  browser = await chromium.launch({
    executablePath: chromiumPath(),
    args: process.getuid?.() === 0 ? ['--no-sandbox'] : [],
  })
  // One context serves the whole file, so cookies from a sign-in are still there when a later page
  // is opened.
  profile = await browser.newContext()
})
afterAll(async () => {
  await browser.close()
  // The retries cover files that are still held for a moment after the processes have ended.
  rmSync(userData, { recursive: true, force: true, maxRetries: 10 })
})

const isLoginPage = (url: string) => url.startsWith('file:')
const isApplication = (url: string) => url.startsWith('http://127.0.0.1')

/** Opens the nth URL that the app sent to the browser. */
async function openedPage(program: Program, turn: number): Promise<Page> {
  // `turn` counts from 0 within one run of the program, so it starts again at 0 after a restart.
  // Until that entry exists the value is undefined and the wait goes on.
  const url = await until('the browser', async () => (await program.call('desk')).opened[turn])
  const page = await profile.newPage()
  await page.goto(url)
  return page
}

async function signIn(page: Page): Promise<string> {
  // Starts listening before the click, since the redirect could otherwise pass unseen. It is
  // awaited only at the end.
  const returned = page.waitForRequest((request) => request.url().includes('/auth-success?'))
  await page.getByLabel('Password').fill('any')
  await page.getByRole('button', { name: 'Sign in' }).click()
  // A missing code becomes an empty string, which the length check on the secrets later rejects.
  return new URL((await returned).url()).searchParams.get('code') ?? ''
}

const boundsOf = async (program: Program) => (await program.call('windows'))[0]!.bounds

/**
 * Searches the raw bytes of each file below the folder and returns the paths, so a failure shows
 * where the secret lies. A file that disappears between listing and reading its status is skipped.
 */
function filesWith(secret: string, folder = userData): string[] {
  return readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .map((name) => join(folder, name))
    .filter(
      (path) => statSync(path, { throwIfNoEntry: false })?.isFile() && readFileSync(path).includes(secret),
    )
}

it('signs a doctor in through the browser, keeps them signed in, and signs them out', async () => {
  const services = await startTestServices()
  let program = await startProgram({ userData, services })
  try {
    const loginPage = await program.page(isLoginPage)
    const login = loginPage.getByRole('button', { name: 'Login with Nalvo' })
    const before = await boundsOf(program)

    // Cancelled in the panel
    await login.click()
    await openedPage(program, 0)
    await loginPage.getByText('Waiting for browser…').waitFor()
    expect(await boundsOf(program)).toMatchObject({ width: 340, height: 440 })
    await loginPage.getByRole('button', { name: 'Cancel sign in' }).click()
    await login.waitFor()
    // Cancelling in the panel is the doctor's own choice and shows no message, unlike the denial
    // in the browser below.
    expect(await loginPage.getByRole('alert').textContent()).toBe('')
    // The window shrinks to the panel size during sign-in. The login button can be back before the
    // resize is done, so the width is polled.
    await until('the window as it was', async () => (await boundsOf(program)).width === before.width)

    // Denied in the browser, and reported in the panel
    await login.click()
    await (await openedPage(program, 1)).getByRole('button', { name: 'Cancel' }).click()
    await loginPage.getByText('The sign-in was cancelled in the browser').waitFor()
    await login.waitFor()

    // Signed in
    await login.click()
    const code = await signIn(await openedPage(program, 2))
    const application = await program.page(isApplication)
    const tokens = await until('the tokens', () => application.evaluate(() => authApi.initialTokens))
    // The middle part of a JWT holds its claims as Base64, and `sub` is the doctor's id.
    const { sub } = JSON.parse(atob(tokens.authToken!.split('.')[1]!)) as { sub: string }
    expect(sub).toBe(sampleDoctor.uuid)
    await until('the application to ask who signed in', () =>
      services.log.some(({ path, status }) => path.endsWith('/whoami') && status === 200),
    )

    // After a restart
    await program.stop()
    const safeStorage = createSafeStorage(() => userData)
    // Settings hold the encrypted bytes as hex text, so they are turned back into a buffer before
    // decryption.
    const stored = (key: string) =>
      safeStorage.decryptString(
        Buffer.from(String(createSettingsStore(userData, defaultStoreName).get(key)), 'hex'),
      )
    const secrets = [code, stored('authToken'), stored('refreshToken'), stored('oidcClientSecret')]
    // Each secret must give `[true, []]`: longer than ten characters and found in no file. The
    // length matters because an empty string would match any content.
    expect(secrets.map((secret) => [secret.length > 10, filesWith(secret)])).toEqual(
      secrets.map(() => [true, []]),
    )
    program = await startProgram({ userData, services })
    const again = await program.page(isApplication)
    // The same tokens after the restart show that the doctor was kept signed in without another
    // round through the browser.
    expect(await until('the bridge', () => again.evaluate(() => authApi.getTokens()))).toEqual(tokens)

    // Signed out
    await again.evaluate(() => void authApi.logout())
    const nextLogin = (await program.page(isLoginPage)).getByRole('button', { name: 'Login with Nalvo' })
    await nextLogin.waitFor()
    expect(await (await program.page()).evaluate(() => authApi.getTokens())).toEqual({
      authToken: null,
      refreshToken: null,
    })

    // The next doctor is asked, though the browser still knows the last one
    await nextLogin.click()
    await (await openedPage(program, 0)).getByLabel('Password').waitFor()
  } finally {
    // `program` is reassigned at the restart, so this stops the current run. The services outlive
    // both runs and are closed last.
    await program.stop()
    await services.close()
  }
})
