/*
 * Carries requests over a channel that only passes messages. `request` sends a message under a new
 * id and leaves a waiting promise in `pending`; the handler set in the constructor settles it when
 * a response with that id arrives. Without one it rejects after 15 seconds, or earlier on
 * `destroy`.
 */
import { PendingReplies } from '@common/pending-replies.ts'
import { plainHeaders, toResponse, type TransportResponse } from '@/core/http-message'

export interface IpcRequest {
  correlationId: string
  method: string
  url: string
  headers?: Record<string, string>
  body?: string
}

export interface IpcResponse {
  correlationId: string
  status: number
  /** A string, or an already parsed value. */
  body?: unknown
  error?: string
}

export interface MessageBridge {
  send(message: IpcRequest): void
  onResponse(handler: (response: IpcResponse) => void): void
}

const ANSWER_LIMIT_MS = 15_000

/** Sends each request as a message, and matches responses by id. */
export class IpcTransport {
  private readonly bridge: MessageBridge
  private readonly pending = new PendingReplies<TransportResponse>()
  private counter = 0

  constructor(bridge: MessageBridge) {
    this.bridge = bridge
    bridge.onResponse((response) => {
      // An `error` wins over status and body. A status such as 404 without one still resolves, so
      // callers must look at it.
      if (response.error) this.pending.reject(response.correlationId, new Error(response.error))
      else this.pending.resolve(response.correlationId, toResponse(response.status, response.body))
    })
  }

  request(url: string, init: RequestInit = {}): Promise<TransportResponse> {
    const method = init.method ?? 'GET'
    // The counter keeps two requests of the same millisecond apart.
    const correlationId = `ipc_${Date.now()}_${++this.counter}`
    return this.pending.wait(correlationId, {
      limitMs: ANSWER_LIMIT_MS,
      timeoutError: () => new Error(`IPC request timed out: ${method} ${url}`),
      send: () =>
        this.bridge.send({
          correlationId,
          method,
          url,
          ...(init.headers ? { headers: plainHeaders(init.headers) } : {}),
          ...(typeof init.body === 'string' ? { body: init.body } : {}),
        }),
    })
  }

  destroy(): void {
    this.pending.rejectAll(() => new Error('IPC transport destroyed'))
  }
}
