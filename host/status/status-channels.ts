/*
 * Turns the page's messages into changes of the shared recording state, and passes them on to the
 * native helper, the reports, the notifications and the tray. The status handlers log the message
 * and update the state before they tell the helper, so the state is current even when no helper is
 * connected. A page lost during a recording takes the same path as a session that the page
 * discards.
 */
import type { Listeners } from '../../common/listeners.ts'
import type { HostChannels } from '../bridge/channels.ts'
import type { HelperLink, Notifications, Reporting, WriteLog } from '../contracts.ts'
import type { ScribeStateKeeper } from './scribe-state.ts'

interface StatusChannelsOptions {
  channels: HostChannels
  scribe: ScribeStateKeeper
  reporting: Reporting
  writeOverlayLog: WriteLog
  /** The connection to the native helper, if there is one. */
  helper: () => HelperLink | null
  notifications: Pick<Notifications, 'showNotification'>
  mainWindow: { pageLost: Listeners<[reason: string]> }
  tray: { setAppointments(appointments: unknown): void }
}

/** The phases that the native helper's overlay shows. */
const overlayStatuses = new Set([
  'recording',
  'recording_paused',
  'paused',
  'processing',
  'ready',
  'analyzing_failed',
])

/** Receives the page's recording status, and forwards it to the host's state and the native helper. */
export function registerStatusChannels(options: StatusChannelsOptions): void {
  const { channels, scribe, reporting, writeOverlayLog, helper, notifications } = options
  const received = (channel: string, data?: object) => writeOverlayLog(`renderer->main ipc ${channel}`, data)
  // Read at call time: the `completed` and `error` messages carry no session id, so they keep the
  // one from the last status update.
  const sessionId = () => scribe.hostScribeStatus.sessionId

  // Does nothing without a connected helper. A failed send is logged and not thrown, so the
  // caller's later steps, such as the notification, still run. The breadcrumb is recorded only
  // after a send that didn't throw.
  function tellHelper(
    eventName: string,
    payload: Record<string, unknown> | null,
    breadcrumb: string,
    data?: Record<string, unknown>,
  ): void {
    const link = helper()
    if (!link?.isConnected()) return
    try {
      link.sendEvent(eventName, payload)
    } catch (error) {
      // The helper can disconnect at any time; it gets the status again when it reconnects.
      writeOverlayLog('main->native event failed', { eventName, error: String(error) })
      return
    }
    reporting.recordBreadcrumb('overlay', breadcrumb, data)
    writeOverlayLog('main->native event sent', { eventName, ...payload })
  }

  channels.on('scribe:statusUpdate', (_page, givenStatus, givenId) => {
    const status = { processingStatus: givenStatus, sessionId: givenId || '' }
    received('scribe:statusUpdate', status)
    if (status.sessionId) reporting.setReportSessionId(status.sessionId)
    else reporting.clearReportSessionId()
    reporting.recordBreadcrumb('scribe', 'statusUpdate', { ...status })
    scribe.set(status, 'status')
    // Lower case is only for the lookup and the breadcrumb: for `Recording` the helper gets
    // `Recording`, with the breadcrumb `overlay_recording`. A status outside the set, such as
    // `not-started`, changes the state without reaching the helper.
    const phase = status.processingStatus.toLowerCase()
    if (overlayStatuses.has(phase))
      tellHelper('scribe.status', { ...status }, `overlay_${phase}`, { session_id: status.sessionId })
  })

  channels.on('scribe:processingCompleted', (_page, transactionId, status) => {
    received('scribe:processingCompleted', { transactionId, status })
    // `output` doesn't count as running, so `recordingRunning` turns false here.
    scribe.set({ processingStatus: 'output', sessionId: sessionId() }, 'completed')
    tellHelper('scribe.processing.completed', { transactionId, status }, 'overlay_processed', {
      session_id: sessionId(),
    })
    notifications.showNotification({
      title: 'Analysis Complete',
      body: 'Your session notes are ready to review.',
      data: { transactionId, status },
    })
  })

  channels.on('scribe:error', (_page, errorCode, errorMessage) => {
    received('scribe:error', { errorCode, errorMessage })
    scribe.set({ processingStatus: 'error', sessionId: sessionId() }, 'error')
    tellHelper('scribe.error', { errorCode, errorMessage }, 'overlay_error', {
      session_id: sessionId(),
      errorCode,
    })
  })

  function discard(): void {
    scribe.set({ processingStatus: 'not-started', sessionId: '' }, 'discarded')
    tellHelper('scribe.session.discarded', null, 'overlay_discarded')
  }

  channels.on('scribe:session-discarded', () => {
    received('scribe:session-discarded')
    discard()
  })

  // The state decides whether a lost page matters: after `recording` or `paused` the session is
  // discarded, while `output` and `error` stay as they are.
  options.mainWindow.pageLost.add((reason) => {
    // After a logout, the overlay would show "processing" until the next recording
    const isProcessing = scribe.hostScribeStatus.processingStatus === 'processing'
    if (!scribe.recordingRunning && !isProcessing) return
    writeOverlayLog('the recording page is gone; its session counts as discarded', { reason })
    discard()
  })

  channels.on('scribe:appointments-update', (_page, list) => options.tray.setAppointments(list))
}
