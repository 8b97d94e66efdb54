/*
 * Turns the command line into a packaging run. The arguments select editions and a settings file,
 * the settings are read and checked, and the release is then built into out/package. Warnings are
 * worked out before the build, so a missing native helper stops the run early. Expected failures
 * end as a short message, anything else is rethrown.
 */
import { resolve } from 'node:path'
import { parseArgs } from 'node:util'
import { errorText } from '../../common/error-text.ts'
import { editions, type Edition } from './builder-config.ts'
import { packageRelease, releaseWarnings } from './package-release.ts'
import { PackagingError, readReleaseSettings } from './release-settings.ts'

const usage = 'Usage: npm run package -- [--mac] [--win] [--dir] [--settings FILE]'

function readArguments(): { settingsFile: string; chosen: Edition[] } {
  const flag = { type: 'boolean' } as const
  const options = {
    mac: flag,
    win: flag,
    dir: flag,
    settings: { type: 'string', default: 'release.json' },
  } as const
  let values
  try {
    values = parseArgs({ options }).values
  } catch (error) {
    throw new PackagingError(`${errorText(error)}\n${usage}`)
  }
  const { mac, win, dir, settings } = values
  // With neither --mac nor --win, the current system decides. On Linux both flags are then false,
  // and the empty selection is reported below.
  const wanted =
    mac || win ? { mac, win } : { mac: process.platform === 'darwin', win: process.platform === 'win32' }
  const chosen = editions
    .filter(({ system }) => wanted[system])
    .map((edition) => (dir ? { ...edition, targets: ['dir'] } : edition))
  if (!chosen.length)
    throw new PackagingError(`Packages are made for macOS and Windows: say which.\n${usage}`)
  if (wanted.mac && process.platform !== 'darwin')
    throw new PackagingError('The macOS packages can only be made on a Mac.')
  return { settingsFile: resolve(settings), chosen }
}

try {
  const { settingsFile, chosen } = readArguments()
  const release = readReleaseSettings(settingsFile)
  const warnings = releaseWarnings(release, chosen)
  const output = resolve('out/package')
  try {
    await packageRelease({ release, editions: chosen, output })
    console.log(`\nThe packages are in ${output}`)
  } finally {
    // Printed last, so that the builder's output doesn't bury them
    for (const warning of warnings) console.warn(`\nWarning: ${warning}`)
  }
} catch (error) {
  if (error instanceof PackagingError) console.error(error.message)
  else if (error instanceof Error && error.name === 'RequestError')
    console.error(`\nPackaging downloads Electron and the installers' tools, which failed: ${error.message}`)
  else throw error
  // Setting the code instead of calling exit lets pending output be written first.
  process.exitCode = 1
}
