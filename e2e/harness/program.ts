/**
 * Starts the built program as a user would, on the stand-in services, and lets the test drive and inspect it:
 *
 *     const program = await startProgram()
 *     const page = await program.page()          // the main window's page, for Playwright
 *     await program.call('pressTray', 'Start Recording')
 *     expect(program.services.log).toContainEqual(…)
 *     await program.stop()
 */
import { fork, type ChildProcess } from 'node:child_process'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createFakeTools } from '../../dev/fake-tools.ts'
import { chromium, type Browser, type Page } from 'playwright-core'
import { services as allServices } from '@services/all.ts'
import { startServices, type ServicesServer } from '@services/server.ts'
import type { Service } from '@services/service.ts'
import type { RemoteCalls, RemoteReply } from '../../dev/shell/remote.ts'
import type { SettingsFile } from '../../host/environment.ts'
import { portsOf } from './ports.ts'
import { runningServices } from './running-services.ts'
import { until } from './until.ts'

/** The service hosts of the development build. They are mapped to each test's own port. */
const servicesHosts = ['localhost:4810', '127.0.0.1:4810']

const mouseArgument =
  '--blink-settings=primaryHoverType=2,availableHoverTypes=2,primaryPointerType=4,availablePointerTypes=4'

export interface ProgramOptions {
  settings?: SettingsFile
  /** Command-line arguments, such as a deep link. */
  args?: string[]
  /** An existing user-data folder to reuse, to simulate a restart. */
  userData?: string
  /** Existing services to reuse. By default a new server with every service is started. */
  services?: ServicesServer
  /** A WAV file to use as microphone input. */
  microphone?: string
  /** Headless Chromium reports no pointer, so pages show all the controls that a mouse would only show on hover. */
  hasMouse?: boolean
  env?: Record<string, string>
  /** Starts a packaged program: its resources folder, with the archive extracted into "app". */
  installedIn?: string
}

export interface Program {
  readonly userData: string
  readonly services: ServicesServer
  /** What the program and its pages wrote to the console. */
  readonly output: string[]
  readonly exited: Promise<number | null>
  call<C extends keyof RemoteCalls>(
    name: C,
    ...args: Parameters<RemoteCalls[C]>
  ): Promise<Awaited<ReturnType<RemoteCalls[C]>>>
  /** The page whose URL matches; by default the main window's page. */
  page(matches?: (url: string) => boolean): Promise<Page>
  /** Stops the app, and the services unless they were passed in. The user-data folder is kept until the test ends. */
  stop(): Promise<void>
}

export async function startTestServices(services: Service[] = allServices()): Promise<ServicesServer> {
  const server = await startServices({ services, port: 0 })
  runningServices.add(server)
  return server
}

export async function startProgram(options: ProgramOptions = {}): Promise<Program> {
  const userData = options.userData ?? mkdtempSync(join(tmpdir(), 'nalvoscribe-e2e-'))
  const services = options.services ?? (await startTestServices())
  const settingsFile = join(userData, 'settings-of-the-test.json')
  const port = new URL(services.url).port
  const settings: SettingsFile = {
    issuer: `http://localhost:${port}`,
    apiHost: `http://localhost:${port}`,
    // The same platform on every machine, unless the test overrides it
    platform: 'linux',
    userData,
    remoteDebuggingPort: 0,
    ...(await portsOf(userData)),
    ...options.settings,
  }
  writeFileSync(settingsFile, JSON.stringify(settings))

  const tools = createFakeTools()
  const child = fork(
    'dev/shell/launch.mjs',
    [
      options.installedIn ? join(options.installedIn, 'app/out/host/main.js') : 'out/host/main.js',
      ...(options.args ?? []),
    ],
    {
      execArgv: ['--import', 'tsx'],
      stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
      env: {
        ...process.env,
        SHELL_HEADLESS: '1',
        // The real tools could kill processes on this machine
        PATH: tools.path,
        ...(options.microphone ? { SHELL_MICROPHONE: options.microphone } : {}),
        // A packaged program ignores the settings file, and keeps its data in the home folder
        ...(options.installedIn && { SHELL_RESOURCES: options.installedIn, HOME: userData }),
        NALVOSCRIBE_SETTINGS: settingsFile,
        SHELL_CHROMIUM_ARGS: JSON.stringify([
          `--host-resolver-rules=${servicesHosts.map((host) => `MAP ${host} 127.0.0.1:${port}`).join()}`,
          ...(options.hasMouse ? [mouseArgument] : []),
        ]),
        ...options.env,
      },
    },
  )
  const output: string[] = []
  for (const stream of [child.stdout, child.stderr])
    stream?.on('data', (text: Buffer) => {
      output.push(text.toString())
      if (process.env['E2E_VERBOSE']) process.stderr.write(text)
    })
  const exited = new Promise<number | null>((resolve) => child.once('exit', resolve))
  const call = remote(child)
  let browser: Browser | null = null
  const known = new WeakSet<Page>()

  const page: Program['page'] = async (matches = (url) => !url.startsWith('data:')) => {
    browser ??= await chromium.connectOverCDP(await until('the debugging port', () => call('debuggingUrl')))
    const connected = browser
    const found = await until('the page', () =>
      connected
        .contexts()
        .flatMap((context) => context.pages())
        .find((candidate) => candidate.url() !== 'about:blank' && matches(candidate.url())),
    )
    // Playwright would auto-dismiss a closing page's dialogs; leave them to the app
    if (!known.has(found)) found.on('dialog', () => {})
    known.add(found)
    // On a busy machine, the first click may have to wait for half a minute
    found.setDefaultTimeout(60_000)
    return found
  }

  return {
    userData,
    services,
    output,
    exited,
    call,
    page,
    async stop() {
      if (child.exitCode === null && child.signalCode === null) {
        child.kill('SIGTERM')
        const insist = setTimeout(() => child.kill('SIGKILL'), 15_000)
        await exited
        clearTimeout(insist)
      }
      await browser?.close().catch(() => {})
      tools.remove()
      if (!options.services) await services.close()
      if (!options.userData) rmSync(userData, { recursive: true, force: true, maxRetries: 20 })
    },
  }
}

function remote(child: ChildProcess): Program['call'] {
  const waiting = new Map<number, (reply: RemoteReply) => void>()
  let nextId = 1
  child.on('message', (reply: RemoteReply) => {
    waiting.get(reply.id)?.(reply)
    waiting.delete(reply.id)
  })
  child.once('exit', () => {
    for (const [id, answer] of waiting) answer({ id, error: 'The program has ended' })
    waiting.clear()
  })
  return (call, ...args) =>
    new Promise((resolve, reject) => {
      const id = nextId++
      waiting.set(id, ({ value, error }) =>
        error === undefined ? resolve(value as never) : reject(new Error(error)),
      )
      if (child.connected) child.send({ id, call, args })
      else reject(new Error('The program has ended'))
    })
}
