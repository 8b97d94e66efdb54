/** The services that the host talks to. A release takes them from its settings file: see docs/CONFIGURATION.md. */
export interface ServiceSettings {
  /** Base URL of the sign-in service. */
  issuer: string
  /** Base URL of the main API host. */
  apiHost: string
  /** Requests to this domain and its subdomains carry the doctor's token. */
  makerDomain: string
  /** Base URL of the update feed. */
  updatesBaseUrl: string
  /** Where crash reports go; none are sent without it. */
  crashReportDsn: string
  /** Required for push messages on Windows. */
  firebase: FirebaseSettings | null
  /** Must match the id of the packaged app. */
  bundleIdentifier: string
  /** The product's public web site. */
  productSite: string
  /** Download pages of the .NET runtime that the Windows helper needs: the Windows installer, and the general page. */
  dotnetInstallerPage: string
  dotnetRuntimePage: string
}

export interface FirebaseSettings {
  projectId: string
  appId: string
  apiKey: string
  senderId: string
}

/** Links with this scheme open the app. */
export const urlScheme = 'nalvodoc'

/** Defaults for settings that a release's settings file omits. */
export const defaultSettings: ServiceSettings = {
  issuer: 'https://auth.nalvoscribe.invalid',
  apiHost: 'https://api.nalvoscribe.invalid',
  makerDomain: 'nalvoscribe.invalid',
  updatesBaseUrl: 'https://updates.nalvoscribe.invalid/nalvoscribe',
  crashReportDsn: '',
  firebase: { projectId: '', appId: '', apiKey: '', senderId: '' },
  bundleIdentifier: 'invalid.nalvoscribe.desktop',
  productSite: 'https://www.nalvoscribe.invalid',
  dotnetInstallerPage:
    'https://dotnet.microsoft.com/download/dotnet/thank-you/runtime-desktop-10.0.5-windows-x64-installer',
  dotnetRuntimePage: 'https://dotnet.microsoft.com/download/dotnet/10.0/runtime',
}

/** JSON, defined by dev/build.mjs for a release. The bundler then drops the development URLs below. */
declare const RELEASE_SETTINGS: string | undefined

export const builtInSettings: ServiceSettings =
  typeof RELEASE_SETTINGS === 'string'
    ? (JSON.parse(RELEASE_SETTINGS) as ServiceSettings)
    : {
        ...defaultSettings,
        issuer: 'http://localhost:4810',
        apiHost: 'http://localhost:4810',
        makerDomain: 'localhost',
        updatesBaseUrl: 'http://localhost:4810/nalvoscribe',
      }
