import type { IpcRenderer } from 'electron'
import { errorText } from '../../common/error-text.ts'
import type { InvokeChannel, InvokeChannels, OneWayChannel, OneWayChannels, PushChannel } from './contract.ts'
import type { PushChannels, SyncChannel, SyncChannels } from './contract.ts'

/** The part of Electron's ipcRenderer that the bridge uses. */
export type RendererIpc = Pick<IpcRenderer, 'invoke' | 'send' | 'sendSync' | 'on' | 'removeListener'>

/** The four kinds of channels as typed functions. */
export function typedChannels(ipc: RendererIpc) {
  const invoke =
    <C extends InvokeChannel>(channel: C) =>
    async (...args: Parameters<InvokeChannels[C]>): Promise<ReturnType<InvokeChannels[C]>> => {
      try {
        return (await ipc.invoke(channel, ...args)) as ReturnType<InvokeChannels[C]>
      } catch (error) {
        throw new Error(handlersMessage(error, channel), { cause: error })
      }
    }
  const send =
    <C extends OneWayChannel>(channel: C) =>
    (...args: Parameters<OneWayChannels[C]>): void =>
      ipc.send(channel, ...args)
  const askNow = <C extends SyncChannel>(channel: C) => ipc.sendSync(channel) as ReturnType<SyncChannels[C]>
  /** The handler gets the payload only, never the channel's event. */
  const subscribe =
    <C extends PushChannel>(channel: C) =>
    (handler: PushChannels[C]): (() => void) => {
      const listener = (_event: unknown, ...payload: Parameters<PushChannels[C]>) =>
        (handler as (...args: Parameters<PushChannels[C]>) => void)(...payload)
      ipc.on(channel, listener)
      return () => void ipc.removeListener(channel, listener)
    }
  return { invoke, send, askNow, subscribe }
}

export type TypedChannels = ReturnType<typeof typedChannels>

/** Strips the prefix that Electron adds to a handler's error message. */
function handlersMessage(error: unknown, channel: string): string {
  const message = errorText(error)
  const prefix = `Error invoking remote method '${channel}': `
  return message.startsWith(prefix) ? message.slice(prefix.length) : message
}
