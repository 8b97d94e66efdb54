/*
 * Passes requests to another process and waits for the replies. `ask` registers a wait under a new
 * id and sends the message; `receive` completes the wait with the same id; `exchange` then turns a
 * status outside 200 to 299 into an error, which the base class uses for its refresh after a 401.
 */
import { PendingReplies } from '@common/pending-replies.ts'
import {
  extractErrorMessage,
  RefreshingTransport,
  TransportError,
  type TransportOptions,
  type TransportRequest,
  type TransportResponse,
} from './transport'

/** A message channel to the process that sends the requests. */
export interface MessageBridge {
  send(message: unknown): void
  onResponse(listener: (message: never) => void): void
}

interface ReplyMessage {
  correlationId?: string
  type?: string
  payload?: Partial<TransportResponse>
}

/** Sends requests as messages over a bridge, and matches replies to requests by id. */
export class ScribeIpcTransport extends RefreshingTransport {
  private readonly bridge: MessageBridge
  private readonly pending = new PendingReplies<TransportResponse>()

  constructor(options: TransportOptions & { bridge: MessageBridge }) {
    super(options)
    this.bridge = options.bridge
    this.bridge.onResponse((message: ReplyMessage) => this.receive(message))
  }

  destroy(): void {
    // Requests still waiting fail with status 0, which is not an HTTP status.
    this.pending.rejectAll(() => new TransportError('Transport destroyed', 0))
  }

  protected async exchange(request: TransportRequest): Promise<TransportResponse> {
    const reply = await this.ask(request)
    if (reply.status >= 200 && reply.status <= 299) return reply
    const message = extractErrorMessage(reply.data, `Request failed with status ${reply.status}`)
    throw new TransportError(message, reply.status, reply.data)
  }

  private ask(request: TransportRequest): Promise<TransportResponse> {
    // Padding keeps the random part at seven characters: 0.5 gives "i" in base 36, padded to
    // "i000000".
    const correlationId = `${Date.now()}-${Math.random().toString(36).slice(2, 9).padEnd(7, '0')}`
    const body = this.bodyOf(request)
    const payload = { method: request.method, url: request.url, headers: this.headersOf(request), body }
    return this.pending.wait(correlationId, {
      limitMs: this.timeLimitOf(request, body),
      // `toErrorResponse` maps 408 to a `network_error`.
      timeoutError: () => new TransportError('IPC request timed out', 408),
      send: () => this.bridge.send({ correlationId, type: 'request', payload }),
    })
  }

  private receive({ correlationId, type, payload }: ReplyMessage): void {
    if (type !== 'response' || !correlationId) return
    // A reply without a status gets 0, so `exchange` rejects it.
    this.pending.resolve(correlationId, {
      status: payload?.status ?? 0,
      data: payload?.data,
      headers: payload?.headers ?? {},
    })
  }
}
