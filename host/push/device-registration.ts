import { SerialQueue } from '../../common/serial-queue.ts'
import { withTimeLimit } from '../../common/time-limit.ts'
import type { Reporting, SettingsStore, TokenStore } from '../contracts.ts'
import type { HostEnvironment } from '../environment.ts'
import { sendDirect } from '../network/direct-request.ts'

export interface Device {
  token: string
  platform: 'apns' | 'fcm'
}

/** The settings keys of the last token that the back end accepted. */
const registeredKeys = { apns: 'push.apnsToken', fcm: 'push.fcmToken' } as const
/** Registrations are serialised, so a stalled one must not block the next. */
const timeLimitMs = 15_000

/** Registers the device's push token with the back end, once per token and sign-in. */
export function createDeviceRegistration(options: {
  environment: HostEnvironment
  reporting: Reporting
  tokens: Pick<TokenStore, 'getAuthToken'>
  store: SettingsStore
}) {
  const { environment, reporting, tokens, store } = options
  const queue = new SerialQueue()
  let current: Device | null = null

  async function registerIfNew({ token, platform }: Device): Promise<void> {
    if (store.get(registeredKeys[platform]) === token) return
    if (await registerDevice({ token, platform })) store.set(registeredKeys[platform], token)
  }

  async function registerDevice({ token, platform }: Device): Promise<boolean> {
    const accessToken = tokens.getAuthToken()
    if (!accessToken) {
      console.log('[pushManager] no auth token, skipping device registration')
      return false
    }
    try {
      const { ok, status, text } = await withTimeLimit(timeLimitMs, async (signal) => {
        const response = await sendDirect({
          url: `${environment.settings.apiHost}/v1/devices/register`,
          method: 'POST',
          headers: {
            'Content-Type': 'application/json',
            Authorization: `Bearer ${accessToken}`,
            auth: accessToken,
            'app-version': environment.version,
          },
          body: JSON.stringify({ token, platform, appVersion: environment.version }),
          signal,
        })
        return { ok: response.ok, status: response.status, text: await response.text() }
      })
      if (ok) console.log(`[pushManager] device registered with backend (${platform})`)
      else console.log(`[pushManager] device registration failed: ${status} ${text}`)
      return ok
    } catch (error) {
      reporting.reportError(error, {
        domain: 'infra',
        component: 'push',
        extra: { platform, action: 'device_register' },
      })
      return false
    }
  }

  return {
    setDevice(device: Device): Promise<void> {
      current = device
      return queue.run(() => registerIfNew(device))
    },
    /** Another doctor may use this device now. */
    signInChanged: (): Promise<void> =>
      queue.run(async () => {
        // Queued, because a registration in flight for the previous doctor would store its token after this
        for (const key of Object.values(registeredKeys)) store.delete(key)
        if (current && tokens.getAuthToken()) await registerIfNew(current)
      }),
  }
}
