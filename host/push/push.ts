/*
 * Obtains a push token for this device, registers it with the back end and turns incoming messages
 * into notifications. On macOS, Electron supplies the token and the messages; on Windows, a
 * receiver does, working from the credentials and message ids in the settings store. Both paths
 * hand their token to the shared registration and their messages to `show`. `start` reports
 * failures instead of throwing them, and `signInChanged` has the device registered again for
 * whoever is signed in.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { pushNotifications } from 'electron'
import type { Notifications, Reporting, SettingsStore, TokenStore } from '../contracts.ts'
import type { HostEnvironment } from '../environment.ts'
import { asRecord } from '../preferences/lenient.ts'
import { sealedText } from '../sealed-text.ts'
import { createDeviceRegistration } from './device-registration.ts'
import {
  createPushReceiver,
  type CreatePushReceiver,
  type PushCredentials,
  type PushReceiver,
} from './push-receiver.ts'

const credentialsKey = 'push.fcmCredentials'
const idsKey = 'push.fcmPersistentIds'
const keptIds = 200
const defaultTitle = 'NalvoScribe'

interface PushOptions {
  environment: HostEnvironment
  reporting: Reporting
  tokens: Pick<TokenStore, 'getAuthToken'>
  store: SettingsStore
  showNotification: Notifications['showNotification']
  createReceiver?: CreatePushReceiver
}

/** Shows the messages that the back end pushes to this device. */
export function createPush(options: PushOptions) {
  const { environment, reporting, store, showNotification, createReceiver = createPushReceiver } = options
  const { platform, settings, folders } = environment
  const registration = createDeviceRegistration(options)
  let receiver: PushReceiver | null = null

  const report = (error: unknown, action: string) =>
    reporting.reportError(error, { domain: 'infra', component: 'push', extra: { platform, action } })

  // Takes the candidates for each text in order of preference and uses the first that is a
  // non-empty string. Titles of `[undefined, 'Other']` give "Other", and no usable title gives the
  // default. Without a body nothing is shown.
  function show(titles: unknown[], bodies: unknown[]): void {
    // After a sign-out the service goes on sending the doctor's messages, which somebody else might read.
    if (!options.tokens.getAuthToken()) return
    const [title = defaultTitle] = titles.filter(isText)
    const [body] = bodies.filter(isText)
    if (body) showNotification({ title, body })
  }

  async function startOnMac(): Promise<void> {
    // macOS refuses a program that was signed without a profile for push messages.
    if (!existsSync(join(folders.resources, '../embedded.provisionprofile'))) {
      console.log('[pushManager] signed without a push profile, skipping macOS push setup')
      return
    }
    // Attached before the registration, so that a message arriving right after it finds its
    // listener.
    pushNotifications.on('received-apns-notification', (_event, payload) => {
      // The alert can be an object with a title and body, or just a string. In the second case
      // `title` and `body` are undefined, and the string itself serves as the body; an object in
      // that place is filtered out by `show`.
      const alert: unknown = asRecord(payload['aps'])['alert'] ?? payload['alert']
      const { title, body } = asRecord(alert)
      show([title, payload['title']], [body, alert, payload['body']])
    })
    try {
      const token = await pushNotifications.registerForAPNSNotifications()
      await registration.setDevice({ token, platform: 'apns' })
    } catch (error) {
      report(error, 'apns_register')
    }
  }

  async function startOnWindows(): Promise<void> {
    const { firebase, bundleIdentifier: bundleId } = settings
    if (!firebase) {
      console.log('[pushManager] Firebase credentials not configured, skipping Windows push setup')
      return
    }
    const setDevice = async (credentials: PushCredentials | null) => {
      const token = credentials?.fcm?.token
      // There is no token until the receiver has obtained one; `credentialsChanged` then calls
      // this again.
      if (!token) return
      console.log(`[pushManager] device token ${token.slice(0, 8)}…`)
      await registration.setDevice({ token, platform: 'fcm' })
    }
    try {
      const credentials = readCredentials(store)
      receiver = createReceiver({
        firebase,
        bundleId,
        credentials,
        persistentIds: persistentIds(),
        credentialsChanged(changed) {
          storeCredentials(store, changed)
          void setDevice(changed)
        },
        received({ notification, data }, id) {
          const known = persistentIds()
          if (known.includes(id)) return
          // Stored before anything is shown, so a message counts as received even if it has no
          // text or nobody is signed in. The list grows to 201 ids: the last 200 and the new one.
          store.set(idsKey, [...known.slice(-keptIds), id])
          show([notification?.title, data?.['title']], [notification?.body, data?.['body']])
        },
      })
      // Not awaited, so a slow back end doesn't delay the connection. A token that the back end
      // has already accepted causes no request.
      void setDevice(credentials)
      await receiver.connect()
    } catch (error) {
      // A failed first connection ends here as well. The receiver is kept, and tries again by
      // itself until `stop` destroys it.
      report(error, 'fcm_init')
    }
  }

  // Read from the store for each message, so that every check sees the ids added by earlier ones.
  // A missing or malformed value counts as an empty list.
  function persistentIds(): string[] {
    const stored = store.get(idsKey)
    return Array.isArray(stored) ? stored.filter(isText) : []
  }

  return {
    async start(): Promise<void> {
      try {
        if (platform === 'darwin') await startOnMac()
        if (platform === 'win32') await startOnWindows()
      } catch (error) {
        reporting.reportError(error, { domain: 'infra', component: 'push', extra: { action: 'init' } })
      }
    },
    signInChanged: () => void registration.signInChanged(),
    stop(): void {
      // This also cancels a retry that is still waiting for its timer.
      receiver?.destroy()
      receiver = null
      try {
        if (platform === 'darwin') pushNotifications.unregisterForAPNSNotifications()
      } catch {
        // The application is quitting anyway
      }
    },
  }
}

const isText = (value: unknown): value is string => typeof value === 'string' && value !== ''

/** Whoever has these can read the doctor's messages, so they are stored encrypted; earlier versions did not. */
function readCredentials(store: SettingsStore): PushCredentials | null {
  const stored = store.get(credentialsKey)
  if (typeof stored !== 'string') {
    if (!stored) return null
    // Replaces the plain object with its sealed form, or deletes it if encryption is unavailable.
    // This run can use the credentials in both cases.
    storeCredentials(store, stored)
    return stored
  }
  try {
    return JSON.parse(sealedText.open(stored)) as PushCredentials
  } catch {
    return null // the receiver generates new ones
  }
}

/**
 * Without encryption nothing is kept, not even an older value, so the next start begins without
 * credentials.
 */
function storeCredentials(store: SettingsStore, credentials: PushCredentials): void {
  if (sealedText.available()) store.set(credentialsKey, sealedText.seal(JSON.stringify(credentials)))
  else store.delete(credentialsKey)
}
