/*
 * Takes the user to a finished result after a click on its notification. With a window open, the
 * click only focuses it. Without one, the data waits in a single slot while an `activate` event
 * asks for a window, and the flush hands it to the page once the renderer is ready.
 */
import { app, type BrowserWindow } from 'electron'
import { push } from '../bridge/channels.ts'
import type { NotificationData } from '../bridge/contract.ts'
import type { MainWindow, ResultNavigation, WriteLog } from '../contracts.ts'
import type { PageReadiness } from '../window/page-readiness.ts'

interface ResultNavigationKeeper extends ResultNavigation {
  /** Once the page is ready, sends it the notification that its window was opened for. */
  flushPendingNotification(window: BrowserWindow): void
}

export function createResultNavigation(options: {
  mainWindow: Pick<MainWindow, 'get' | 'focusMainWindow'>
  readiness: PageReadiness
  writeOverlayLog: WriteLog
}): ResultNavigationKeeper {
  const { mainWindow, readiness, writeOverlayLog } = options
  let pendingNotificationData: NotificationData | null = null

  function openWindowFor(data: NotificationData): void {
    // Set before the event, as `emit` runs its listeners synchronously. Data still waiting from an
    // older click is replaced.
    pendingNotificationData = data
    app.emit('activate')
  }

  return {
    openWindowFor,
    notificationClicked(data) {
      writeOverlayLog('notification click handler triggered', data)
      app.focus({ steal: true })
      if (mainWindow.get()) {
        writeOverlayLog('notification click: window already open — focusing only')
        mainWindow.focusMainWindow()
        return
      }
      writeOverlayLog('notification click: window not open — creating and queuing navigation')
      openWindowFor(data)
    },
    flushPendingNotification(window) {
      const data = pendingNotificationData
      // Data stays queued while the renderer isn't ready, so a call that comes too early loses
      // nothing.
      if (!data || !readiness.rendererReady) return
      const page = window.webContents
      push(page, 'notification:clicked', data)
      // An id that is missing, empty or not a string is skipped.
      for (const id of [data['transactionId'], data['sessionId']])
        if (typeof id === 'string' && id) push(page, 'scribe:view-transaction', id)
      writeOverlayLog('flushed pending notification data', data)
      pendingNotificationData = null
    },
  }
}
