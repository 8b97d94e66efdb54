/*
 * Tests the traffic between the program, a scripted native helper and the page. A command enters
 * through the helper, a shortcut, the tray, the menu or a link and reaches the page's handler; the
 * status that the page then reports travels back to the helper as an event. The program and the
 * helper are shared variables that afterEach closes, so each test has to assign both.
 */
import { rmSync } from 'node:fs'
import { afterEach, expect, it } from 'vitest'
import { sleep } from '../common/sleep.ts'
import type { BridgeObjects } from '../host/bridge/contract.ts'
import { applicationPage } from './harness/consultation.ts'
import { installScriptedHelper, type ScriptedHelper } from './harness/native-helper.ts'
import { startProgram, type Program } from './harness/program.ts'
import { signedInFolder } from './harness/signed-in.ts'
import { appFolderWith } from './harness/test-page.ts'
import { until } from './harness/until.ts'

/** A test page that replaces the application: it obeys commands and reports its status. */
const testPage = `<!doctype html><title>Test page</title><body><script>
  heard = []
  const phases = { start: 'recording', pause: 'paused', resume: 'recording', stop: 'processing' }
  for (const [word, phase] of Object.entries(phases))
    scribeApi['on' + word[0].toUpperCase() + word.slice(1) + 'Request'](() => {
      heard.push(word)
      scribeApi.updateStatus(phase, 's1')
    })
  scribeApi.notifyRendererReady()
</script>`

/**
 * These names exist in the page, not in the test's own process, so only functions passed to
 * page.evaluate may use them.
 */
declare const heard: string[]
declare const scribeApi: BridgeObjects['scribeApi']
declare const desktopSettingsApi: BridgeObjects['desktopSettingsApi']

const folders: string[] = []
let program: Program
let helper: ScriptedHelper

// The program stops first, because it uses both the helper and the folders. Splicing empties the
// list for the next test, and the retries cover files that are still busy for a moment.
afterEach(async () => {
  await program.stop()
  await helper.close()
  for (const folder of folders.splice(0)) rmSync(folder, { recursive: true, force: true, maxRetries: 10 })
})

/**
 * The helper is installed before the program starts, as the program needs its environment. The
 * first status that arrives proves that the link works before a test relies on it.
 */
async function start(platform: 'win32' | 'darwin') {
  const userData = signedInFolder()
  const appFolder = appFolderWith({ 'index.html': testPage })
  folders.push(userData, appFolder)
  helper = await installScriptedHelper(appFolder, platform)
  program = await startProgram({ userData, env: helper.env, settings: { appFolder, platform } })
  const page = await applicationPage(program)
  await until('the helper', () => lastStatus())
  return page
}

/**
 * Undefined until a first status has arrived, which keeps the wait in start polling.
 */
const lastStatus = () =>
  helper.received.findLast((message) => message.kind === 'event' && message.name === 'scribe.status')

it.each([
  { platform: 'win32', modifier: 'Alt', bridgeArguments: ['--bridge-stdio'] },
  { platform: 'darwin', modifier: 'Control', bridgeArguments: ['--bridge-stdio', '--localstore='] },
] as const)('delivers commands from every source to the page: $platform', async (system) => {
  // One run goes through all sources in a single chain of recordings, so a step depends on the
  // phase that the step before it left.
  const page = await start(system.platform)
  const press = (keys: string) => program.call('pressShortcut', `${system.modifier}+${keys}`)
  const lastHeard = (word: string) => page.evaluate((last) => heard.at(-1) === last, word)
  // The tray entries change with the status, so a label may not be there yet; until catches the
  // failed press and tries again. The result becomes true, because a press that returns nothing
  // would otherwise be repeated.
  const tray = (label: string) => until(label, () => program.call('pressTray', label).then(() => true))
  const tell = async (event: string) => helper.tell({ event })
  const follow = (url: string) => program.call('emitApp', 'second-instance', ['program', url])
  // The order has to stay valid: pause needs a running recording, resume a paused one. P and S
  // each serve two commands, so the phase decides whether P pauses or resumes and whether S starts
  // or stops.
  const steps: [command: string, source: () => Promise<unknown>][] = [
    ['start', () => tell('recording.start')],
    ['pause', () => tell('recording.pause')],
    ['resume', () => press('P')],
    ['pause', () => tray('Pause')],
    ['resume', () => tray('Resume')],
    ['stop', () => program.call('pressMenu', 'Stop Recording')],
    ['start', () => program.call('pressMenu', 'Start Recording')],
    ['pause', () => press('P')],
    ['resume', () => tell('recording.resume')],
    ['stop', () => tell('recording.stop')],
    ['start', () => tray('Start New Session')],
    ['stop', () => press('S')],
    // A press right after the end is ignored, as part of a double press
    ['start', () => until('the start', () => press('S').then(() => lastHeard('start')))],
    ['stop', () => tray('Stop Recording')],
    ['start', () => follow('nalvodoc://recording/start')],
  ]
  // The same pairs as in the test page, for comparing what the helper received.
  const phases: Record<string, string> = {
    start: 'recording',
    pause: 'paused',
    resume: 'recording',
    stop: 'processing',
  }
  for (const [i, [command, source]] of steps.entries()) {
    await source()
    // The count must match exactly: after the third step the page has heard three words. A lost
    // command or a doubled one therefore fails at its own step.
    await until(`${command}, step ${i + 1}`, async () => (await page.evaluate(() => heard)).length === i + 1)
    // The overlay gets the status, even in a restarted helper
    await expect.poll(lastStatus).toMatchObject({ payload: { processingStatus: phases[command] } })
    // A press in a recording's first second is ignored
    if (command === 'start') await sleep(1000)
  }
  // The counts above would accept a wrong word, so the words are compared as well.
  expect(await page.evaluate(() => heard)).toEqual(steps.map(([command]) => command))
  // Without a match this is undefined, not 0, and the wait goes on until there is one
  // acknowledgement for each of the 15 steps.
  const acknowledged = () => program.output.join('').match(/renderer acknowledged scribe command/g)?.length
  await until('the acknowledgements', () => acknowledged() === steps.length)

  expect(helper.starts[0]).toEqual(
    system.bridgeArguments.map((start) => expect.stringContaining(start) as string),
  )
  // On Windows a link that starts a recording restarts the helper
  if (system.platform === 'win32') await until('the new helper', () => helper.starts.length === 2)
  // Repeated for macOS, where nothing was awaited and the link must leave the first helper
  // running.
  expect(helper.starts).toHaveLength(system.platform === 'win32' ? 2 : 1)
  // The last step leaves a recording running, which is discarded before the program is stopped.
  await page.evaluate(() => scribeApi.notifySessionDiscarded())
})

it('survives a helper crash and sends the status to the new helper', async () => {
  const page = await start('win32')
  expect(
    await page.evaluate(() => desktopSettingsApi.updateShortcutPreferences({ shortcut: 'Alt + R' })),
  ).toEqual({
    enabled: true,
    shortcut: 'Alt + R',
  })
  // The preference keeps its spaces, while the shortcut is registered without them.
  expect((await program.call('desk')).shortcuts).toContain('Alt+R')
  // Plain text does not form a valid frame, so the program reports an error and the link ends
  // while the helper process still runs.
  helper.tell({ text: 'Microphone found\n' })
  await until('the end of the link', () => program.output.join('').includes('Invalid frame length'))
  // Reported while there is no link. The next helper can only learn of it if the program keeps the
  // event and sends it later.
  await page.evaluate(() => scribeApi.notifyProcessingCompleted('t1', 'success'))
  helper.tell({ exit: 1 })
  await until('the next helper', () => helper.starts.length === 2)
  await until('its status', () =>
    helper.received.some(
      (message) => message.kind === 'event' && message.name === 'scribe.processing.completed',
    ),
  )
  // Asks for the status as well, since the new helper must get it on request and not just as an
  // event. The successful completion above makes it "output".
  helper.tell({ request: 'scribe.getStatus' })
  const answer = await until('the answer', () => helper.received.find(({ kind }) => kind === 'response'))
  expect(answer).toMatchObject({
    ok: true,
    payload: { processingStatus: 'output', hasPendingStartCommand: false },
  })
})

it('only kills the helper when the Windows installer launches the app', async () => {
  const appFolder = appFolderWith({})
  folders.push(appFolder)
  helper = await installScriptedHelper(appFolder, 'win32')
  program = await startProgram({ args: ['--squirrel-uninstall'], settings: { appFolder, platform: 'win32' } })
  // The program has to end by itself; waiting for that also means that its output is complete when
  // it is searched.
  expect(await program.exited).toBe(0)
  expect(program.output.join('')).toContain('killed all overlay helper processes')
  expect(helper.starts).toEqual([])
})
