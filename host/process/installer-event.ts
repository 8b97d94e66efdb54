import type { HostEnvironment } from '../environment.ts'

/** The Windows installer starts the program for a moment when it installs, updates or removes it. */
export function servesInstallerEvent({ platform, argv }: HostEnvironment): boolean {
  return (
    platform === 'win32' &&
    argv.some((argument) => /^--squirrel-(install|updated|uninstall|obsolete)$/.test(argument))
  )
}
