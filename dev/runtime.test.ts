/*
 * Checks which runtime `npm start` would choose, and how a browser is found, without a real
 * Electron or a real download. A fake machine supplies the platform, environment and existing
 * files, while a temporary project holds a fake "electron" package whose installer is a line of
 * script. The tests then compare the chosen runtime with whether that installer ran.
 */
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { chooseRuntime } from './runtime.ts'
import { findChromium, installAdvice, type Machine } from './system-tools.ts'

/**
 * Only the listed paths exist on this machine, so the result doesn't depend on what is installed
 * where the tests run.
 */
const machine = (platform: NodeJS.Platform, env = {}, files: string[] = []): Machine => ({
  platform,
  env,
  isRoot: false,
  exists: (path) => files.includes(path),
})

/**
 * A project whose "electron" package exports its binary's path once path.txt exists, and installs it with `installer`.
 */
function project(installer: string, files: string[] = []) {
  const root = mkdtempSync(join(tmpdir(), 'runtime-'))
  onTestFinished(() => rmSync(root, { recursive: true }))
  const folder = join(root, 'node_modules/electron')
  mkdirSync(folder, { recursive: true })
  const prelude = `const fs = require('fs'), at = (name) => require('path').join(__dirname, name);`
  // statSync throws while path.txt is missing, which makes `require` fail as for a package without
  // a binary. The path is exported even when the binary itself is absent.
  writeFileSync(
    join(folder, 'index.js'),
    `${prelude} fs.statSync(at('path.txt')); module.exports = at('binary')`,
  )
  // The "ran" marker is written before the installer's own code, so an installer that fails or
  // hangs still counts as having run.
  writeFileSync(
    join(folder, 'install.js'),
    `${prelude} const write = (name) => fs.writeFileSync(at(name), ''); write('ran'); ${installer}`,
  )
  for (const name of files) writeFileSync(join(folder, name), '')
  return { root, installerRan: () => existsSync(join(folder, 'ran')) }
}

const unpacks = `write('path.txt'); write('binary')`

// In the third row path.txt names a deleted binary, so loading the package succeeds and only the
// check of the file leads to a download. The last row shows that the installer's exit code doesn't
// matter once the binary exists.
it.each([
  ['is installed', '', ['path.txt', 'binary'], false],
  ['can be downloaded', unpacks, [], true],
  ['was deleted, and can be downloaded', unpacks, ['path.txt'], true],
  ['is unpacked by an installer that then fails', `${unpacks}; process.exit(1)`, [], true],
])('starts Electron with "." when its binary %s', (_what, installer, files, installs) => {
  const { root, installerRan } = project(installer, files)
  const { kind, command } = chooseRuntime(root, { machine: machine('win32') })
  expect([kind, ...command]).toEqual(['electron', expect.stringMatching(/binary$/), '.'])
  expect(installerRan()).toBe(installs)
})

it.each([
  ['exits with 0 having unpacked nothing', ''],
  ['never ends', 'setInterval(() => {}, 1000)'],
])('falls back to dev/shell when the installer %s', (_what, installer) => {
  // The short limit kills the endless installer after half a second instead of the default five
  // minutes.
  const runtime = chooseRuntime(project(installer).root, { machine: machine('darwin'), installLimitMs: 500 })
  expect([runtime.kind, runtime.announcement]).toEqual([
    'shell',
    expect.stringContaining('could not be downloaded'),
  ])
})

// This installer would succeed, so the untouched marker proves that the choice is made before any
// download. The second row sets DISPLAY to get past the display check and reach the one for root.
it.each([
  ['no display', machine('linux')],
  ['as root', { ...machine('linux', { DISPLAY: ':0' }), isRoot: true }],
])('uses dev/shell without a download: %s', (reason, given) => {
  const { root, installerRan } = project(unpacks)
  const { kind, announcement } = chooseRuntime(root, { machine: given })
  expect([kind, announcement, installerRan()]).toEqual(['shell', expect.stringContaining(reason), false])
})

// PATH is split and joined by the rules of the given platform, not of the one running the tests:
// ":" and "/" on Linux, ";" and "\" on Windows.
it.each([
  ['linux', { PATH: '/bin:/opt/bin' }, '/opt/bin/google-chrome', 'package manager'],
  ['darwin', {}, '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome', 'Google Chrome'],
  ['win32', { PATH: 'C:\\a;D:\\b' }, 'D:\\b\\chromium.exe', 'Microsoft Edge'],
  [
    'win32',
    { 'PROGRAMFILES(X86)': 'C:\\P' },
    'C:\\P\\Microsoft\\Edge\\Application\\msedge.exe',
    'Microsoft Edge',
  ],
] as const)(
  'finds a browser on %s with %j, or explains how to install one',
  (platform, env, path, advice) => {
    expect(findChromium(machine(platform, env, [path]))).toBe(path)
    expect(findChromium(machine(platform, env))).toBeUndefined()
    expect(installAdvice('chromium', machine(platform, env))).toContain(advice)
  },
)
