/** Stand-ins that unit tests of the host's modules share. */
import type { Reporting } from './contracts.ts'
import type { HostEnvironment, HostSettings } from './environment.ts'

export function testEnvironment(
  settings: Partial<HostSettings> = {},
  rest: Partial<Omit<HostEnvironment, 'settings'>> = {},
): HostEnvironment {
  return {
    platform: 'win32',
    arch: 'x64',
    packaged: true,
    version: '1.2.3',
    argv: [],
    folders: { app: '/nowhere/app', resources: '/nowhere/resources', userData: '/nowhere/data' },
    settings: {
      issuer: 'https://auth.maker.test',
      apiHost: 'https://api.maker.test',
      makerDomain: 'maker.test',
      updatesBaseUrl: '',
      crashReportDsn: '',
      productSite: 'https://maker.test',
      dotnetInstallerPage: 'https://runtime.test/installer',
      dotnetRuntimePage: 'https://runtime.test',
      remoteDebuggingPort: null,
      ...settings,
    },
    ...rest,
  }
}

export const silentReporting: Reporting = {
  reportError() {},
  reportEvent() {},
  recordBreadcrumb() {},
  setReportSessionId() {},
  clearReportSessionId() {},
  setReportUser() {},
  clearReportUser() {},
}
