/*
 * Takes each message a page sends and gets a response from the host program. An 'invoke' goes to
 * the single handler registered for its channel, and whatever that returns, a promise included, is
 * the response. Other kinds are emitted as events, first on the sending page's contents, then
 * here, and listeners share one event object.
 */
import { EventEmitter } from 'node:events'
import { BrowserWindow } from './browser-window.ts'
import type { PageMessage, WebContents } from './web-contents.ts'

type InvokeHandler = (event: object, ...args: unknown[]) => unknown

class IpcMain extends EventEmitter {
  private readonly handlers = new Map<string, InvokeHandler>()

  handle(channel: string, handler: InvokeHandler): void {
    if (this.handlers.has(channel)) throw new Error(`Attempted to register a second handler for '${channel}'`)
    this.handlers.set(channel, handler)
  }

  /** Passes a page's message to the host, and returns its response. */
  receive(from: WebContents, { kind, channel, args }: PageMessage): unknown {
    const event = {
      sender: from,
      senderFrame: { url: from.getURL() },
      returnValue: undefined as unknown,
      reply: (name: string, ...values: unknown[]) => from.send(name, ...values),
    }
    if (kind === 'invoke') {
      const handler = this.handlers.get(channel)
      if (!handler) throw new Error(`No handler registered for '${channel}'`)
      return handler(event, ...args)
    }
    if (!BrowserWindow.fromWebContents(from)) return undefined
    from.emit(kind === 'sync' ? 'ipc-message-sync' : 'ipc-message', event, channel, ...args)
    this.emit(channel, event, ...args)
    // Both emits run their listeners synchronously, so only a returnValue set before those
    // listeners return, not after an await, is seen here.
    return event.returnValue
  }
}

export const ipcMain = new IpcMain()
