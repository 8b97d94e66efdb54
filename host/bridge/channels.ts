import { BrowserWindow, ipcMain, type WebContents } from 'electron'
import { errorText } from '../../common/error-text.ts'
import type {
  InvokeChannel,
  InvokeChannels,
  OneWayChannel,
  OneWayChannels,
  PushChannel,
  PushChannels,
  SyncChannel,
  SyncChannels,
} from './contract.ts'

type MaybePromise<T> = T | Promise<T>

/**
 * The host's side of the bridge. Only the application's own pages are served: any other page's call is rejected, and
 * its one-way messages are dropped.
 */
export interface HostChannels {
  handle<C extends InvokeChannel>(
    channel: C,
    handler: (
      page: WebContents,
      ...args: Parameters<InvokeChannels[C]>
    ) => MaybePromise<ReturnType<InvokeChannels[C]>>,
  ): void
  on<C extends OneWayChannel>(
    channel: C,
    handler: (page: WebContents, ...args: Parameters<OneWayChannels[C]>) => void,
  ): void
  answerSync<C extends SyncChannel>(
    channel: C,
    handler: (page: WebContents) => ReturnType<SyncChannels[C]>,
  ): void
}

/** `isOwnPage` decides from the URL whether a page belongs to the application. */
export function createHostChannels(isOwnPage: (url: string) => boolean): HostChannels {
  const isOwn = (event: { senderFrame?: { url: string } | null; sender: WebContents }) =>
    isOwnPage(event.senderFrame?.url ?? event.sender.getURL())
  return {
    handle(channel, handler) {
      ipcMain.handle(channel, async (event, ...args) => {
        try {
          if (!isOwn(event)) throw new Error(`This page may not use ${channel}`)
          return await handler(event.sender, ...(args as Parameters<InvokeChannels[typeof channel]>))
        } catch (error) {
          throw withoutName(error)
        }
      })
    },
    on(channel, handler) {
      ipcMain.on(channel, (event, ...args) => {
        if (isOwn(event)) handler(event.sender, ...(args as Parameters<OneWayChannels[typeof channel]>))
      })
    },
    answerSync(channel, handler) {
      ipcMain.on(channel, (event) => {
        try {
          event.returnValue = isOwn(event) ? handler(event.sender) : null
        } catch (error) {
          // The page is blocked until `returnValue` is set.
          event.returnValue = null
          throw error
        }
      })
    },
  }
}

/** Electron sends an error to the page as "name: message". With an empty name only the message is left. */
function withoutName(error: unknown): Error {
  const message = errorText(error)
  return Object.assign(new Error(message, { cause: error }), { name: '' })
}

/** Sends to one page, unless it has been destroyed. */
export function push<C extends PushChannel>(
  page: WebContents | null | undefined,
  channel: C,
  ...args: Parameters<PushChannels[C]>
): void {
  if (page && !page.isDestroyed()) page.send(channel, ...args)
}

export function pushToAllWindows<C extends PushChannel>(
  channel: C,
  ...args: Parameters<PushChannels[C]>
): void {
  for (const window of BrowserWindow.getAllWindows())
    if (!window.isDestroyed()) push(window.webContents, channel, ...args)
}
