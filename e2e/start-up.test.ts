import { afterEach, beforeEach, expect, it } from 'vitest'
import { sampleDoctor } from '../dev/services/sample/people.ts'
import { startProgram, type Program } from './harness/program.ts'
import { signedInFolder } from './harness/signed-in.ts'
import { until } from './harness/until.ts'

let program: Program

beforeEach(async () => {
  program = await startProgram({ userData: signedInFolder() })
})
afterEach(() => program.stop())

const application = () => program.page((url) => url.startsWith('http://127.0.0.1'))
const asked = (path: string) => program.services.log.filter((request) => request.path.includes(path)).length

it('opens on the latest session, and stands a lost connection', async () => {
  const page = await application()
  await page.waitForURL(/\/session\?id=/)
  await page.getByRole('heading').first().waitFor()
  await until('the font', () =>
    page.evaluate(() => [...document.fonts].some(({ status }) => status === 'loaded')),
  )

  program.services.fail({ path: '/whoami', drop: true })
  await page.evaluate(() => window.location.reload())
  await page.getByText("You're offline").waitFor()
  const reconnect = page.getByRole('button', { name: 'Reconnect', exact: true })
  await reconnect.waitFor()
  const attempts = asked('/whoami')

  program.services.reset()
  await reconnect.click()
  await page.getByText("You're offline").waitFor({ state: 'detached' })
  expect(page.url()).toContain('/session?id=')
  expect(attempts).toBeLessThanOrEqual(3)
})

it('leads a doctor whose session has expired to the login page', async () => {
  const page = await application()
  await page.waitForURL(/\/session\?id=/)
  program.services.fail({ path: '/whoami', status: 401 })
  program.services.fail({ path: '/refresh-token', status: 401 })
  await page.evaluate(() => window.location.reload())
  await page.getByText('Your session has expired. Please log in again.').waitFor()
  await program.page((url) => url.includes('/main_window/index.html'))
})

it('shows a doctor nothing of the one before', async () => {
  const page = await application()
  await page.waitForURL(/\/session\?id=/)
  await page.evaluate(() => {
    sessionStorage.setItem('nalvoscribe-user-uuid', 'another doctor')
    localStorage.setItem('draft', 'of another doctor')
    window.location.reload()
  })
  // The page loads once more on its way
  const leftovers = () =>
    page
      .evaluate(() => [sessionStorage.getItem('nalvoscribe-user-uuid'), localStorage.getItem('draft')])
      .catch(() => ['unknown'])
  await expect.poll(leftovers, { timeout: 10_000 }).toEqual([sampleDoctor.uuid, null])
  await page.getByRole('heading').first().waitFor()
})
