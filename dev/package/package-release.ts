/*
 * Builds the host and the web application once, then packages that build for each chosen edition.
 * The release settings reach the build script through its environment, and electron-builder
 * through the configuration of each edition. The intermediate files live in a "built" folder
 * inside the output folder, which is cleared before the build and removed after the last edition.
 * Callers ask for the warnings separately, before packaging.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { build, type Configuration } from 'electron-builder'
import { builderConfig, findHelper, macEntitlements, type Edition } from './builder-config.ts'
import { addPushEntitlements } from './push-entitlements.ts'
import type { ReleaseSettings } from './release-settings.ts'

const root = resolve(import.meta.dirname, '../..')

/** Warnings about what the package will lack. Throws if a configured native helper doesn't exist. */
export function releaseWarnings(release: ReleaseSettings, editions: Edition[]): string[] {
  const systems = new Set(editions.map(({ system }) => system))
  // Editions can share a system, so the set makes each helper be looked up, and warned about,
  // once. `?? []` drops the systems without a warning.
  const warnings = [...systems].flatMap((system) => findHelper(system, release).warning ?? [])
  if (systems.has('win') && !release.packaging.publisherName)
    warnings.push(
      'packaging.publisherName is empty. Unless a signing certificate supplies it, the installed program will not check who signed an update.',
    )
  if (systems.has('mac') && !release.packaging.macPushProfile)
    warnings.push('packaging.macPushProfile is empty, so there will be no push messages on macOS.')
  if (release.placeholders.length)
    warnings.push(
      [
        'These settings still hold a ".invalid" placeholder, so the program cannot reach them:',
        ...release.placeholders,
      ].join('\n  '),
    )
  return warnings
}

/** Builds both programs in production mode and packages them into `output`, one folder for each update feed. */
export async function packageRelease(options: {
  release: ReleaseSettings
  editions: Edition[]
  output: string
  /** Lets a test package without Electron's binary. */
  adjust?: (config: Configuration) => Configuration
}): Promise<void> {
  const { release, editions, output, adjust = (config) => config } = options
  const built = join(output, 'built')
  const forMac = editions.some(({ system }) => system === 'mac')
  const entitlements = forMac ? writeMacEntitlements(release, output) : macEntitlements
  // A run that failed while packaging leaves this folder behind, so it is emptied first. The
  // entitlements file just written lies beside it and survives.
  rmSync(built, { recursive: true, force: true })
  // A non-zero exit throws here, so nothing is packaged from a failed build. The release's
  // variables come after process.env and win over variables of the same name in the caller's
  // shell.
  execFileSync(process.execPath, ['dev/build.mjs', '--release', built], {
    cwd: root,
    stdio: 'inherit',
    env: { ...process.env, ...release.webVariables, RELEASE_SETTINGS: JSON.stringify(release.host) },
  })
  // One edition is finished before the next starts. A target "dir" with the arch "x64" would be
  // passed as "dir:x64".
  for (const edition of editions)
    await build({
      projectDir: root,
      [edition.system]: edition.targets.map((target) => `${target}:${edition.arch}`),
      config: adjust(builderConfig(edition, release, { built, output }, entitlements)),
      publish: 'never',
    })
  rmSync(built, { recursive: true })
}

function writeMacEntitlements({ host, packaging }: ReleaseSettings, output: string): string {
  // Without a push profile the project's own entitlements file is used as it is, and nothing is
  // written.
  if (!packaging.macPushProfile) return macEntitlements
  const content = addPushEntitlements({
    entitlements: join(root, macEntitlements),
    profile: packaging.macPushProfile,
    bundleIdentifier: host.bundleIdentifier,
  })
  mkdirSync(output, { recursive: true })
  const file = join(output, 'entitlements.mac.plist')
  writeFileSync(file, content)
  return file
}
