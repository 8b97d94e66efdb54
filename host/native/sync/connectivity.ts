/*
 * Tracks whether the API host can be reached and tells listeners when that changes. Probe results
 * and callers' reports of failure go through one setter, which emits only when the shared `online`
 * flag flips. Probes run on request, after the system resumes or is unlocked, on a renderer's
 * signal, and periodically while someone holds a polling lease.
 */
import { net, powerMonitor } from 'electron'
import { Listeners } from '../../../common/listeners.ts'
import { singleFlight } from '../../../common/single-flight.ts'
import type { HostChannels } from '../../bridge/channels.ts'
import { sendDirect } from '../../network/direct-request.ts'

const probeLimitMs = 5000
const pollingMs = 30_000

export type Connectivity = ReturnType<typeof createConnectivity>

/** Whether the API host is reachable, according to the last probe or request. */
export function createConnectivity(apiHost: string) {
  const wentOnline = new Listeners()
  const wentOffline = new Listeners()
  // Assumed until shown otherwise, so nothing waits before the first probe, and a first probe that
  // succeeds emits nothing.
  let online = true
  let pollingUsers = 0
  let polling: NodeJS.Timeout | undefined

  function setConnectivityOnline(value: boolean): boolean {
    if (value !== online) {
      online = value
      console.log('[connectivity]', value ? 'online' : 'offline')
      const listeners = value ? wentOnline : wentOffline
      listeners.emit()
    }
    return value
  }

  /** Any response counts as online, whatever its status. */
  const isReachable = () =>
    sendDirect({
      url: new URL('/', apiHost).href,
      method: 'HEAD',
      headers: { 'Cache-Control': 'no-store' },
      redirects: 'none',
      signal: AbortSignal.timeout(probeLimitMs),
    }).then(
      () => true,
      () => false,
    )

  // If the system reports no network, the request is skipped. A positive answer doesn't prove that
  // the host is reachable, so the HEAD request decides.
  const checkConnectivity = singleFlight(async () =>
    setConnectivityOnline(net.isOnline() && (await isReachable())),
  )
  const probe = () => void checkConnectivity()

  function stopPolling(): void {
    clearInterval(polling)
    polling = undefined
  }

  return {
    checkConnectivity,
    isConnectivityOnline: () => online,
    onConnectivityOnline: (listener: () => void) => wentOnline.add(listener),
    onConnectivityOffline: (listener: () => void) => wentOffline.add(listener),

    markOfflineAndProbe(): void {
      // Listeners hear of the outage at once. If the host does answer the probe, they are told
      // that it is back.
      setConnectivityOnline(false)
      probe()
    },

    /** Also resolves when the signal aborts. */
    waitForOnline(signal?: AbortSignal): Promise<void> {
      if (online || signal?.aborted) return Promise.resolve()
      return new Promise((resolve) => {
        // Whichever comes first, the network or the abort, removes the other's listener too, so a
        // long-lived signal doesn't collect them.
        const done = () => {
          unsubscribe()
          signal?.removeEventListener('abort', done)
          resolve()
        }
        const unsubscribe = wentOnline.add(done)
        signal?.addEventListener('abort', done)
      })
    },

    /** Probes periodically until every caller has called the returned release function. */
    acquireConnectivityPolling(): () => void {
      pollingUsers++
      polling ??= setInterval(probe, pollingMs)
      // Keeps a repeated release from counting twice. With two users, one releasing twice would
      // otherwise take the count from 2 to 0 and stop polling for the other.
      let released = false
      return () => {
        if (released) return
        released = true
        if (--pollingUsers === 0) stopPolling()
      }
    },

    startConnectivityMonitor(channels: HostChannels): void {
      channels.on('connectivity:renderer-online', probe)
      channels.handle('connectivity:isOnline', () => online)
      powerMonitor.on('resume', probe)
      powerMonitor.on('unlock-screen', probe)
      probe()
    },

    stopConnectivityMonitor(): void {
      stopPolling()
      powerMonitor.off('resume', probe)
      powerMonitor.off('unlock-screen', probe)
      wentOnline.clear()
      wentOffline.clear()
    },
  }
}
