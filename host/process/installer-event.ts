import type { HostEnvironment } from '../environment.ts'

/** The Windows installer briefly launches the app on install, update and uninstall. */
export function isInstallerLaunch({ platform, argv }: HostEnvironment): boolean {
  return (
    platform === 'win32' &&
    argv.some((argument) => /^--squirrel-(install|updated|uninstall|obsolete)$/.test(argument))
  )
}
