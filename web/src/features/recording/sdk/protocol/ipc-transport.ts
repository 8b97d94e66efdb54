/*
 * Carries each request as a message over a bridge and waits for the message that answers it. The
 * constructor registers one handler, which passes a reply to the wait with the same correlationId.
 * For each request, exchange builds the message and ask sends it; the wait then ends with a reply,
 * a failed send, an abort, the time limit or destroy, whichever comes first. A reply is finally
 * checked and reshaped into the RawResponse of the base class.
 */
import { bytesToBase64 } from '@common/base64.ts'
import { messageOf } from '@common/error-text.ts'
import { isWebPage } from '@common/is-web-page.ts'
import { PendingReplies } from '@common/pending-replies.ts'
import { TransportError } from '../errors'
import { BaseTransport, webPageError, type RawResponse } from './base-transport'
import type { ProtocolRequest, TransportOptions } from './transport'

export interface IpcRequestMessage {
  correlationId: string
  method: string
  url: string
  headers: Record<string, string>
  body?: unknown
  /** The file in Base64. */
  blobData?: string
  uploadFormFields?: Record<string, string>
  uploadFileFieldName?: string
  uploadFileName?: string
}

export interface IpcResponseMessage {
  correlationId: string
  status: number
  headers?: Record<string, string>
  body?: unknown
  /**
   * If this is not empty, the request fails with this text, whatever the status.
   */
  error?: string
}

export interface IpcBridge {
  /**
   * May throw or reject; either one fails the request that is being sent.
   */
  send(message: IpcRequestMessage): void | Promise<void>
  onResponse(handler: (message: IpcResponseMessage) => void): void
}

/** Carries the session protocol over a bridge that sends the requests for the page. */
export class ProtocolIpcTransport extends BaseTransport {
  protected readonly labels = { retry: 'IPC Retry attempt', failure: 'IPC error' }
  private readonly bridge: IpcBridge
  private readonly pending = new PendingReplies<IpcResponseMessage>()
  /**
   * Keeps ids distinct when several requests start in the same millisecond.
   */
  private counter = 0

  constructor(options: TransportOptions & { bridge: IpcBridge }) {
    super(options)
    this.bridge = options.bridge
    this.bridge.onResponse((message) => this.pending.resolve(message.correlationId, message))
  }

  destroy(): void {
    this.pending.rejectAll(() => new TransportError('IPC transport destroyed'))
  }

  protected async exchange(request: ProtocolRequest, headers: Record<string, string>): Promise<RawResponse> {
    const { method, url, isUpload = false } = request
    const correlationId = `ipc_${Date.now()}_${++this.counter}`
    // The file is encoded before ask starts the clock, so the time this takes does not count
    // towards the 15 seconds.
    const message = { correlationId, method, url, headers, ...(await contentOf(request)) }
    this.debug('[ZozivoZOV] IPC Request:', { correlationId, url, method, isUpload })
    const reply = await this.ask(message, request.signal)
    this.debug('[ZozivoZOV] IPC Response:', { correlationId, status: reply.status })
    if (reply.error) throw new TransportError(reply.error, { url, method })
    // Any status below 400 counts as success here, so a 302 does too, unlike with fetch, where ok
    // means 200 to 299.
    if (reply.status < 400 && isWebPage(reply.body)) throw webPageError({ url, method })
    return {
      status: reply.status,
      reason: '',
      headers: reply.headers ?? {},
      succeeded: reply.status < 400,
      // The body arrives as a value and not as JSON text, so nothing is parsed.
      data: () => reply.body,
      problem: () => reply.body,
    }
  }

  private async ask(message: IpcRequestMessage, signal?: AbortSignal): Promise<IpcResponseMessage> {
    const { correlationId, url } = message
    const failure = (text: string) => new TransportError(text, { correlationId, url })
    const fail = (text: string) => this.pending.reject(correlationId, failure(text))
    const abort = () => fail(messageOf(signal?.reason))
    // The wait is registered before the message is sent, so that a bridge that replies at once
    // finds it.
    const reply = this.pending.wait(correlationId, {
      limitMs: 15_000,
      timeoutError: () => failure('IPC request timed out after 15s'),
    })
    // The async wrapper turns a synchronous throw from send into a rejection, so one catch covers
    // both kinds of failure. It is not awaited, as a reply may arrive before send has settled.
    const sent = (async () => this.bridge.send(message))()
    sent.catch((error: unknown) => fail(`Failed to send IPC request: ${messageOf(error)}`))
    // A signal that is already aborted fires no further event, so the listener alone would miss
    // it.
    if (signal?.aborted) abort()
    signal?.addEventListener('abort', abort)
    try {
      return await reply
    } finally {
      // The signal can outlive this attempt, and each retry would otherwise leave one more
      // listener on it.
      signal?.removeEventListener('abort', abort)
    }
  }
}

/**
 * The field and file names travel only with form fields; a plain upload carries just the Base64
 * data.
 */
async function contentOf(request: ProtocolRequest): Promise<Partial<IpcRequestMessage>> {
  const { uploadBlob, uploadFormFields, uploadFileFieldName = 'file', uploadFileName = '' } = request
  if (!uploadBlob) return request.body === undefined ? {} : { body: request.body }
  return {
    blobData: bytesToBase64(new Uint8Array(await uploadBlob.arrayBuffer())),
    ...(uploadFormFields && { uploadFormFields, uploadFileFieldName, uploadFileName }),
  }
}
