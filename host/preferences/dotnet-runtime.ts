/*
 * Answers pages that ask whether the .NET desktop runtime is installed. On Windows it runs the
 * dotnet command, searches its list of runtimes and caches the outcome; elsewhere it reports the
 * runtime as available without checking.
 */
import { spawnSync } from 'node:child_process'
import { errorText } from '../../common/error-text.ts'
import type { HostChannels } from '../bridge/channels.ts'
import type { DotnetRuntimeStatus } from '../bridge/contract.ts'
import type { HostEnvironment } from '../environment.ts'

const requiredMajorVersion = 10

/** Reports whether the runtime that the Windows helper needs is installed. The check blocks, so it runs once. */
export function registerDotnetRuntime(channels: HostChannels, environment: HostEnvironment): void {
  let lastResult: DotnetRuntimeStatus | null = null
  channels.handle('system:getDotnetRuntimeStatus', (_page, options) => {
    if (environment.platform !== 'win32') return notNeeded(environment)
    // A negative result is cached too, so after an installation the page has to pass refresh to
    // see the change.
    if (!lastResult || options?.refresh === true) lastResult = checkDotnetRuntime(environment)
    return lastResult
  })
}

function notNeeded({ settings }: HostEnvironment): DotnetRuntimeStatus {
  return {
    isAvailable: true,
    installUrl: settings.dotnetRuntimePage,
    requiredMajorVersion,
    checkedAtIso: new Date().toISOString(),
    detectedRuntimeVersion: null,
    message: null,
  }
}

export function checkDotnetRuntime({ settings }: HostEnvironment): DotnetRuntimeStatus {
  const checkedAtIso = new Date().toISOString()
  // Availability follows from the version alone: null means not available, and the message then
  // says why.
  const result = (detectedRuntimeVersion: string | null, message: string | null): DotnetRuntimeStatus => ({
    isAvailable: detectedRuntimeVersion !== null,
    installUrl: settings.dotnetInstallerPage,
    requiredMajorVersion,
    checkedAtIso,
    detectedRuntimeVersion,
    message,
  })
  try {
    const { stdout, stderr, error } = spawnSync('dotnet', ['--list-runtimes'], {
      encoding: 'utf8',
      timeout: 5000,
      windowsHide: true,
    })
    // If dotnet can't be started, spawnSync doesn't throw but returns an error and null output,
    // hence the fallback to an empty string.
    const version = findDesktopRuntime(stdout ?? '')
    // A version that was found counts even if the command also reported an error.
    if (version) return result(version, null)
    if (error) return result(null, error.message)
    return result(
      null,
      stderr.trim() || `Required .NET runtime (major ${requiredMajorVersion}+) was not found.`,
    )
  } catch (error) {
    return result(null, errorText(error))
  }
}

function findDesktopRuntime(list: string): string | null {
  const versions = list.matchAll(/^\s*Microsoft\.WindowsDesktop\.App\s+(\d+)\.(\d+\.\d+)/gim)
  // Majors are compared as numbers, and the first match in list order wins: with 8.0.11 before
  // 10.0.1, the first is skipped and "10.0.1" is returned.
  for (const [, major, rest] of versions) if (Number(major) >= requiredMajorVersion) return `${major}.${rest}`
  return null
}
