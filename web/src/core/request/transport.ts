import { IpcTransport, type MessageBridge } from './ipc-transport'

/** What callers use of an answer. Status 0 means that none came. */
export interface TransportResponse {
  status: number
  /** True from 200 to 299. */
  ok: boolean
  json(): Promise<unknown>
  text(): Promise<string>
}

/** The way on which requests leave the page: its own HTTP client, a message bridge, or the desktop host. */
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
  shared?.destroy?.()
  shared = transport
}

export function configureTransport(config: { mode: 'http' } | { mode: 'ipc'; bridge: MessageBridge }): void {
  setTransport(config.mode === 'ipc' ? new IpcTransport(config.bridge) : new FetchTransport())
}
