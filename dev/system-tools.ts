// The programs outside npm that dev/shell and the end-to-end tests need: where they are, and how to get them.
import { execFileSync } from 'node:child_process'
import { existsSync, readdirSync } from 'node:fs'
import { posix, win32 } from 'node:path'

export interface Machine {
  platform: NodeJS.Platform
  env: NodeJS.ProcessEnv
  isRoot: boolean
  exists: (path: string) => boolean
}

export const thisMachine: Machine = {
  platform: process.platform,
  env: process.env,
  isRoot: process.getuid?.() === 0,
  exists: existsSync,
}

/** Only Linux names its display in the environment. */
export const hasDisplay = ({ platform, env } = thisMachine) => platform !== 'linux' || !!env['DISPLAY']

/** False on a machine without a sound device, such as a virtual machine. */
export const hasMicrophone = ({ platform, exists } = thisMachine) =>
  platform !== 'linux' || exists('/dev/snd')

export function findOnPath(program: string, { platform, env, exists } = thisMachine): string | undefined {
  const [paths, file] = platform === 'win32' ? [win32, `${program}.exe`] : [posix, program]
  const folders = (env['PATH'] ?? '').split(paths.delimiter).filter(Boolean)
  return folders.map((folder) => paths.join(folder, file)).find(exists)
}

/** Chromium, Chrome or Edge. */
export function findChromium(machine = thisMachine): string | undefined {
  const names = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'microsoft-edge']
  return (
    machine.env['CHROMIUM'] ||
    (names.map((name) => findOnPath(name, machine)).find(Boolean) ??
      usualPlaces(machine).find(machine.exists))
  )
}

function usualPlaces({ platform, env }: Machine): string[] {
  if (platform === 'darwin')
    return ['Chromium', 'Google Chrome', 'Microsoft Edge'].flatMap((name) =>
      ['', env['HOME'] ?? ''].map((base) => `${base}/Applications/${name}.app/Contents/MacOS/${name}`),
    )
  if (platform !== 'win32') return []
  const bases = ['PROGRAMFILES', 'PROGRAMFILES(X86)', 'LOCALAPPDATA'].flatMap((name) => env[name] ?? [])
  return [
    'Chromium/Application/chrome.exe',
    'Google/Chrome/Application/chrome.exe',
    'Microsoft/Edge/Application/msedge.exe',
  ].flatMap((program) => bases.map((base) => win32.join(base, program)))
}

const notoFolder = '/usr/share/fonts/truetype/noto'

const tools = {
  chromium: {
    isThere: (machine: Machine) => !!findChromium(machine),
    debianPackage: 'chromium',
    advice: {
      darwin: 'Install Google Chrome or Microsoft Edge',
      win32: 'Install Microsoft Edge or Google Chrome',
    },
  },
  /** macOS and Windows ship Devanagari fonts. Only Debian's font folder is known, so only Debian is checked. */
  fonts: {
    isThere: (machine: Machine) =>
      !findOnPath('apt-get', machine) ||
      (machine.exists(notoFolder) &&
        readdirSync(notoFolder).some((file) => file.startsWith('NotoSansDevanagari'))),
    debianPackage: 'fonts-noto-core',
    advice: {},
  },
  /** Synthesises speech for tests, and for machines without a sound device. */
  speech: {
    isThere: (machine: Machine) => !!findOnPath('espeak-ng', machine),
    debianPackage: 'espeak-ng',
    advice: { darwin: 'Run: brew install espeak-ng', win32: 'Install eSpeak NG and add its folder to PATH' },
  },
  /** Encodes the onboarding clip. */
  video: {
    isThere: (machine: Machine) => !!findOnPath('ffmpeg', machine),
    debianPackage: 'ffmpeg',
    advice: { darwin: 'Run: brew install ffmpeg', win32: 'Install FFmpeg and add its folder to PATH' },
  },
}

type SystemTool = keyof typeof tools

export function installAdvice(tool: SystemTool, machine = thisMachine): string {
  const { debianPackage, advice } = tools[tool]
  const onLinux = findOnPath('apt-get', machine)
    ? `Run: sudo apt-get install ${debianPackage}`
    : `Install ${debianPackage} with your system's package manager`
  const own = (advice as Partial<Record<string, string>>)[machine.platform] ?? onLinux
  return tool === 'chromium' ? `${own}, or set CHROMIUM to the browser's path` : own
}

/**
 * Installs missing tools if that needs no prompt (as root on Debian). Otherwise prints how to install them, and exits.
 */
export function requireSystemTools(wanted: SystemTool[]): void {
  const missing = wanted.filter((tool) => !tools[tool].isThere(thisMachine))
  if (!missing.length) return
  const packages = missing.map((tool) => tools[tool].debianPackage)
  if (!thisMachine.isRoot || !findOnPath('apt-get')) {
    for (const tool of missing)
      console.error(`${tools[tool].debianPackage} is missing. ${installAdvice(tool)}`)
    process.exit(1)
  }
  console.log(`Installing ${packages.join(', ')}…`)
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
  for (const args of [
    ['update', '-q'],
    ['install', '-y', '-q', ...packages],
  ])
    execFileSync('apt-get', args, { env, stdio: ['ignore', 'ignore', 'inherit'] })
}
