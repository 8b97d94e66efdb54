import type { Reporting } from '../contracts.ts'

const watchdogMs = 20_000

/** Tracks whether the page has registered its recording handlers, with a watchdog for pages that never do. */
export interface PageReadiness {
  readonly rendererReady: boolean
  /** The page has signalled that it is ready. */
  signalled(): void
  /** The page is gone, or about to go. */
  reset(): void
  armRendererReadyWatchdog(url: string): void
  clearRendererReadyWatchdog(): void
}

export function createPageReadiness(reporting: Reporting): PageReadiness {
  let rendererReady = false
  let watchdog: { timer: NodeJS.Timeout; armedAt: number } | null = null

  function disarm(): void {
    clearTimeout(watchdog?.timer)
    watchdog = null
  }

  function clearRendererReadyWatchdog(): void {
    if (!watchdog) return
    reporting.reportEvent('renderer_ready', { duration_ms: Date.now() - watchdog.armedAt })
    disarm()
  }

  return {
    get rendererReady() {
      return rendererReady
    },
    signalled() {
      rendererReady = true
      clearRendererReadyWatchdog()
    },
    reset() {
      rendererReady = false
      disarm()
    },
    armRendererReadyWatchdog(url) {
      disarm()
      // A fast page can signal before its load has finished.
      if (rendererReady) return
      const armedAt = Date.now()
      const timer = setTimeout(() => {
        watchdog = null
        reporting.reportError(new Error('Renderer never signalled ready after load'), {
          domain: 'ui',
          component: 'renderer',
          extra: { url, waited_ms: Date.now() - armedAt },
        })
      }, watchdogMs)
      watchdog = { timer, armedAt }
    },
    clearRendererReadyWatchdog,
  }
}
