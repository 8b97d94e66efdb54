import {
  extractErrorMessage,
  RefreshingTransport,
  TransportError,
  type TransportOptions,
  type TransportRequest,
  type TransportResponse,
} from './transport'

/** Carries messages to whoever sends the requests, and its answers back. */
export interface MessageBridge {
  send(message: unknown): void
  onResponse(listener: (message: never) => void): void
}

interface ReplyMessage {
  correlationId?: string
  type?: string
  payload?: Partial<TransportResponse>
}

interface Pending {
  settle: (reply: TransportResponse) => void
  fail: (error: TransportError) => void
}

/** Sends requests as messages over a bridge, and matches its replies to them by their ids. */
export class ScribeIpcTransport extends RefreshingTransport {
  private readonly bridge: MessageBridge
  private readonly pending = new Map<string, Pending>()

  constructor(options: TransportOptions & { bridge: MessageBridge }) {
    super(options)
    this.bridge = options.bridge
    this.bridge.onResponse((message: ReplyMessage) => this.receive(message))
  }

  destroy(): void {
    const waiting = [...this.pending.values()]
    this.pending.clear()
    for (const { fail } of waiting) fail(new TransportError('Transport destroyed', 0))
  }

  protected async exchange(request: TransportRequest): Promise<TransportResponse> {
    const reply = await this.ask(request)
    if (reply.status >= 200 && reply.status <= 299) return reply
    const message = extractErrorMessage(reply.data, `Request failed with status ${reply.status}`)
    throw new TransportError(message, reply.status, reply.data)
  }

  private ask(request: TransportRequest): Promise<TransportResponse> {
    const correlationId = `${Date.now()}-${Math.random().toString(36).slice(2, 9).padEnd(7, '0')}`
    const body = this.bodyOf(request)
    return new Promise<TransportResponse>((resolve, reject) => {
      const timer = setTimeout(
        () => this.take(correlationId)?.fail(new TransportError('IPC request timed out', 408)),
        this.timeLimitOf(request, body),
      )
      this.pending.set(correlationId, {
        settle: (reply) => {
          clearTimeout(timer)
          resolve(reply)
        },
        fail: (error) => {
          clearTimeout(timer)
          reject(error)
        },
      })
      const payload = {
        method: request.method,
        url: request.url,
        headers: this.headersOf(request),
        body,
      }
      try {
        this.bridge.send({ correlationId, type: 'request', payload })
      } catch (error) {
        this.pending.delete(correlationId)
        clearTimeout(timer)
        throw error
      }
    })
  }

  private receive({ correlationId, type, payload }: ReplyMessage): void {
    if (type !== 'response' || !correlationId) return
    this.take(correlationId)?.settle({
      status: payload?.status ?? 0,
      data: payload?.data,
      headers: payload?.headers ?? {},
    })
  }

  private take(correlationId: string): Pending | undefined {
    const entry = this.pending.get(correlationId)
    this.pending.delete(correlationId)
    return entry
  }
}
