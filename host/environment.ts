import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { app } from 'electron'

export type Platform = 'win32' | 'darwin' | 'linux'

/**
 * What the host knows about where it runs. It is read once, in main.ts, and given to every module; no module asks
 * the operating system itself, so a test can drive each platform's branch.
 */
export interface HostEnvironment {
  platform: Platform
  arch: string
  packaged: boolean
  version: string
  argv: readonly string[]
  folders: {
    /** Holds the program's own files. */
    app: string
    /** Holds what a packaged build ships beside the program. */
    resources: string
    /** Holds the doctor's settings, logs and local audio. */
    userData: string
  }
  settings: HostSettings
}

export interface HostSettings {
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
  /** Push messages reach a Windows installation only with these. */
  firebase: FirebaseSettings | null
  /** The packaging gives the program the same one. */
  bundleIdentifier: string
  /** The product's public web site. */
  productSite: string
  /** Where the runtime that the Windows helper needs can be had: its Windows installer, and its general page. */
  dotnetInstallerPage: string
  dotnetRuntimePage: string
  /** Lets a second DevTools client join an unpackaged host's window. */
  remoteDebuggingPort: number | null
  /** Loopback ports. Tests that run side by side each take their own. */
  webServerPort?: number
  signInCallbackPort?: number
}

export interface FirebaseSettings {
  projectId: string
  appId: string
  apiKey: string
  senderId: string
}

const packagedSettings: HostSettings = {
  issuer: 'https://auth.nalvoscribe.invalid',
  apiHost: 'https://api.nalvoscribe.invalid',
  makerDomain: 'nalvoscribe.invalid',
  updatesBaseUrl: 'https://updates.nalvoscribe.invalid/nalvoscribe',
  crashReportDsn: '',
  firebase: null,
  bundleIdentifier: 'invalid.nalvoscribe.desktop',
  productSite: 'https://www.nalvoscribe.invalid',
  dotnetInstallerPage:
    'https://dotnet.microsoft.com/download/dotnet/thank-you/runtime-desktop-10.0.5-windows-x64-installer',
  dotnetRuntimePage: 'https://dotnet.microsoft.com/download/dotnet/10.0/runtime',
  remoteDebuggingPort: null,
}

const developmentSettings: HostSettings = {
  ...packagedSettings,
  issuer: 'http://localhost:4810',
  apiHost: 'http://localhost:4810',
  makerDomain: 'localhost',
  updatesBaseUrl: 'http://localhost:4810/nalvoscribe',
}

/** What the file named by NALVOSCRIBE_SETTINGS may hold; a packaged host ignores it. */
export interface SettingsFile extends Partial<HostSettings> {
  platform?: Platform
  packaged?: boolean
  appFolder?: string
  userData?: string
}

export function readEnvironment(): HostEnvironment {
  const file = app.isPackaged ? {} : readSettingsFile(process.env['NALVOSCRIBE_SETTINGS'])
  const { platform, packaged = app.isPackaged, appFolder = app.getAppPath(), userData, ...settings } = file
  if (userData) app.setPath('userData', userData)
  else if (!packaged) app.setPath('userData', join(app.getPath('appData'), 'NalvoScribe-dev'))
  return {
    platform: platform ?? knownPlatform(process.platform),
    arch: process.arch,
    packaged,
    version: app.getVersion(),
    argv: process.argv,
    folders: {
      app: appFolder,
      resources: process.resourcesPath ?? appFolder,
      userData: app.getPath('userData'),
    },
    settings: {
      ...(app.isPackaged ? packagedSettings : developmentSettings),
      firebase: readFirebaseSettings(process.env),
      ...settings,
    },
  }
}

function readFirebaseSettings(variables: NodeJS.ProcessEnv): FirebaseSettings | null {
  const {
    PUSH_FIREBASE_PROJECT_ID: projectId,
    PUSH_FIREBASE_APP_ID: appId,
    PUSH_FIREBASE_API_KEY: apiKey,
    PUSH_FIREBASE_SENDER_ID: senderId,
  } = variables
  return projectId && appId && apiKey && senderId ? { projectId, appId, apiKey, senderId } : null
}

export function readSettingsFile(path: string | undefined): SettingsFile {
  if (!path) return {}
  let value: unknown
  try {
    value = JSON.parse(readFileSync(path, 'utf8'))
  } catch (error) {
    throw new Error(`NALVOSCRIBE_SETTINGS names ${path}, which can't be read as JSON: ${String(error)}`, {
      cause: error,
    })
  }
  if (typeof value !== 'object' || value === null || Array.isArray(value))
    throw new Error(`NALVOSCRIBE_SETTINGS names ${path}, which must hold one JSON object`)
  return value
}

/** Systems other than Windows and macOS take the branches of Linux. */
function knownPlatform(platform: NodeJS.Platform): Platform {
  return platform === 'win32' || platform === 'darwin' ? platform : 'linux'
}
