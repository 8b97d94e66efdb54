// What a fresh machine lacks: the project's packages, and the system's that development needs. Plain Node, since it
// runs before anything is installed.
import { spawnSync } from 'node:child_process'
import { existsSync, readdirSync, statSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { fileURLToPath } from 'node:url'

const root = fileURLToPath(new URL('..', import.meta.url))

const onPath = (program) =>
  (process.env.PATH ?? '').split(delimiter).some((folder) => existsSync(join(folder, program)))
const isLinux = process.platform === 'linux'
const hasFont = (name) =>
  !isLinux ||
  (existsSync('/usr/share/fonts/truetype/noto') &&
    readdirSync('/usr/share/fonts/truetype/noto').some((file) => file.startsWith(name)))

/** Debian's packages by name, each with the sign that it's there. */
const systemPackages = [
  { name: 'chromium', there: () => !!process.env.CHROMIUM || onPath('chromium') },
  { name: 'fonts-noto-core', there: () => hasFont('NotoSansDevanagari') },
]
/** Speaks where no one can: in tests, and on a machine without a sound device. */
const speechPackages = [{ name: 'espeak-ng', there: () => onPath('espeak-ng') }]

function run(program, args, options = {}) {
  const { status, error } = spawnSync(program, args, { cwd: root, stdio: 'inherit', ...options })
  if (error) throw error
  if (status !== 0) throw new Error(`${program} ${args.join(' ')} ended with status ${status}`)
}

function installDependencies() {
  const installed = join(root, 'node_modules/.package-lock.json')
  if (
    existsSync(installed) &&
    statSync(installed).mtimeMs >= statSync(join(root, 'package-lock.json')).mtimeMs
  )
    return
  console.log('Installing the packages of the project…')
  run('npm', ['ci', '--no-audit', '--no-fund', '--loglevel=error'])
}

function installSystemPackages(packages) {
  const missing = packages.filter((p) => !p.there()).map((p) => p.name)
  if (!missing.length) return
  if (!onPath('apt-get') || process.getuid?.() !== 0) {
    console.log(`Please install what is missing on this machine: ${missing.join(' ')}`)
    console.log('On Debian and its relatives: sudo apt-get install ' + missing.join(' '))
    process.exit(1)
  }
  console.log(`Installing ${missing.join(', ')}…`)
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
  run('apt-get', ['update', '-q'], { env, stdio: ['ignore', 'ignore', 'inherit'] })
  run('apt-get', ['install', '-y', '-q', ...missing], { env, stdio: ['ignore', 'ignore', 'inherit'] })
}

/** A machine without any sound device, such as a virtual one, can't hear its user. */
export const hasMicrophone = () => !isLinux || existsSync('/dev/snd')

export function prepare({ forTests = false } = {}) {
  const needsSpeech = forTests || !hasMicrophone()
  installSystemPackages(needsSpeech ? [...systemPackages, ...speechPackages] : systemPackages)
  installDependencies()
}
