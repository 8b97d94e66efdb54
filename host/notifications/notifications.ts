/*
 * Shows system notifications for the host and for pages, and wires the permission prompt to its
 * channel. Both sources share one function, which holds the host's own notifications back while a
 * window of the app has the focus. The prompt receives that same function for its follow-up
 * message, and the page's answer comes back through the registered channel.
 */
import { BrowserWindow, Notification } from 'electron'
import type { HostChannels } from '../bridge/channels.ts'
import type { NotificationData } from '../bridge/contract.ts'
import type { Notifications } from '../contracts.ts'
import { createPermissionPrompt, type PermissionPromptOptions } from './permission-prompt.ts'

interface NotificationsOptions extends Omit<PermissionPromptOptions, 'showNotification'> {
  /** Called with the data of the notification that was clicked. */
  clicked: (data: NotificationData) => void
  /**
   * Receives the display step as a callback and decides if and when it runs.
   */
  whenInCall: (show: () => void) => void
}

/** Shows OS notifications, and prompts for the permission where one is required. */
export function createNotifications(options: NotificationsOptions) {
  /** Holds references: a garbage-collected notification no longer reports clicks. */
  const live = new Set<Notification>()

  const showNotification: Notifications['showNotification'] = (request, { force = false } = {}) => {
    // Force overrides the focus check only; without system support nothing is shown.
    if (!Notification.isSupported() || (!force && BrowserWindow.getFocusedWindow())) return
    const { title, body, silent = false, icon, data = {} } = request
    const notification = new Notification({ title, body, silent, ...(icon && { icon }) })
    live.add(notification)
    notification.on('close', () => live.delete(notification))
    notification.on('click', () => {
      live.delete(notification)
      options.clicked(data)
    })
    // Shown last, once the reference is held and the handlers are attached, so no early event is
    // missed.
    notification.show()
  }

  const prompt = createPermissionPrompt({ ...options, showNotification })

  return {
    showNotification,
    maybeShowNotificationPrompt: prompt.maybeShowNotificationPrompt,
    registerChannels(channels: HostChannels): void {
      channels.on('notification-prompt:action', (_page, action) => prompt.answered(action))
      channels.handle('notification:show', (_page, request) => {
        // A page's request is forced, so it appears even while the app has the focus.
        const show = () => showNotification(request, { force: true })
        if (request.onlyInCall) options.whenInCall(show)
        else show()
      })
    },
  }
}
