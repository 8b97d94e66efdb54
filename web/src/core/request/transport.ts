/*
 * Keeps the one transport that requests share. Until another is set, the first call of
 * getTransport creates one that uses fetch. Switching replaces it for later calls, while code that
 * kept the old object still uses that one.
 */
import type { TransportResponse } from '@/core/http-message'
import { IpcTransport, type MessageBridge } from './ipc-transport'

/** How requests leave the page: through its own HTTP client, a message bridge, or the desktop host. */
export interface RequestTransport {
  request(url: string, init?: RequestInit): Promise<TransportResponse>
  destroy?(): void
}

export class FetchTransport implements RequestTransport {
  request(url: string, init?: RequestInit): Promise<TransportResponse> {
    return fetch(url, init)
  }
}

let shared: RequestTransport | null = null

export function getTransport(): RequestTransport {
  shared ??= new FetchTransport()
  return shared
}

export function setTransport(transport: RequestTransport): void {
  // The old transport is destroyed before it is replaced, so pass a new instance, not the one in
  // use.
  shared?.destroy?.()
  shared = transport
}

export function configureTransport(config: { mode: 'http' } | { mode: 'ipc'; bridge: MessageBridge }): void {
  setTransport(config.mode === 'ipc' ? new IpcTransport(config.bridge) : new FetchTransport())
}
