import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { HostEnvironment } from '../environment.ts'

export const macBundle = 'NalvoCareDesktopHelper.app'
export const windowsImage = 'NalvoBriskoHelper.exe'
/** The helper's path within the resources folder of a packaged build. */
export const macHelperResource = `native/mac/${macBundle}`
export const windowsHelperResource = 'native/windows/NalvoBriskoHelper'

export function macHelperCandidates({ folders }: HostEnvironment): string[] {
  const built = join('mac/build/Release', macBundle)
  return [
    join(folders.resources, macHelperResource),
    join(folders.resources, macBundle),
    join(folders.app, built),
    join(process.cwd(), built),
  ]
}

export function findMacHelperBundle(environment: HostEnvironment): string | null {
  return macHelperCandidates(environment).find((path) => existsSync(path)) ?? null
}

export const macHelperExecutable = (bundle: string) => join(bundle, 'Contents/MacOS/NalvoCareDesktopHelper')

/** The helper's executable, or the first candidate path if none exists. */
export function resolveWindowsHelperPath({ packaged, arch, folders }: HostEnvironment): string {
  const built = join(folders.app, 'windows/NalvoBriskoHelper/NalvoBriskoHelper/bin/Debug/net10.0-windows')
  const architectures = arch === 'arm64' ? ['win-arm64', 'win-x64'] : ['win-x64', 'win-arm64']
  const candidates = packaged
    ? [windowsHelperResource, 'net10.0-windows', 'NalvoBriskoHelper'].map((folder) =>
        join(folders.resources, folder, windowsImage),
      )
    : [...architectures, '.'].map((folder) => join(built, folder, windowsImage))
  return candidates.find((path) => existsSync(path)) ?? candidates[0]!
}
