// The electron-builder configuration for a built release.
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { Configuration } from 'electron-builder'
import {
  macBundle,
  macHelperResource,
  windowsHelperResource,
  windowsImage,
} from '../../host/native/helper-files.ts'
import { urlScheme } from '../../host/settings.ts'
import { PackagingError, type ReleaseSettings } from './release-settings.ts'

export type System = 'mac' | 'win'

export interface Edition {
  system: System
  arch: 'x64' | 'arm64' | 'universal'
  /** The update feed's folder for this edition: see host/updates/feed.ts. */
  feed: 'latest' | 'latest-universal'
  targets: string[]
}

/** Updates on macOS are installed from the zip. */
export const editions: Edition[] = [
  { system: 'mac', arch: 'arm64', feed: 'latest', targets: ['dmg', 'zip'] },
  { system: 'mac', arch: 'universal', feed: 'latest-universal', targets: ['dmg', 'zip'] },
  { system: 'win', arch: 'x64', feed: 'latest', targets: ['nsis'] },
]

const helpers = {
  mac: { key: 'macHelper', to: macHelperResource, holds: 'Contents/MacOS', is: macBundle },
  win: {
    key: 'windowsHelper',
    to: windowsHelperResource,
    holds: windowsImage,
    is: `the folder of ${windowsImage}`,
  },
} as const

/** The native helper as an extra resource. It is built elsewhere, and the program works without it. */
export function findHelper(system: System, { packaging }: ReleaseSettings) {
  const { key, to, holds, is } = helpers[system]
  const from = packaging[key]
  if (!from) {
    const warning = `No native helper is packaged, so there will be no floating recording pill. Set packaging.${key} to ${is}.`
    return { resources: [], warning }
  }
  if (!existsSync(join(from, holds)))
    throw new PackagingError(`packaging.${key} must name ${is}, but ${join(from, holds)} doesn't exist.`)
  return { resources: [{ from, to }], warning: null }
}

export const macEntitlements = 'build/entitlements.mac.plist'

export function builderConfig(
  { system, feed }: Edition,
  release: ReleaseSettings,
  folders: { built: string; output: string },
  /** The entitlements of the program itself, where they differ from those of its child processes. */
  entitlements = macEntitlements,
): Configuration {
  const { host, packaging } = release
  const sqlite = 'node_modules/@photostructure/sqlite'
  return {
    appId: host.bundleIdentifier,
    artifactName: '${productName}-${version}-${arch}.${ext}',
    directories: { output: join(folders.output, feed), buildResources: 'build' },
    files: [
      'package.json',
      { from: folders.built, to: '.' },
      `!${sqlite}/{src,scripts}`,
      `!${sqlite}/prebuilds/{linux,${system === 'mac' ? 'win32' : 'darwin'}}-*`,
      // The crash reporter's build plugins pull in a parser with a binary for this machine only; it is never loaded.
      '!node_modules/@oxc-parser',
      '!**/*.map',
    ],
    // SQLite's prebuilt binaries use Node-API, so they need no rebuild; but they can't be loaded from an archive.
    npmRebuild: false,
    asarUnpack: [`${sqlite}/prebuilds/**`],
    extraResources: findHelper(system, release).resources,
    // Otherwise any program could run its own code as this one, with its microphone permission and its stored tokens.
    electronFuses: {
      runAsNode: false,
      enableNodeOptionsEnvironmentVariable: false,
      enableNodeCliInspectArguments: false,
      // The change breaks Electron's own signature, and Apple silicon starts nothing without a valid one.
      resetAdHocDarwinSignature: system === 'mac' && process.platform === 'darwin',
    },
    // For macOS; on Windows the program registers the scheme when it starts.
    protocols: [{ name: 'NalvoScribe', schemes: [urlScheme] }],
    publish: { provider: 'generic', url: `${host.updatesBaseUrl}/${feed}/` },
    mac: {
      icon: 'build/icon.icns',
      category: 'public.app-category.medical',
      // The app's child processes need the microphone too.
      entitlements,
      entitlementsInherit: macEntitlements,
      ...(packaging.macPushProfile && { provisioningProfile: packaging.macPushProfile }),
      extendInfo: {
        NSMicrophoneUsageDescription: 'NalvoScribe records the consultation to write your clinical notes.',
        NSAudioCaptureUsageDescription:
          'NalvoScribe records this computer’s audio, so that a video consultation is transcribed with both voices.',
      },
      // Tells the universal merge that these files are identical in both architectures.
      x64ArchFiles: 'Contents/Resources/{app.asar.unpacked,native}/**',
    },
    win: {
      icon: 'build/icon.ico',
      // The updater only installs updates signed by this publisher.
      ...(packaging.publisherName && { signtoolOptions: { publisherName: packaging.publisherName } }),
    },
  }
}
