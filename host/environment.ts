import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { app } from 'electron'
import { isRecord } from '../common/is-record.ts'
import { builtInSettings, type FirebaseSettings, type ServiceSettings } from './settings.ts'

export type Platform = 'win32' | 'darwin' | 'linux'

/**
 * The host's runtime environment. It is read once in main.ts and passed to every module. No module queries the
 * operating system itself, so tests can exercise each platform's branch.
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

export interface HostSettings extends ServiceSettings {
  /** Lets a second DevTools client attach to the window of an unpackaged host. */
  remoteDebuggingPort: number | null
  /** Loopback ports. Parallel tests each use their own. */
  webServerPort?: number
  signInCallbackPort?: number
}

/** The contents of the file named by NALVOSCRIBE_SETTINGS, which a packaged host ignores. */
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
      ...builtInSettings,
      firebase: readFirebaseSettings(process.env) ?? ifComplete(builtInSettings.firebase),
      remoteDebuggingPort: null,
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

const ifComplete = (firebase: FirebaseSettings | null) =>
  firebase && Object.values(firebase).every(Boolean) ? firebase : null

function readSettingsFile(path: string | undefined): SettingsFile {
  if (!path) return {}
  let value: unknown
  try {
    value = JSON.parse(readFileSync(path, 'utf8'))
  } catch (error) {
    throw new Error(`NALVOSCRIBE_SETTINGS names ${path}, which can't be read as JSON: ${String(error)}`, {
      cause: error,
    })
  }
  if (!isRecord(value)) throw new Error(`NALVOSCRIBE_SETTINGS names ${path}, which must hold one JSON object`)
  return value
}

/** Any system other than Windows and macOS is treated as Linux. */
function knownPlatform(platform: NodeJS.Platform): Platform {
  return platform === 'win32' || platform === 'darwin' ? platform : 'linux'
}
