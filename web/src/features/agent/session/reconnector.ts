import { onPageReturn } from '@/core/page-return'
import { disconnection, type DisconnectionDetails } from '../transport/disconnection'

const MAX_CONNECTION_ATTEMPTS = 5
const BASE_DELAY_MS = 1000
const MAX_DELAY_MS = 16_000
/** A connection that lasts this long was a good one. A server that drops each at once must not be asked forever. */
const STABLE_AFTER_MS = 10_000

interface Reconnectable {
  hasSession: () => boolean
  isConnected: () => boolean
  /** Restarts the current session. Reports its own failure, and resolves to whether it worked. */
  restart: () => Promise<boolean>
  giveUp: (details: DisconnectionDetails) => void
}

export const isOffline = () => !(globalThis.navigator?.onLine ?? true)

/** Decides when to reconnect a dropped session: after a backoff, when the network returns, or on wake. */
export class Reconnector {
  /** Counts the transports since the last good one, which is the first of them. */
  private connectionAttempts = 0
  private stableTimer?: ReturnType<typeof setTimeout>
  private reconnectTimer?: ReturnType<typeof setTimeout>
  private stopWatchingReturns = () => {}
  private readonly target: Reconnectable

  constructor(target: Reconnectable) {
    this.target = target
  }

  get attempts(): number {
    return this.connectionAttempts
  }

  countAttempt(): void {
    clearTimeout(this.stableTimer)
    this.connectionAttempts++
  }

  /** The user asked for a connection. */
  startAfresh(): void {
    this.connectionAttempts = 0
  }

  scheduleReconnect(details: DisconnectionDetails): void {
    clearTimeout(this.stableTimer)
    if (this.isExhausted || !this.target.hasSession()) return this.target.giveUp(details)
    this.cancelTimer()
    const delay = Math.min(BASE_DELAY_MS * 2 ** this.connectionAttempts, MAX_DELAY_MS)
    this.reconnectTimer = setTimeout(() => void this.reconnect(details), delay)
  }

  cancelTimer(): void {
    clearTimeout(this.reconnectTimer)
  }

  private cancelPending(): void {
    this.cancelTimer()
    window.removeEventListener('online', this.boundOnlineHandler)
  }

  onConfirmed(): void {
    this.cancelPending()
    clearTimeout(this.stableTimer)
    this.stableTimer = setTimeout(() => (this.connectionAttempts = 1), STABLE_AFTER_MS)
  }

  registerNetworkReconnect(): void {
    window.addEventListener('online', this.boundOnlineHandler, { once: true })
  }

  registerVisibilityReconnect(): void {
    this.stopWatchingReturns()
    this.stopWatchingReturns = onPageReturn(() => this.returned())
  }

  reset(): void {
    this.connectionAttempts = 0
    clearTimeout(this.stableTimer)
    this.cancelPending()
    this.stopWatchingReturns()
  }

  private get isExhausted(): boolean {
    return this.connectionAttempts >= MAX_CONNECTION_ATTEMPTS
  }

  private async reconnect(details: DisconnectionDetails): Promise<void> {
    if (!this.target.hasSession()) return
    if (isOffline()) {
      console.warn('[agent] Still offline, waiting for network restore...')
      this.registerNetworkReconnect()
    } else if (!(await this.target.restart()) && this.isExhausted) this.target.giveUp(details)
  }

  private readonly boundOnlineHandler = () => {
    if (!this.target.hasSession()) return
    this.cancelTimer()
    this.connectionAttempts = 0
    // Stays registered until a transport is confirmed, so that a failed attempt is retried
    this.registerNetworkReconnect()
    void this.target.restart().then((worked) => {
      if (!worked) console.error('[agent] Reconnect after network restore failed')
    })
  }

  private returned(): void {
    if (this.target.isConnected() || !this.target.hasSession()) return
    this.connectionAttempts = 0
    this.scheduleReconnect(disconnection('network_error', 'Reconnecting after wake', 1006))
  }
}
