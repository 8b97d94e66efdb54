import { createRequire } from 'node:module'
import type * as Library from '@eneris/push-receiver'
import type { FirebaseSettings } from '../settings.ts'

/** Receives push messages on Windows, where the system has no service for it. */
export interface PushReceiver {
  /** Resolves once messages can arrive. */
  connect(): Promise<void>
  destroy(): void
}

/** Only the token is read here; the other fields belong to the receiver library. */
export interface PushCredentials {
  fcm?: { token?: string }
}

interface PushMessage {
  notification?: { title?: string; body?: string }
  data?: Record<string, unknown>
}

export interface PushReceiverOptions {
  firebase: FirebaseSettings
  bundleId: string
  credentials: PushCredentials | null
  /** The ids of received messages, so that the server doesn't resend them. */
  persistentIds: string[]
  credentialsChanged(credentials: PushCredentials): void
  received(message: PushMessage, persistentId: string): void
}

export type CreatePushReceiver = (options: PushReceiverOptions) => PushReceiver

type LibraryCredentials = ConstructorParameters<typeof Library.PushReceiver>[0]['credentials'] & {}

const retryMs = 60_000

export const createPushReceiver: CreatePushReceiver = (options) => {
  const { firebase, credentials, bundleId, persistentIds } = options
  const library = createRequire(import.meta.url)('@eneris/push-receiver') as typeof Library
  const { senderId, ...project } = firebase
  const receiver = new library.PushReceiver({
    bundleId,
    persistentIds,
    firebase: { ...project, messagingSenderId: senderId },
    ...(credentials && { credentials: credentials as LibraryCredentials }),
  })
  receiver.onCredentialsChanged(({ newCredentials }) => options.credentialsChanged(newCredentials))
  receiver.onNotification(({ message, persistentId }) => options.received(message, persistentId))

  // The library waits for the network and reconnects by itself, but gives up on an invalid response, such as a captive
  // portal's login page
  const connectOnce = receiver.connect
  let retryTimer: NodeJS.Timeout | undefined
  const ignoreReadyRejection = () => void receiver.whenReady.catch(() => {})
  async function connect(): Promise<void> {
    ignoreReadyRejection()
    try {
      await connectOnce()
    } catch (error) {
      retryTimer = setTimeout(() => void receiver.connect(), retryMs)
      throw error
    }
  }
  receiver.connect = () => connect().catch(() => {})

  return {
    connect,
    destroy() {
      clearTimeout(retryTimer)
      ignoreReadyRejection()
      receiver.destroy()
    },
  }
}
