// Decides what `npm start` runs the host on: Electron if its binary is available, otherwise dev/shell.
import { spawnSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import { hasDisplay, thisMachine } from './system-tools.ts'

export interface Runtime {
  kind: 'electron' | 'shell'
  /** One line that says which runtime it is, and why. */
  announcement: string
  /** To be run in the project's folder. */
  command: [program: string, ...args: string[]]
}

export function chooseRuntime(
  root: string,
  { machine = thisMachine, installLimitMs = 300_000 } = {},
): Runtime {
  const shell = (reason: string): Runtime => ({
    kind: 'shell',
    announcement: `Starting on dev/shell (Chromium in place of Electron): ${reason}.`,
    command: [process.execPath, '--import', 'tsx', 'dev/shell/launch.mjs', 'out/host/main.js'],
  })
  if (!hasDisplay(machine)) return shell('there is no display, so no window is shown')
  if (machine.isRoot) return shell("Electron's sandbox doesn't run as root")
  const binary = findElectron(root) ?? installElectron(root, installLimitMs)
  if (!binary) return shell("Electron's binary could not be downloaded")
  // With the bundle's path instead of ".", Electron would treat out/host as the application folder
  return { kind: 'electron', announcement: 'Starting on Electron.', command: [binary, '.'] }
}

const requireIn = (root: string) => createRequire(join(root, 'package.json'))

/** Outside Electron the package exports its binary's path, and throws when none was ever installed. */
function findElectron(root: string): string | null {
  try {
    const path = requireIn(root)('electron') as string
    return existsSync(path) ? path : null
  } catch {
    return null
  }
}

/** The installer can exit with 0 without unpacking anything, so check for the binary itself. */
function installElectron(root: string, timeout: number): string | null {
  console.log("Downloading Electron's binary…")
  const installer = requireIn(root).resolve('electron/install.js')
  spawnSync(process.execPath, [installer], { timeout, killSignal: 'SIGKILL', stdio: 'ignore' })
  return findElectron(root)
}
