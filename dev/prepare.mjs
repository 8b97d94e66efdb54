// Installs the project's packages when they are missing or stale. Plain Node, since it runs before anything is
// installed; afterwards the calling script can import TypeScript.
import { execSync } from 'node:child_process'
import { existsSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'

const root = fileURLToPath(new URL('..', import.meta.url))

function installDependencies() {
  const installed = join(root, 'node_modules/.package-lock.json')
  if (
    existsSync(installed) &&
    statSync(installed).mtimeMs >= statSync(join(root, 'package-lock.json')).mtimeMs
  )
    return
  console.log('Installing the packages of the project…')
  // Through a shell, since npm is a .cmd file on Windows
  execSync('npm ci --no-audit --no-fund --loglevel=error', { cwd: root, stdio: 'inherit' })
}

/** `forTests` also requires the system tools that end-to-end tests and benchmarks need. */
export async function prepare({ forTests = false } = {}) {
  installDependencies()
  const { register } = await import('tsx/esm/api')
  register()
  if (!forTests) return
  const { requireSystemTools } = await import('./system-tools.ts')
  requireSystemTools(['chromium', 'fonts', 'speech'])
}
