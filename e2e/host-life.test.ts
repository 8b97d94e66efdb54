/*
 * Tests how the program treats its windows, page and recording over its life: links, commands,
 * crashes, failed loads, closing and shutdown. The test page only notes the commands it hears, so
 * a test plays the application's part and reports each status itself. The program's reaction is
 * then read from its tray, windows, messages and output. Most steps wait with until, because a
 * status or command takes time to pass between the processes. Programs and folders are collected
 * in lists, which afterEach empties.
 */
import { rmSync } from 'node:fs'
import type { Page } from 'playwright-core'
import { afterEach, expect, it } from 'vitest'
import { sleep } from '../common/sleep.ts'
import { json, type Service } from '@services/service.ts'
import type { BridgeObjects } from '../host/bridge/contract.ts'
import type { SettingsFile } from '../host/environment.ts'
import { applicationPage } from './harness/consultation.ts'
import { startProgram, startTestServices, type Program } from './harness/program.ts'
import { signedInFolder } from './harness/signed-in.ts'
import { appFolderWith } from './harness/test-page.ts'
import { until } from './harness/until.ts'

/** A test page that replaces the application: it records the host's commands, and the test sets its status. */
const testPage = `<!doctype html><title>A title of the page's own</title><body>Test page<script>
  heard = []
  for (const word of ['Start', 'Pause', 'Resume', 'Stop'])
    scribeApi['on' + word + 'Request'](() => heard.push(word.toLowerCase()))
  deepLinkApi.onDeepLink((url) => heard.push(url))
  scribeApi.notifyRendererReady()
</script>`

/**
 * Defined in the page; the test can name them only in functions that page.evaluate runs there.
 */
declare const heard: string[]
declare const scribeApi: BridgeObjects['scribeApi']
declare const nalvoscribeWebApi: BridgeObjects['nalvoscribeWebApi']

/**
 * Accepts the end of any session, also from the page's own origin. The shutdown test uses it to
 * complete a recording.
 */
const sessions: Service = {
  name: 'sessions',
  crossOrigin: 'any',
  routes: [{ method: 'POST', path: '/v1/sessions/:id/end', answer: () => json({ status: 'ended' }) }],
}

const folders: string[] = []
const programs: Program[] = []

/**
 * The test's settings are spread last and so win over the defaults here. A program is listed for
 * cleanup only once it has started.
 */
async function start(settings: SettingsFile = {}, args: string[] = [], env = {}): Promise<Program> {
  const userData = signedInFolder()
  const appFolder = appFolderWith({ 'index.html': testPage })
  folders.push(userData, appFolder)
  const services = await startTestServices([sessions])
  const program = await startProgram({ userData, services, args, env, settings: { appFolder, ...settings } })
  programs.push(program)
  return program
}

/** Waits until the test page is ready. */
async function readyPage(program: Program): Promise<Page> {
  const page = await applicationPage(program)
  await until('the test page', () => page.evaluate(() => typeof heard === 'object'))
  return page
}

const heardBy = (page: Page) => page.evaluate(() => heard)
/**
 * The space in the session id is deliberate: it becomes %20 in a path, so the shutdown test also
 * covers an id that needs encoding.
 */
const report = (page: Page, status: string) =>
  page.evaluate((phase) => scribeApi.updateStatus(phase, 's 1'), status)
/**
 * Gives an empty list while there is no tray or menu, so that a wait for a label polls on instead
 * of failing.
 */
const trayLabels = async (program: Program) =>
  (await program.call('desk')).trays[0]?.items?.map(({ label }) => label) ?? []

// Programs stop before their services close and before their folders are removed, as they use both
// until the end.
afterEach(async () => {
  for (const program of programs.splice(0)) {
    await program.stop()
    await program.services.close()
  }
  for (const folder of folders.splice(0)) rmSync(folder, { recursive: true, force: true, maxRetries: 10 })
})

it('forwards deep links from a second instance without disturbing a recording', async () => {
  const link = 'nalvodoc://recording/start'
  // The link is passed as an argument of the first start.
  const program = await start({}, [link])
  const page = await readyPage(program)
  // The link is delivered once the page has loaded, and its command once the handlers are registered
  await until('the start', async () => (await heardBy(page)).includes('start'))
  await report(page, 'recording')
  await until('the tray', async () => (await trayLabels(program)).includes('Stop Recording'))
  // While the recording runs, the computer must not suspend the program.
  expect((await program.call('desk')).blockers).toEqual(['prevent-app-suspension'])

  const { userData, services } = program
  // The same user-data folder makes this a second instance: it hands its link to the first one and
  // exits with 0. It shares the services too, so only the first program is listed for cleanup.
  const second = await startProgram({ userData, services, args: [`${link}?again`] })
  expect(await second.exited).toBe(0)
  await until('the second link', async () => (await heardBy(page)).includes(`${link}?again`))
  // Leaves time for a wrong second start to arrive before the words are counted. The second link
  // is heard as a link, but must not start anything during a recording.
  await sleep(1500)
  expect((await heardBy(page)).filter((word) => word === 'start')).toHaveLength(1)
  // Shows two things: no second window was opened, and the window keeps its title although the
  // page sets another.
  expect((await program.call('windows')).map(({ title }) => title)).toEqual(['NalvoScribe'])
  await page.evaluate(() => scribeApi.notifySessionDiscarded())
})

it('records from a link that started the program on macOS', async () => {
  // Here the link comes through the environment and not as an argument, as in the test above.
  const program = await start({ platform: 'darwin' }, [], { SHELL_OPEN_URL: 'nalvodoc://recording/start' })
  const page = await readyPage(program)
  await until('the start', async () => (await heardBy(page)).includes('start'))
})

it('takes commands from the menu, the shortcuts and the tray', async () => {
  const program = await start({ platform: 'win32' })
  const page = await readyPage(program)
  await program.call('pressMenu', 'Start Recording')
  await until('the start', async () => (await heardBy(page)).includes('start'))
  // A press before the shortcut is registered would be lost.
  await until('the shortcuts', async () => (await program.call('desk')).shortcuts.includes('Alt+P'))
  // The tray offers Pause only once the page has reported a recording, and Resume only once it has
  // reported a pause.
  await report(page, 'recording')
  await until('the tray', async () => (await trayLabels(program)).includes('Pause'))
  await program.call('pressShortcut', 'Alt+P')
  await report(page, 'paused')
  await until('the tray', async () => (await trayLabels(program)).includes('Resume'))
  await program.call('pressTray', 'Resume')
  // A press in the recording's first second is ignored
  await sleep(1000)
  await program.call('pressShortcut', 'Alt+S')
  await until('the stop', async () => (await heardBy(page)).includes('stop'))
  await sleep(1500)
  // Each was acknowledged, or it would have been resent
  expect(await heardBy(page)).toEqual(['start', 'pause', 'resume', 'stop'])
  await page.evaluate(() => scribeApi.notifySessionDiscarded())

  // Without a main window, the tray opens one
  await page.evaluate(() => void open('/settings/print', '_blank', 'noopener,noreferrer'))
  // The print window has to exist before the main one closes, because on Windows the program ends
  // with its last window.
  await program.page((url) => url.endsWith('/settings/print'))
  await program.call('closeWindow')
  await until('the main window to close', async () => (await program.call('windows')).length === 1)
  await program.call('pressTray', 'Start New Session')
  // The new window is the last in the list. Its id is passed on, as the print window is open too.
  const { id } = (await program.call('windows')).at(-1)!
  await until('the start', () => program.call('evaluate', `heard.includes('start')`, id))
})

it('still accepts commands after an external link was opened', async () => {
  const program = await start()
  const page = await readyPage(program)
  // The words add up in the page, so the second start is found only if the same page is still
  // loaded: a reload would have emptied the list and left the count at 1.
  const starts = async (count: number) => {
    await program.call('pressMenu', 'Start Recording')
    await until(`start ${count}`, async () => (await heardBy(page)).length >= count)
  }
  await starts(1)
  // The address belongs to another site, so it opens in the browser and the page stays where it
  // is. The cancelled navigation must not make the program treat the page as gone.
  await page.evaluate(() => void (location.href = 'https://elsewhere.test/page'))
  await until('the browser', async () => (await program.call('desk')).opened.length)
  await starts(2)
})

it('reloads a crashed page and clears its recording state', async () => {
  const program = await start()
  // Not through Playwright, which would pause the page that loads after the crash
  const inPage = (code: string) => program.call('evaluate', code)
  await until('the test page', () => inPage('typeof heard === "object"'))
  // Sets a state that the crash must clear: without that, the tray would go on offering to stop a
  // recording that no page is making.
  await inPage('scribeApi.updateStatus("recording", "s 1")')
  await until('the tray', async () => (await trayLabels(program)).includes('Stop Recording'))
  await program.call('crashPage')
  await until('the tray', async () => (await trayLabels(program)).includes('Start New Session'))
  // Fails while the page is down, and until tries again. An empty list shows that the test page's
  // script has run anew.
  await until('the page', () => inPage('heard.length === 0'))
  await program.call('pressTray', 'Start New Session')
  await until('the start', () => inPage('heard.includes("start")'))
})

it('restarts its server when the page fails to load', async () => {
  const program = await start()
  const page = await readyPage(program)
  // Stops the server that the page came from, so the reload below has to fail.
  await page.evaluate(() => nalvoscribeWebApi.stop())
  // The reload may end the page's context before the call returns; that error is expected here.
  await page.evaluate(() => location.reload()).catch(() => {})
  await until('the retry', () => program.output.join('').includes('scheduling main window load retry'))
  // Asks through the program, since the page has been replaced since it was opened.
  await until('the page', async () => await program.call('evaluate', 'heard.length === 0'))
})

it('holds a Windows shutdown during a recording until the last audio is uploaded and the session has ended', async () => {
  const program = await start({ platform: 'win32' })
  const page = await readyPage(program)
  await report(page, 'recording')
  await until('the tray', async () => (await trayLabels(program)).includes('Stop Recording'))
  // The shutdown only asks the page to stop, and the program stays until the page has finished.
  await program.call('shutDown')
  await until('the stop', async () => (await heardBy(page)).includes('stop'))
  await report(page, 'processing')
  // Gives a quit that comes too early the time to happen; the request below would then fail.
  await sleep(1000)
  const endUrl = `http://localhost:4810/v1/sessions/s%201/end`
  // The app has not quit yet: the page may still be uploading
  await page.evaluate((url) => void fetch(url, { method: 'POST' }), endUrl)
  // The request for the session's end is what releases the quit. Reporting "processing" alone was
  // not enough.
  expect(await program.exited).toBe(0)
  expect(program.output.join('')).toContain('recording stopped; resuming deferred quit')
})

it('lets a page save before it closes, and asks if it still has unsaved changes', async () => {
  const program = await start({ platform: 'win32' })
  const page = await readyPage(program)
  // The page refuses to unload until one second after a click, like an application whose save
  // takes a moment.
  await page.evaluate(() => {
    const stay = (event: Event) => event.preventDefault()
    addEventListener('beforeunload', stay)
    addEventListener('click', () => setTimeout(() => removeEventListener('beforeunload', stay), 1000))
  })
  // Chromium ignores a refusal to unload on a page that the user has never touched.
  await page.keyboard.press('a')
  // Set before the window is closed, as the answer has to be ready when the question comes. Button
  // 1 lets the window close only on a later attempt, so one window must remain.
  await program.call('pressButton', 1)
  await program.call('closeWindow')
  await until('the question', async () => (await program.call('desk')).messages.length)
  expect((await program.call('desk')).messages).toEqual(['Not everything is saved or sent yet'])
  expect(await program.call('windows')).toHaveLength(1)
  // Another question would keep the program running
  await program.call('pressButton', 1)
  // The click starts the one-second delay, so the page still refuses when the close begins. The
  // program has to wait for it and then exit without asking.
  await page.click('body')
  await program.call('closeWindow')
  expect(await program.exited).toBe(0)
})

it('reloads immediately on request, and still honours a cancelled unload', async () => {
  const program = await start()
  const page = await readyPage(program)
  // Without a handler that refuses, a reload must not bring up the question.
  await page.reload()
  expect((await program.call('desk')).messages).toEqual([])

  await page.evaluate(() => addEventListener('beforeunload', (event) => event.preventDefault()))
  // The click counts as the user's touch, without which the refusal would have no effect.
  await page.click('body')
  // Sent directly to Chromium, because page.reload() would wait for a load that a cancelled unload
  // never brings.
  await (await page.context().newCDPSession(page)).send('Page.reload')
  await until('the question', async () => (await program.call('desk')).messages.length)
  // The start must still reach the page, so the program may not go on waiting for a new page after
  // the cancelled reload.
  await program.call('emitApp', 'open-url', 'nalvodoc://recording/start')
  await until('the start', () => program.call('evaluate', `heard.includes('start')`))
})

it('hides its window on macOS, also during a recording, and keeps foreign pages out of it', async () => {
  const program = await start({ platform: 'darwin' })
  const page = await readyPage(program)
  await report(page, 'recording')
  await until('the recording', async () => (await trayLabels(program)).includes('Stop Recording'))
  // On macOS a close hides the window: it stays in the list with visible set to false, and its
  // page keeps running.
  await program.call('closeWindow')
  await until('the hidden window', async () => (await program.call('windows'))[0]?.visible === false)
  // The hidden page can still report, which ends the recording before the window is shown again.
  await report(page, 'not-started')
  await program.call('emitApp', 'activate')
  await until('the window', async () => (await program.call('windows'))[0]?.visible)
  await page.evaluate(() => void (location.href = 'https://elsewhere.test/page'))
  await until('the browser', async () => (await program.call('desk')).opened.length)
  expect((await program.call('desk')).opened).toEqual(['https://elsewhere.test/page'])
  // The window must still show the test page: the foreign address went to the browser only.
  expect((await program.call('windows')).map(({ url }) => url)).toEqual([page.url()])

  // The print settings open in their own window, which can call the host and has the same navigation limits
  await page.evaluate(() => void open('/settings/print', '_blank', 'noopener,noreferrer'))
  const settings = await program.page((url) => url.endsWith('/settings/print'))
  // The window can exist before its page has loaded, so the bridge is awaited before it is used.
  await until('the bridge', () => settings.evaluate(() => typeof scribeApi === 'object'))
  await settings.evaluate(() => void (location.href = 'https://outside.test/'))
  await until('the browser', async () => (await program.call('desk')).opened.length === 2)
  // A quit must really close the windows, where a close on macOS would just hide them.
  await program.call('quit')
  expect(await program.exited).toBe(0)
})
