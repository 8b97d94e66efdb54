/*
 * Keeps one WhatsApp connection going and exposes it to the pages through channels. The client's
 * events drive a status of disconnected, connecting or connected, which is pushed to the windows
 * and to listeners. A lost connection is retried with growing delays, then once more when an
 * outage ends, whereas a logout deletes the pairing. Connecting, closing and disconnecting share
 * the state in `createWhatsApp`, and a connection number tells them which events still count.
 */
import { Listeners } from '../../common/listeners.ts'
import { pushToAllWindows, type HostChannels } from '../bridge/channels.ts'
import type { WhatsAppDocument, WhatsAppStatus } from '../bridge/contract.ts'
import type { Notifications, Reporting } from '../contracts.ts'
import type { Connectivity } from '../native/sync/connectivity.ts'
import type { LinkedDevice, LinkedDeviceClient } from './linked-device.ts'

const maxReconnects = 5
/**
 * Attempts 1 to 5 wait 3, 6, 9, 12 and 15 s, 45 s in all. The cap would matter only from a sixth
 * attempt on.
 */
const reconnectDelayMs = (attempt: number) => Math.min(3000 * attempt, 15_000)

export interface WhatsApp {
  readonly statusChanged: Listeners<[WhatsAppStatus]>
  /** A phone has just been linked, by scanning the QR code. */
  readonly linked: Listeners
  registerChannels(channels: HostChannels): void
  /** Connects if the doctor's phone was linked before. */
  autoConnectWhatsApp(): Promise<void>
}

/** Sends prescriptions from the doctor's own WhatsApp account, to which this computer is linked. */
export function createWhatsApp(options: {
  client: LinkedDeviceClient
  reporting: Reporting
  showNotification: Notifications['showNotification']
  connectivity: Pick<Connectivity, 'checkConnectivity' | 'acquireConnectivityPolling' | 'waitForOnline'>
}): WhatsApp {
  const { client, reporting, showNotification, connectivity } = options
  const statusChanged = new Listeners<[WhatsAppStatus]>()
  const linked = new Listeners()
  /** WhatsApp reconnects after the scan, so this outlives the connection that showed the QR code. */
  let isLinking = false
  let status: WhatsAppStatus = 'disconnected'
  let phoneNumber: string | null = null
  // Set when `client.connect` resolves, which can be before the connection opens, so sending
  // checks the status as well.
  let device: LinkedDevice | null = null
  let reconnects = 0
  let reconnectTimer: NodeJS.Timeout | undefined
  /** Numbers the connections, so that late events from an earlier one are ignored. */
  let connection = 0

  function setStatus(next: WhatsAppStatus): void {
    status = next
    if (next !== 'connected') phoneNumber = null
    pushToAllWindows('whatsapp:status-change', next)
    statusChanged.emit(next)
  }

  async function connectWhatsApp(): Promise<void> {
    // Also stops a second call during an attempt, since the status becomes "connecting" before the
    // first await.
    if (status !== 'disconnected') return
    clearTimeout(reconnectTimer)
    const own = ++connection
    const isCurrent = () => own === connection
    setStatus('connecting')
    try {
      const connected = await client.connect({
        qrCode: (text) => {
          if (!isCurrent()) return
          isLinking = true
          pushToAllWindows('whatsapp:qr-update', text)
        },
        opened: (number) => {
          if (!isCurrent()) return
          reconnects = 0
          phoneNumber = number
          // Listeners of `linked` run while the status is still "connecting".
          if (isLinking) linked.emit()
          isLinking = false
          setStatus('connected')
        },
        closed: (loggedOut) => {
          if (isCurrent()) closed(loggedOut)
        },
      })
      // If the connection was closed or the doctor disconnected during the await, this device is
      // outdated. It is ended, or it would stay open with nothing referring to it.
      if (isCurrent()) device = connected
      else connected.end()
    } catch (error) {
      // The status now belongs to a later step, so a superseded attempt must not overwrite it.
      if (!isCurrent()) return
      setStatus('disconnected')
      throw error
    }
  }

  function closed(loggedOut: boolean): void {
    // The client can report one loss twice: after a resume it calls `closed` itself, then ends the
    // socket, which closes too. The new number makes the second call stale, so only one reconnect
    // is counted.
    connection++
    const ended = device
    device = null
    if (loggedOut) {
      console.log('[whatsappManager] logged out, clearing stale auth state')
      ended?.end()
      void forgetPairing()
    }
    setStatus('disconnected')
    if (!loggedOut) reconnect()
  }

  function reconnect(): void {
    if (reconnects >= maxReconnects) {
      console.log('[whatsappManager] max reconnect attempts reached, giving up')
      void connectAfterOutage()
      return
    }
    // Counted before the delay is computed, so the first wait is 3 s, not 0.
    reconnects++
    reconnectTimer = setTimeout(
      () => void connectWhatsApp().catch((error: unknown) => report(error, { action: 'reconnect' })),
      reconnectDelayMs(reconnects),
    )
  }

  /** An outage of a minute uses up all reconnects. */
  async function connectAfterOutage(): Promise<void> {
    // If the computer is online, waiting for the network can't help, and the status stays
    // "disconnected" until another connect call.
    if (await connectivity.checkConnectivity()) return
    const stopPolling = connectivity.acquireConnectivityPolling()
    await connectivity.waitForOnline()
    stopPolling()
    // Checks the pairing again, because the doctor may have unlinked the phone during the wait.
    await autoConnectWhatsApp()
  }

  async function autoConnectWhatsApp(): Promise<void> {
    if (!client.pairing.exists()) return
    reconnects = 0
    await connectWhatsApp().catch((error: unknown) => report(error, { action: 'auto_connect' }))
  }

  async function disconnectWhatsApp(): Promise<void> {
    clearTimeout(reconnectTimer)
    // Done before the logout, so that the close it causes isn't taken for a loss and answered with
    // a reconnect.
    connection++
    const ended = device
    device = null
    try {
      await ended?.logOut()
    } catch (error) {
      console.log('[whatsappManager] logout:', error)
      ended?.end()
    }
    // Until the status changes below, a connect call during a live connection returns at once, and
    // so can't open a pairing that is being deleted.
    await forgetPairing()
    setStatus('disconnected')
  }

  // Reports a failure instead of throwing, so `closed` needn't await it and a disconnect still
  // reaches its final status.
  async function forgetPairing(): Promise<void> {
    try {
      await client.pairing.forget()
    } catch (error) {
      report(error, { action: 'forget_pairing' })
    }
  }

  async function sendWhatsAppDocument(
    document: WhatsAppDocument,
  ): Promise<{ success: boolean; error?: string }> {
    const { pdfBuffer: data, fileName, caption } = document
    if (!device || status !== 'connected') return { success: false, error: 'WhatsApp is not connected' }
    try {
      const digits = toWhatsAppDigits(document.phoneNumber)
      await device.sendPdf(digits, { data, fileName, ...(caption && { caption }) })
    } catch (error) {
      report(error, { action: 'send_document', fileName })
      return { success: false, error: error instanceof Error ? error.message : 'Unknown error' }
    }
    showNotification({
      title: 'Prescription Sent',
      body: 'The document was delivered via WhatsApp successfully.',
    })
    return { success: true }
  }

  const report = (error: unknown, extra: Record<string, unknown>) =>
    reporting.reportError(error, { domain: 'infra', component: 'whatsapp', extra })

  return {
    statusChanged,
    linked,
    registerChannels(channels) {
      channels.handle('whatsapp:connect', () => {
        reconnects = 0
        return connectWhatsApp()
      })
      channels.handle('whatsapp:disconnect', disconnectWhatsApp)
      channels.handle('whatsapp:status', () => ({ status, ...(phoneNumber && { phoneNumber }) }))
      channels.handle('whatsapp:send-document', (_page, document) => sendWhatsAppDocument(document))
    },
    autoConnectWhatsApp,
  }
}

/**
 * The number with its country code. Ten digits without a "+" are an Indian number; with one they stay as they are, or
 * the prescription would go to a stranger.
 */
export function toWhatsAppDigits(phoneNumber: string): string {
  const digits = phoneNumber.replaceAll(/[\s\-+()]/g, '')
  if (!/^\d+$/.test(digits)) throw new Error('This is not a phone number')
  // "98765 43210" becomes 919876543210, while "+65 6123 4567", also ten digits, stays 6561234567.
  return digits.length === 10 && !phoneNumber.includes('+') ? `91${digits}` : digits
}
