/*
 * Shows notifications through the host, or through the browser's `Notification` if that exists.
 * With neither, `show` resolves without showing anything.
 */
import type { NotificationData, ShownNotification } from '@bridge/contract.ts'
import { hostMember, nothing } from './bridge'

type Options = NotificationOptions & Pick<ShownNotification, 'onlyInCall'>

export interface NotifierAdapter {
  show(title: string, options?: Options): Promise<void>
  /** Called with the data of each notification that the user clicks. */
  onClick(handler: (data: NotificationData) => void): () => void
}

export const notifier: NotifierAdapter = {
  async show(title, options = {}) {
    const show = hostMember('notificationApi', 'show')
    // The host receives only these options and the title; others, such as `icon`, reach only the
    // browser. A null `silent` becomes undefined for the host.
    const { body = '', silent, onlyInCall } = options
    if (show) await show({ title, body, silent: silent ?? undefined, onlyInCall })
    else if (typeof Notification !== 'undefined') await showInBrowser(title, options)
  },

  onClick: (handler) => hostMember('notificationApi', 'onClick')?.(handler) ?? nothing,
}

async function showInBrowser(title: string, options: NotificationOptions): Promise<void> {
  // The user is asked only while undecided. After a refusal, `show` still resolves, but nothing
  // appears.
  if (Notification.permission === 'default') await Notification.requestPermission()
  // oxlint-disable-next-line no-new -- making a notification is what shows it
  if (Notification.permission === 'granted') new Notification(title, options)
}
