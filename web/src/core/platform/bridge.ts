import type { BridgeObjects } from '@bridge/contract.ts'

/** Members that other embedding hosts provide in addition to, or instead of, the desktop host's. */
interface OtherHosts {
  scribeApi: {
    onStart: (handler: () => void) => void
    onStop: (handler: () => void) => void
    reportStatus: (status: string) => void
  }
  printApi: { printHtml: (html: string) => void | Promise<void> }
  storageApi: {
    set: (key: string, value: string) => void
    remove: (key: string) => void
    clear: () => void
  }
}

type Members<N> = (N extends keyof BridgeObjects ? BridgeObjects[N] : unknown) &
  (N extends keyof OtherHosts ? OtherHosts[N] : unknown)

/** The host's objects on the page's window: in a plain browser there are none, and a host may lack members. */
type PageBridge = { [N in keyof BridgeObjects | keyof OtherHosts]?: Partial<Members<N>> }

declare global {
  interface Window extends PageBridge {}
}

type FunctionOf<T> = T extends (...args: infer A) => infer R ? (...args: A) => R : never

/**
 * A bridge object's member, if the host provides it. Don't cache the result: the host may add objects later.
 *
 *     const write = hostMember('clipboardApi', 'write')
 *     if (write) await write({ text })
 */
export function hostMember<N extends keyof PageBridge, M extends keyof Members<N> & string>(
  object: N,
  name: M,
): FunctionOf<Members<N>[M]> | undefined {
  const owner = window[object] as Record<string, unknown> | undefined
  const member = owner?.[name]
  return typeof member === 'function' ? (member.bind(owner) as FunctionOf<Members<N>[M]>) : undefined
}

export const nothing = () => {}
