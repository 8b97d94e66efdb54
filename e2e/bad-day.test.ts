import { rmSync } from 'node:fs'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { applicationPage, heldSessions, recordSpeech } from './harness/consultation.ts'
import { startProgram, startTestServices, type Program } from './harness/program.ts'
import { signedInFolder } from './harness/signed-in.ts'
import { until } from './harness/until.ts'

let speech: ReturnType<typeof recordSpeech>
let services: Awaited<ReturnType<typeof startTestServices>>
let program: Program
let page: Page
const userData = signedInFolder()

const openProgram = async () => {
  program = await startProgram({ userData, services, microphone: speech.microphone })
  page = await applicationPage(program)
}
beforeAll(async () => {
  speech = recordSpeech()
  services = await startTestServices()
  await openProgram()
})
afterAll(async () => {
  await program.stop()
  await services.close()
  speech.remove()
  rmSync(userData, { recursive: true, force: true, maxRetries: 3 })
})

const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
const latest = async () => (await heldSessions(services.url))[0]!

const askToReload = () => program.call('evaluate', 'void setTimeout(() => location.reload())')
const reload = () => Promise.all([page.waitForEvent('load'), askToReload()])

async function speak(): Promise<void> {
  await press('New session')
  await press('Start transcribing')
  await page.getByRole('timer').filter({ hasText: '00:03' }).waitFor()
}

/** The notes are on the screen, and the service has every second that was spoken and knows it. */
async function expectNothingMissing(): Promise<void> {
  await page.getByRole('heading', { name: 'Diagnosis' }).waitFor()
  const { files, end } = await latest()
  expect(Object.keys(files)).toEqual(['1.mp3'])
  // 16 kB are a second of sound, and the screen rounds.
  expect(files['1.mp3']).toBeGreaterThan(2.5 * 16_000)
  expect(end).toMatchObject({ sent: 1, uploaded: 1 })
}

it('an upload that fails again and again is sent when the doctor asks for it', async () => {
  services.fail({ method: 'POST', path: '/storage/', status: 503 })
  await speak()
  await press('End session')
  await page.getByRole('heading', { name: 'We could not upload your recording' }).waitFor()
  expect((await latest()).end).toBeNull()
  services.mend()
  await press('Try again')
  await expectNothingMissing()
})

it('a token that expires and a network that is lost during the stop only cost time', async () => {
  await speak()
  await fetch(`${services.url}/recording-sessions/expire-token`, { method: 'POST' })
  await page.context().setOffline(true)
  await press('End session')
  await page.getByRole('heading', { name: 'We could not upload your recording' }).waitFor()
  await page.context().setOffline(false)
  await press('Try again')
  await expectNothingMissing()
})

it('a reload while the last audio is uploaded goes on where it was', async () => {
  services.fail({ method: 'POST', path: '/storage/', times: 1, delayMs: 5000, drop: true })
  await speak()
  await press('End session')
  await until('the upload', () => services.log.at(-1)?.path.startsWith('/storage/'))
  await reload()
  await page.getByText('Analysing your conversation').waitFor()
  await expectNothingMissing()
})

it('a reload that the doctor confirms in mid-recording discards the session', async () => {
  await speak()
  const [leave, stay] = [0, 1]
  await program.call('pressButton', stay)
  await askToReload()
  // Playwright still waits for the reload, so the host looks
  const timer = `document.querySelector('[role=timer]').textContent`
  await until('the recording to go on', async () => (await program.call('evaluate', timer)) === '00:05')
  await program.call('pressButton', leave)
  await reload()
  await page.getByText('Ready to transcribe').waitFor()
  const cancelled = (await heldSessions(services.url)).filter((session) => session.cancelled)
  expect(cancelled).toHaveLength(1)
})

it('audio that a quit leaves unsent is sent at the next start, also with another session after it', async () => {
  services.fail({ method: 'POST', path: '/storage/', status: 503 })
  await speak()
  await press('End session')
  await page.getByRole('heading', { name: 'We could not upload your recording' }).waitFor()
  const { id } = await latest()
  await press('New session')
  await page.getByText('Ready to transcribe').waitFor()
  await program.call('quit')
  await program.exited
  services.mend()
  await openProgram()
  const left = async () => (await heldSessions(services.url)).find((session) => session.id === id)
  await until('the end of the session', async () => (await left())?.end)
  expect(await left()).toMatchObject({ end: { sent: 1, uploaded: 1 } })
})

it('a quit ends the recording first, and its notes are there at the next start', async () => {
  await speak()
  await program.call('quit')
  await program.exited
  expect((await latest()).end).toMatchObject({ sent: 1, uploaded: 1, calls: 1 })
  await openProgram()
  await expectNothingMissing()
})
