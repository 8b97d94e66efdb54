/*
 * Drives the macOS and Windows helper supervision with fake child processes and checks when
 * helpers are started, restarted, verified and stopped. The `spawn` passed in by `options` records
 * every command as a `FakeHelper` in `helpers`, and tests emit 'exit' on those objects to play a
 * crash. System tools such as `pkill` and `codesign` are scripts found through PATH and run as
 * real processes, while setTimeout and Date are faked. Restart tests therefore alternate between
 * moving the fake clock and waiting in real time for `helpers` to grow.
 */
import type { ChildProcessWithoutNullStreams } from 'node:child_process'
import { EventEmitter } from 'node:events'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { PassThrough } from 'node:stream'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createFakeTools, type FakeTools } from '../../dev/fake-tools.ts'
import { silentReporting, testEnvironment } from '../testing.ts'
import { createDeferredRestart } from './deferred-restart.ts'
import { createMacHelper } from './mac-helper.ts'
import { createOwnerPidFile } from './owner-pid-file.ts'
import { createWindowsHelper } from './windows-helper.ts'

/**
 * Stands in for a spawned child process. `kill` only sets a flag and emits no 'exit', so a test
 * decides if and when the exit arrives.
 */
class FakeHelper extends EventEmitter {
  killed = false
  readonly stdin = new PassThrough()
  readonly stdout = new PassThrough()
  readonly stderr = new PassThrough()
  readonly command: string[]
  constructor(command: string[]) {
    super()
    this.command = command
  }
  kill = () => (this.killed = true)
}

/** The system's tools are replaced by shell scripts, which need a POSIX system. */
const it = test.skipIf(process.platform === 'win32')

/**
 * Read once at load, before `useTools` first changes PATH, so that `afterEach` can put the real
 * value back.
 */
const path = process.env['PATH']
let folder: string
let tools: FakeTools
let helpers: FakeHelper[]
let log: string[]
const reportError = vi.fn()

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'supervision-'))
  helpers = []
  log = []
  reportError.mockClear()
  vi.spyOn(console, 'error').mockImplementation(() => {})
  useTools()
  // setImmediate is left real because `idle` depends on it. Date is faked together with the
  // timers, so measured lifetimes follow `advanceTimersByTime`.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'], now: 1e12 })
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  process.env['PATH'] = path
  tools.remove()
  rmSync(folder, { recursive: true })
})

function useTools(scripts?: Parameters<typeof createFakeTools>[0]): void {
  // `beforeEach` has already created a default set, which a test's own scripts replace. Without
  // scripts there is nothing to remove: `afterEach` has dealt with the previous set.
  if (scripts) tools.remove()
  tools = createFakeTools(scripts)
  process.env['PATH'] = tools.path
}

/**
 * Builds the parts that both helper factories take, and creates an empty executable where the
 * helper is expected. Only an unpackaged Windows helper sits in the build output folder; the
 * others lie directly below `folder`.
 */
function options(platform: 'darwin' | 'win32', packaged = false) {
  const executable =
    platform === 'darwin'
      ? 'NalvoCareDesktopHelper.app/Contents/MacOS/NalvoCareDesktopHelper'
      : 'NalvoBriskoHelper/NalvoBriskoHelper.exe'
  const inDevelopment = 'windows/NalvoBriskoHelper/NalvoBriskoHelper/bin/Debug/net10.0-windows/win-x64'
  const file =
    platform === 'win32' && !packaged
      ? join(folder, inDevelopment, 'NalvoBriskoHelper.exe')
      : join(folder, executable)
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, '')
  return {
    environment: testEnvironment(
      {},
      { platform, packaged, folders: { app: folder, resources: folder, userData: join(folder, 'data') } },
    ),
    reporting: { ...silentReporting, reportError },
    writeOverlayLog: (message: string) => void log.push(message),
    spawned: vi.fn(),
    spawn(command: string, args: readonly string[]) {
      const helper = new FakeHelper([command, ...args])
      helpers.push(helper)
      return helper as unknown as ChildProcessWithoutNullStreams
    },
    file,
  }
}

/** The fake tools are real processes, which can be slow on a busy machine. */
const longWait = { interval: 0, timeout: 20_000 }
vi.setConfig({ testTimeout: 60_000 })
/**
 * The zero interval matters: under fake timers `vi.waitFor` advances the fake clock by its
 * interval at each check, so a larger one could fire restart timers during the wait.
 */
const started = (count: number) => vi.waitFor(() => expect(helpers).toHaveLength(count), longWait)
/** Lets pending I/O callbacks run while the timers are faked. */
const idle = async () => {
  for (let i = 0; i < 20; i++) await new Promise((done) => setImmediate(done))
}

function macHelper(packaged = false) {
  const pidFile = join(folder, 'owner.pid')
  const given = options('darwin', packaged)
  const mac = createMacHelper({ ...given, ownerPidFile: createOwnerPidFile('darwin', pidFile) })
  return { ...mac, ...given, pidFile }
}

it('restarts the macOS helper at most three times a minute', async () => {
  const { launchMacHelper, spawned, file } = macHelper()
  void launchMacHelper()
  // A second launch while the first is still pending must not lead to a second process.
  void launchMacHelper()
  await started(1)
  expect(helpers[0]!.command).toEqual([
    file,
    '--bridge-stdio',
    `--localstore=${join(folder, 'data/localstore')}`,
  ])
  expect(spawned).toHaveBeenCalledOnce()
  // `pkill -f` takes a regular expression, so the dots in the path are escaped and `^` ties the
  // match to the start of the command line.
  expect(tools.calls()).toEqual([`pkill -f ^${file.replaceAll('.', '\\.')}`])
  // The delay grows by a second each time. For the second restart the clock moves 1999 ms with two
  // helpers still counted, and one more millisecond brings the third. The three delays add up to 6
  // seconds, so the fourth exit falls within the same minute and hits the limit.
  for (const restart of [1, 2, 3]) {
    helpers.at(-1)!.emit('exit', 1, null)
    vi.advanceTimersByTime(restart * 1000 - 1)
    await idle()
    expect(helpers).toHaveLength(restart)
    vi.advanceTimersByTime(1)
    await started(restart + 1)
  }
  helpers[3]!.emit('exit', null, 'SIGSEGV')
  expect(log.at(-1)).toBe('mac overlay restart limit reached')
  // The exit that hits the limit is reported too, hence four reports for three restarts.
  expect(reportError).toHaveBeenCalledTimes(4)
  expect(String(reportError.mock.calls[3])).toContain('Native helper exited: code=null signal=SIGSEGV')
})

it('stops the macOS helper for good, including one that is about to start', async () => {
  const { launchMacHelper, stopMacHelper, pidFile } = macHelper()
  // The pid file's path starts out as a symlink. Launching has to replace the link, not write
  // through it, which is why `planted` must not exist afterwards.
  symlinkSync(join(folder, 'planted'), pidFile)
  const launching = launchMacHelper()
  // Checked before anything is awaited: the pid file is written synchronously within the launch
  // call.
  expect(readFileSync(pidFile, 'utf8')).toBe(String(process.pid))
  expect(statSync(pidFile).mode & 0o777).toBe(0o600)
  expect(existsSync(join(folder, 'planted'))).toBe(false)
  stopMacHelper()
  await launching
  expect(existsSync(pidFile)).toBe(false)
  await vi.waitFor(() => expect(tools.calls()).toHaveLength(2), longWait)
  expect(helpers).toEqual([])

  // A stop doesn't block later launches. This one does start a helper, and its exit after the
  // second stop is neither reported nor followed by a restart.
  await launchMacHelper()
  stopMacHelper()
  expect(helpers[0]!.killed).toBe(true)
  helpers[0]!.emit('exit', 0, null)
  vi.advanceTimersByTime(100_000)
  await idle()
  expect(helpers).toHaveLength(1)
  expect(reportError).not.toHaveBeenCalled()
})

/**
 * A fake `codesign` that names `helper` as the team when its arguments match the helper's path,
 * and OURS otherwise. With 'OTHERS' the two answers differ, so no helper may start. The team goes
 * to stderr, where the real tool prints it, and `--verify` prints nothing and succeeds.
 */
const teamOf = (helper: string) => `case "$*" in *HelperD*|*Desktop*) t=${helper};; *) t=OURS;; esac; \
[ "$1" = --verify ] || echo "TeamIdentifier=$t" >&2`

// The last column is the number of helpers expected. In the last row the team matches, but the
// added test makes the script fail for `--verify` alone, which must be enough to prevent the
// start.
it.each([
  ['of our own', teamOf('OURS'), 1],
  ["of somebody else's", teamOf('OTHERS'), 0],
  ['without a signer', 'echo "TeamIdentifier=not set" >&2', 0],
  ['changed since it was signed', `${teamOf('OURS')}; [ "$1" != --verify ]`, 0],
])('checks the signature of a packaged macOS helper %s: %#', async (_what, codesign, count) => {
  useTools({ codesign })
  await macHelper(true).launchMacHelper()
  expect(helpers).toHaveLength(count)
})

// The script's output plays the signer. The second row prints ab12 or cd34 depending on the
// arguments, so the two signers differ and nothing is spawned.
it.each([
  ['of our own', 'echo ab12', 1],
  ["of somebody else's", 'case "$*" in *Brisko*) echo ab12;; *) echo cd34;; esac', 0],
  ['without a signer', 'exit 3', 0],
])('checks the signature of a packaged Windows helper %s: %#', async (_what, powershell, count) => {
  useTools({ powershell })
  await createWindowsHelper(options('win32', true)).launchWindowsHelper()
  expect(helpers).toHaveLength(count)
  expect(tools.calls().join()).toContain('Get-AuthenticodeSignature -LiteralPath')
})

it('restarts the Windows helper only if it exits early', async () => {
  const { restartWindowsHelper } = createWindowsHelper(options('win32'))
  restartWindowsHelper(['--bridge-stdio'])
  await started(1)
  // Lets the newest helper run for `ms` on the fake clock, then makes it exit with code 1.
  const liveFor = (ms: number) => {
    vi.advanceTimersByTime(ms)
    helpers.at(-1)!.emit('exit', 1, null)
  }
  // A life of 9 seconds counts as early and brings a restart one second later with the same
  // arguments. The 10 seconds further down don't, and a whole minute then passes without a third
  // helper.
  liveFor(9000)
  vi.advanceTimersByTime(1000)
  await started(2)
  expect(helpers[1]!.command.slice(1)).toEqual(['--bridge-stdio'])
  liveFor(10_000)
  vi.advanceTimersByTime(60_000)
  await idle()
  expect(helpers).toHaveLength(2)

  restartWindowsHelper([])
  await started(3)
  for (const restart of [1, 2, 3]) {
    liveFor(1)
    vi.advanceTimersByTime(restart * 1000)
    await started(3 + restart)
  }
  liveFor(1)
  expect(log.at(-1)).toBe('overlay restart limit reached')
})

it('kills old Windows helpers, and ignores their late exits', async () => {
  useTools({
    tasklist: `echo 'INFO: nothing'; echo '"NalvoBriskoHelper.exe","1,234","Console"'; echo '"x","PID"'`,
  })
  const { restartWindowsHelper, killWindowsHelpers } = createWindowsHelper(options('win32'))
  restartWindowsHelper([])
  await started(1)
  // The listing shows the process id as "1,234", so the separator has to be dropped before the id
  // reaches `taskkill`.
  expect(tools.calls()).toContain('taskkill /PID 1234 /F')
  restartWindowsHelper([])
  await started(2)
  expect(helpers[0]!.killed).toBe(true)
  // The replaced helper's exit arrives when its successor is already running. It must not be taken
  // for a crash of the current one.
  helpers[0]!.emit('exit', null, 'SIGTERM')
  expect(reportError).not.toHaveBeenCalled()

  // This exit would normally schedule a restart. Killing the helpers right after it has to cancel
  // that.
  helpers[1]!.emit('exit', 1, null)
  killWindowsHelpers()
  vi.advanceTimersByTime(60_000)
  await idle()
  expect(helpers).toHaveLength(2)
})

it.each(['acknowledged', 'never taken'])('restarts the helper once a start command is %s', (end) => {
  const calls: string[] = []
  const deferred = createDeferredRestart({
    killWindowsHelpers: () => calls.push('kill'),
    restartWindowsHelper: (args) => calls.push(`restart ${args.join()}`),
    sendScribeCommand: (word, source) => calls.push(`${word} ${source}`),
    writeOverlayLog: () => {},
  })
  deferred.startRecordingAfterHelperRestart('link')
  expect(deferred.isHelperRestartDeferred()).toBe(true)
  if (end === 'acknowledged') deferred.completeDeferredHelperRestart()
  vi.advanceTimersByTime(10_000)
  // The exact list covers both cases: without an acknowledgement the restart still comes within
  // ten seconds, and with one it isn't repeated when the clock moves on.
  expect(calls).toEqual(['kill', 'start link', 'restart --bridge-stdio'])
  expect(deferred.isHelperRestartDeferred()).toBe(false)
})
