import { plainHeaders, toResponse, type TransportResponse } from '@/core/http-message'
import type { RequestTransport } from './transport'

export interface IpcRequest {
  correlationId: string
  method: string
  url: string
  headers?: Record<string, string>
  body?: string
}

export interface IpcAnswer {
  correlationId: string
  status: number
  /** A text, or a value that is parsed already. */
  body?: unknown
  error?: string
}

export interface MessageBridge {
  send(message: IpcRequest): void
  onResponse(handler: (answer: IpcAnswer) => void): void
}

interface Pending {
  resolve(response: TransportResponse): void
  reject(error: Error): void
}

const ANSWER_LIMIT_MS = 15_000

/** Sends each request as a message, and matches the answers by their id. */
export class IpcTransport implements RequestTransport {
  private readonly bridge: MessageBridge
  private readonly pending = new Map<string, Pending>()
  private counter = 0

  constructor(bridge: MessageBridge) {
    this.bridge = bridge
    bridge.onResponse((answer) => {
      const waiting = this.pending.get(answer.correlationId)
      if (answer.error) waiting?.reject(new Error(answer.error))
      else waiting?.resolve(toResponse(answer.status, answer.body))
    })
  }

  request(url: string, init: RequestInit = {}): Promise<TransportResponse> {
    const method = init.method ?? 'GET'
    const correlationId = `ipc_${Date.now()}_${++this.counter}`
    return new Promise((resolve, reject) => {
      const settled = () => {
        clearTimeout(timer)
        this.pending.delete(correlationId)
      }
      const entry: Pending = {
        resolve(response) {
          settled()
          resolve(response)
        },
        reject(error) {
          settled()
          reject(error)
        },
      }
      const timer = setTimeout(
        () => entry.reject(new Error(`IPC request timed out: ${method} ${url}`)),
        ANSWER_LIMIT_MS,
      )
      this.pending.set(correlationId, entry)
      try {
        this.bridge.send({
          correlationId,
          method,
          url,
          ...(init.headers ? { headers: plainHeaders(init.headers) } : {}),
          ...(typeof init.body === 'string' ? { body: init.body } : {}),
        })
      } catch (error) {
        entry.reject(error instanceof Error ? error : new Error(String(error)))
      }
    })
  }

  destroy(): void {
    for (const entry of Array.from(this.pending.values())) entry.reject(new Error('IPC transport destroyed'))
  }
}
