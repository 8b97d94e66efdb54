/*
 * Covers what the app shows after starting with a signed-in doctor, and what it clears when the
 * doctor changes, expires or signs out. Each test gets a new program on a new user data folder, so
 * none depends on another. Faults on the program's services bring about the failures, and reloads
 * or the menu trigger the transitions. `cacheRecords` both fills the page's medical record cache
 * and, with a count of 0, reports what is left in it.
 */
import type { Page } from 'playwright-core'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { otherSampleDoctor, sampleDoctor } from '@services/sample/people.ts'
import type { BridgeObjects } from '../host/bridge/contract.ts'
import { applicationPage } from './harness/consultation.ts'
import { startProgram, type Program } from './harness/program.ts'
import { signedInFolder } from './harness/signed-in.ts'
import { until } from './harness/until.ts'

declare const pageStorageApi: BridgeObjects['pageStorageApi']

let program: Program

beforeEach(async () => {
  program = await startProgram({ userData: signedInFolder() })
})
// Returning the promise makes the runner wait for the program to stop before the next one starts.
afterEach(() => program.stop())

const application = () => applicationPage(program)
const asked = (path: string) => program.services.log.filter((request) => request.path.includes(path)).length

it('opens on the latest session, and survives a lost connection', async () => {
  const page = await application()
  await page.waitForURL(/\/session\?id=/)
  await page.getByRole('heading').first().waitFor()
  await until('the font', () =>
    page.evaluate(() => [...document.fonts].some(({ status }) => status === 'loaded')),
  )

  // Set only after a complete first load, so that the failure meets a reload with a session
  // already open.
  program.services.fail({ path: '/whoami', drop: true })
  await page.evaluate(() => window.location.reload())
  // On a machine without a network a toast says the same
  const offlineScreen = page.getByRole('heading', { name: "You're offline" })
  await offlineScreen.waitFor()
  const reconnect = page.getByRole('button', { name: 'Reconnect', exact: true })
  await reconnect.waitFor()
  // Counts the requests of the first load as well, and is taken before the reconnect adds its own.
  // At most three in all means that the page doesn't keep retrying by itself.
  const attempts = asked('/whoami')

  // The services must answer again before the click, because the reconnect sends its request at
  // once.
  program.services.reset()
  await reconnect.click()
  await offlineScreen.waitFor({ state: 'detached' })
  expect(page.url()).toContain('/session?id=')
  expect(attempts).toBeLessThanOrEqual(3)
})

it('leads a doctor whose session has expired to the login page', async () => {
  const page = await application()
  await page.waitForURL(/\/session\?id=/)
  // With the configuration refused and the token refresh refused too, the session can't be renewed
  // and only a new login is left.
  program.services.fail({ path: '/config/', status: 401 })
  program.services.fail({ path: '/refresh-token', status: 401 })
  // Only the second window notices it, while the main window shows patients
  await page.evaluate(() => void open('/settings/print', '_blank', 'noopener,noreferrer'))
  await page.waitForURL(/main_window/)
  // The second window must be closed as well, not just the main one led to the login page.
  await until('one window', async () => (await program.call('windows')).length === 1)
})

/**
 * Adds medical records of a workspace to the page's cache, enough to take a moment to clear. Returns the number of
 * cached records.
 */
const cacheRecords = (page: Page, workspaceId: string, count: number) =>
  page.evaluate(
    ([bid, count]) =>
      new Promise<number>((resolve) => {
        // Opening with a lower version than the existing database fails, so this number has to
        // keep up with the application's. If the database is missing, the upgrade handler creates
        // its stores, and a count of 0 then reports 0.
        const opening = indexedDB.open('nalvo-medical-records', 13)
        opening.addEventListener('upgradeneeded', () => {
          for (const name of ['records', 'cases', 'record_meta', 'smart_reports', 'tags'])
            opening.result.createObjectStore(name).createIndex('by-bid-oid', ['bid', 'oid'])
        })
        opening.addEventListener('success', () => {
          const work = opening.result.transaction('records', 'readwrite')
          // The ids are the keys and start at 0, so a repeated call overwrites records instead of
          // adding more.
          for (let id = 0; id < count; id++)
            work.objectStore('records').put({ bid, oid: 'patient', syncState: 'upload_success' }, id)
          // Requests in one transaction run in order, so this count includes the records just put.
          // Its result is read once the transaction is complete.
          const held = work.objectStore('records').count()
          work.addEventListener('complete', () => resolve(held.result))
          // Closing takes effect after the running transaction. A connection left open would hold
          // up a deletion of the database.
          opening.result.close()
        })
      }),
    [workspaceId, count] as const,
  )

it('shows a doctor none of the previous doctor’s data', async () => {
  const page = await application()
  await page.waitForURL(/\/session\?id=/)
  await cacheRecords(page, otherSampleDoctor.workspaceId, 300)
  // Delay whoami, so that the new doctor's details arrive first with the configuration
  program.services.fail({ path: '/whoami', delayMs: 500 })
  // Makes the stored state look like another doctor's, then reloads while the tokens still belong
  // to the sample doctor.
  await page.evaluate(({ uuid, workspaceId }) => {
    pageStorageApi.write('nalvoscribe-user-uuid', uuid)
    localStorage.setItem('draft', 'of another doctor')
    const stored = { state: { loggedInUserDetails: { 'b-id': workspaceId } }, version: 0 }
    // Written as the page goes away, so that state saved by the page before the reload can't
    // replace it.
    addEventListener('pagehide', () => pageStorageApi.write('nalvoscribe-ai-store', JSON.stringify(stored)))
    window.location.reload()
  }, otherSampleDoctor)
  // The page reloads once more meanwhile
  const leftovers = () =>
    page
      .evaluate(() => [pageStorageApi.initial['nalvoscribe-user-uuid'], localStorage.getItem('draft')])
      .catch(() => ['unknown'])
  // An evaluation fails when a reload destroys its context. It then yields `unknown`, which
  // doesn't match, and the poll tries again.
  await expect.poll(leftovers, { timeout: 30_000 }).toEqual([sampleDoctor.uuid, null])
  await page.getByRole('heading').first().waitFor()
  expect(await cacheRecords(page, '', 0)).toBe(0)
})

it('clears the cookies and the cached medical records at a sign-out', async () => {
  const page = await application()
  await page.waitForURL(/\/session\?id=/)
  await page.getByRole('heading').first().waitFor()
  // Kept now, because the page moves to the login page, which has a different origin.
  const { origin } = new URL(page.url())
  await cacheRecords(page, sampleDoctor.workspaceId, 300)
  const { url } = program.services
  await page.context().addCookies([{ name: 'session', value: 'of the doctor', url }])
  await program.call('pressMenu', 'Logout')
  await page.waitForURL(/main_window/)
  // IndexedDB is separate for each origin. The icon lies on the application's origin but runs none
  // of its code, so the cache can be read without the app touching it.
  await until('a page that can read the cache', () => page.goto(`${origin}/favicon.svg`))
  expect(await cacheRecords(page, '', 0)).toBe(0)
  await expect.poll(() => page.context().cookies(url)).toEqual([])
})
