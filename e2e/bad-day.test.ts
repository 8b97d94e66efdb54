/*
 * Interrupts recordings in the desktop program with refused uploads, a lost network, reloads,
 * crashes and quits, then checks what the test services hold. Each test records its own session
 * through speak, and most compare the uploaded audio with the seconds spoken. The tests share one
 * user data folder, one set of services and the current program and page, so sessions and logged
 * requests pile up from one test to the next. A test that quits or kills the program therefore
 * opens it again before it ends.
 */
import { existsSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import {
  applicationPage,
  expectAllAudio,
  heldSessions,
  recordedSeconds,
  recordSpeech,
  untilFreeToLeave,
  secondsIn,
} from './harness/consultation.ts'
import { startProgram, startTestServices, type Program } from './harness/program.ts'
import { signedInFolder } from './harness/signed-in.ts'
import { until } from './harness/until.ts'

let speech: ReturnType<typeof recordSpeech>
let services: Awaited<ReturnType<typeof startTestServices>>
let program: Program
let page: Page
const userData = signedInFolder()

/**
 * Replaces both shared variables, so helpers such as press, which read page when called, act on
 * the newest launch. Reusing the folder lets a launch find what the last one left on disk.
 */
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
  rmSync(userData, { recursive: true, force: true, maxRetries: 10 })
})

const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
/**
 * Relies on the service listing the newest session first, and on at least one session existing.
 */
const latest = async () => (await heldSessions(services.url))[0]!

/**
 * The timer lets evaluate return before the page goes away; a direct reload could cut off its own
 * reply.
 */
const askToReload = () => program.call('evaluate', 'void setTimeout(() => location.reload())')
/**
 * The wait for the load event starts before the reload is asked for, so a quick load cannot slip
 * past it.
 */
const reload = () => Promise.all([page.waitForEvent('load'), askToReload()])

/** Returns the seconds recorded so far. */
async function speak(): Promise<number> {
  await press('New Session')
  await press('Start transcribing')
  return recordedSeconds(page, 3)
}

/** The notes are on screen, and the service has all the audio and the right file count. */
async function expectNothingMissing(spokenSeconds: number): Promise<void> {
  await page.getByRole('heading', { name: 'Diagnosis' }).waitFor()
  expectAllAudio(await latest(), spokenSeconds)
}

it('retries a repeatedly failing upload on request', async () => {
  services.fail({ method: 'POST', path: '/storage/', status: 503 })
  const spoken = await speak()
  await press('End session')
  await page.getByRole('heading', { name: 'We could not upload your recording' }).waitFor()
  expect((await latest()).end).toBeNull()
  services.clearFaults()
  await press('Try again')
  await expectNothingMissing(spoken)
})

it('survives an expired token and a lost network during the stop', async () => {
  const spoken = await speak()
  await fetch(`${services.url}/recording-sessions/expire-token`, { method: 'POST' })
  await page.context().setOffline(true)
  await press('End session')
  await page.getByRole('heading', { name: 'We could not upload your recording' }).waitFor()
  // Nothing presses Try again here: the upload has to recover by itself once the network is back,
  // despite the expired token.
  await page.context().setOffline(false)
  await expectNothingMissing(spoken)
})

it('resumes the final upload after a reload', async () => {
  const uploads = () =>
    services.log.filter(({ method, path }) => method === 'POST' && path.startsWith('/storage/')).length
  // The log still holds uploads from earlier tests, so only a rise above this count proves a new
  // one. With 2 logged before, the wait ends at 3.
  const earlier = uploads()
  // This page never gets a response, so only the reloaded page can upload the audio.
  services.fail({ method: 'POST', path: '/storage/', times: 1, delayMs: 3_600_000, drop: true })
  const spoken = await speak()
  await press('End session')
  await until('the upload', () => uploads() > earlier)
  const { id } = await latest()
  await until('the copy on this computer', () => existsSync(join(userData, 'file-storage', id, '1.mp3')))
  await untilFreeToLeave(page)
  await reload()
  await expectNothingMissing(spoken)
})

it('discards the session when the doctor confirms a reload during a recording', async () => {
  await speak()
  // Button positions as pressButton takes them. The answer is given before the reload is asked
  // for, so it is in place when the question comes.
  const [leave, stay] = [0, 1]
  await program.call('pressButton', stay)
  await askToReload()
  // Playwright is still waiting for the reload, so read the timer through the host
  const timer = async () =>
    secondsIn(String(await program.call('evaluate', `document.querySelector('[role=timer]').textContent`)))
  const asked = await timer()
  await until('the recording to go on', async () => (await timer()) >= asked + 2)
  await program.call('pressButton', leave)
  await reload()
  await page.getByText('Ready to transcribe').waitFor()
  const cancelled = (await heldSessions(services.url)).filter((session) => session.cancelled)
  expect(cancelled).toHaveLength(1)
})

it('uploads unsent audio on the next launch, unless the doctor had discarded it', async () => {
  // Neither a start nor a discard reaches the service.
  services.fail({ method: 'PATCH', path: '/sessions/', status: 503 })
  services.fail({ method: 'POST', path: '/storage/', status: 503 })
  await speak()
  await press('End session')
  await page.getByRole('heading', { name: 'We could not upload your recording' }).waitFor()
  const discarded = await latest()
  await press('Discard session')
  await press('Discard this session')
  await page.getByText('Ready to transcribe').waitFor()

  const spoken = await speak()
  await press('End session')
  await page.getByRole('heading', { name: 'We could not upload your recording' }).waitFor()
  const { id } = await latest()
  await press('New Session')
  await page.getByText('Ready to transcribe').waitFor()
  await program.call('quit')
  // The old program must be gone before the next one opens the same folder. Clearing the faults in
  // between makes the new launch the first that can get through.
  await program.exited
  services.clearFaults()
  await openProgram()
  const left = async () => (await heldSessions(services.url)).find((session) => session.id === id)
  await until('the end of the session', async () => (await left())?.end)
  expectAllAudio((await left())!, spoken)
  const all = await heldSessions(services.url)
  // The discard was refused while the fault lasted, so cancelled shows that it was delivered
  // later, and the empty list that no audio of this session was sent.
  expect(all.find((session) => session.id === discarded.id)).toMatchObject({ cancelled: true, received: [] })
})

it('retries a failed generation and a failed save', async () => {
  const spoken = await speak()
  services.fail({ path: '/agent/runs/', status: 500, times: 3 })
  await press('End session')
  await page.getByRole('heading', { name: 'Failed to generate note' }).waitFor()
  services.fail({ method: 'PUT', path: '/documents-storage/', status: 503 })
  await press('Resume generation')
  const unsaved = page.getByText('This note could not be saved.')
  await unsaved.waitFor()
  services.clearFaults()
  // A note that has just become editable retries a failed save by itself, which may happen first
  await until('the saved note', async () => {
    // Only the newest PUT counts, as earlier ones were refused. The short click timeout keeps a
    // button that has vanished after an automatic save from holding up the next look at the log.
    if (services.log.findLast(({ method }) => method === 'PUT')?.status === 200) return true
    await page.getByRole('button', { name: 'Try again' }).click({ timeout: 1000 })
    return false
  })
  await unsaved.waitFor({ state: 'detached' })
  await expectNothingMissing(spoken)
})

it('a second window does not affect the main window’s recording', async () => {
  await speak()
  await until('the first file', async () => (await latest()).files['1.mp3'], 40_000)
  await page.evaluate(() => void open('/settings/print', '_blank', 'noopener,noreferrer'))
  const second = await program.page((url) => url.endsWith('/settings/print'))
  await second.getByRole('heading').first().waitFor()
  await second.waitForTimeout(3000)
  await program.call('closeWindow', (await program.call('windows'))[1]!.id)
  expect((await latest()).end).toBeNull()
  await press('End session')
  await page.getByRole('heading', { name: 'Diagnosis' }).waitFor()
  const { files, end } = await latest()
  // One end call only, with a count that matches the files held: for 1.mp3 and 2.mp3, uploaded
  // must be 2.
  expect(end).toMatchObject({ uploaded: Object.keys(files).length, calls: 1 })
})

it('ends the recording before quitting, and shows its notes on the next launch', async () => {
  const spoken = await speak()
  await program.call('quit')
  await program.exited
  expect((await latest()).end).toMatchObject({ calls: 1 })
  await openProgram()
  // If processing finished before the launch, the doctor has to resume generation; otherwise it starts by itself.
  const resume = page.getByRole('button', { name: 'Resume generation' })
  // Either outcome is awaited first because isVisible answers at once and would miss a button that
  // is about to appear.
  await resume.or(page.getByRole('heading', { name: 'Diagnosis' })).waitFor()
  if (await resume.isVisible()) await resume.click()
  await expectNothingMissing(spoken)
})

it('says where a crash of the page or of the program cut a recording off', async () => {
  const notifications = async () => (await program.call('desk')).notifications.map(({ title }) => title)
  const inPage = (code: string) => program.call('evaluate', code)
  // Playwright is disconnected when this is used, so code run inside the page finds and clicks the
  // button. The block's last value tells until whether the button was there yet. The name is
  // pasted into a quoted string, so it must not contain a single quote.
  const click = (name: string) =>
    until(name, () =>
      inPage(`{
        const button = [...document.querySelectorAll('button')].find((it) => it.textContent === '${name}')
        button?.click()
        !!button
      }`),
    )
  await speak()
  const { id } = await latest()
  // Playwright would pause the page that loads after the crash
  await page.context().browser()?.close()
  await program.call('crashPage')
  await until('the warning', async () => (await notifications()).includes('The last recording was cut off'))
  expect(await latest()).toMatchObject({ id, files: {}, end: null })

  await click('Start transcribing')
  await until('the first file', async () => (await latest()).files['1.mp3'], 40_000)
  const writtenAt = (path: string) => statSync(join(userData, 'file-storage', path)).mtimeMs
  // The kill has to wait until the note is at least as new as the first audio file; an older note
  // might give a length that leaves that file out.
  await until(
    'the note of its length',
    () => writtenAt('recording-in-progress/note.json') >= writtenAt(`${id}/1.mp3`),
  )
  await program.call('kill').catch(() => {})
  await program.exited
  await openProgram()
  const warning = await page.getByText(/^The last recording was cut off at /).textContent()
  expect(await notifications()).toEqual([warning])
  const ended = await until('the end of the session', async () => {
    const cutOff = (await heldSessions(services.url)).find((session) => session.id === id)
    // Returns the session itself once it has an end, so the wait also supplies the value checked
    // below.
    return cutOff?.end && cutOff
  })
  expectAllAudio(ended, secondsIn(warning))
})
