import { EventEmitter } from 'node:events'
import type { Readable, Writable } from 'node:stream'
import type { HelperLink } from '../contracts.ts'
import {
  createMessage,
  encodeFrame,
  FrameReader,
  validateMessage,
  type BridgeError,
  type BridgeMessage,
} from './messages.ts'
import { PendingRequests } from './pending-requests.ts'
import { SocketTransport, type SocketOptions } from './socket-transport.ts'

/** "stdio" uses the streams of the current helper process; the other roles use TCP. */
type NativeBridgeOptions = { role: 'stdio' } | SocketOptions

interface BridgeEvents {
  connected: []
  disconnected: [reason: string]
  message: [message: BridgeMessage]
  event: [name: string, payload: unknown]
  error: [error: Error]
}

export interface Responder {
  ok: (payload: unknown) => void
  error: (error: BridgeError) => void
}

interface StreamPair {
  stdioInput: Readable
  stdioOutput: Writable
  removeListeners(): void
}

const defaultTimeoutMs = 10_000

/** The host's side of the connection to the native helper. */
export class NativeBridge implements HelperLink {
  /** Called for every frame that can't be parsed or handled, on any bridge. */
  static onParseError: ((error: Error) => void) | null = null

  private readonly emitter = new EventEmitter<BridgeEvents>()
  private readonly opts: NativeBridgeOptions
  private readonly sockets: SocketTransport | null
  private stdio: StreamPair | null = null
  private readonly inbound = new FrameReader()
  private readonly pending = new PendingRequests()
  private disposed = false

  constructor(opts: NativeBridgeOptions) {
    this.opts = opts
    this.sockets =
      opts.role === 'stdio'
        ? null
        : new SocketTransport(opts, {
            connected: () => {
              this.inbound.clear()
              this.emitter.emit('connected')
            },
            data: (chunk) => this.onData(chunk),
            lost: () => this.failPending(),
            disconnected: (reason) => this.emitter.emit('disconnected', reason),
            error: (error) => this.emitError(error),
          })
  }

  on<E extends keyof BridgeEvents>(event: E, listener: (...args: BridgeEvents[E]) => void): this {
    this.emitter.on(event, listener as never)
    return this
  }

  once<E extends keyof BridgeEvents>(event: E, listener: (...args: BridgeEvents[E]) => void): this {
    this.emitter.once(event, listener as never)
    return this
  }

  off<E extends keyof BridgeEvents>(event: E, listener: (...args: BridgeEvents[E]) => void): this {
    this.emitter.off(event, listener as never)
    return this
  }

  isConnected(): boolean {
    return this.writable() !== null
  }

  getServerAddress() {
    return this.sockets?.address ?? null
  }

  async start(): Promise<void> {
    this.assertUsable()
    await this.sockets?.start()
  }

  /** Switches to a new helper process: `input` is its stdout, `output` its stdin. */
  attachStdio(input: Readable, output: Writable): void {
    this.assertUsable()
    if (this.opts.role !== 'stdio') throw new Error('attachStdio is only valid when role is "stdio"')
    this.detachStdio('replaced')
    const removals = [
      listen(input, 'data', (chunk: Buffer | string) => this.onData(chunk)),
      listen(input, 'end', () => this.onStdioClosed('stdio-end')),
      listen(input, 'close', () => this.onStdioClosed('stdio-closed')),
      listen(output, 'close', () => this.onStdioClosed('stdio-output-closed')),
      ...[input, output].map((stream) => listen(stream, 'error', (error: Error) => this.emitError(error))),
    ]
    this.stdio = {
      stdioInput: input,
      stdioOutput: output,
      removeListeners: () => removals.forEach((remove) => remove()),
    }
    this.inbound.clear()
    this.emitter.emit('connected')
  }

  async stop(): Promise<void> {
    const socketsStopped = this.sockets?.stop()
    this.detachStdio('stop')
    await socketsStopped
  }

  /** The bridge can't be reused afterwards. */
  dispose(): void {
    this.disposed = true
    void this.stop()
    this.emitter.removeAllListeners()
    this.pending.failAll('Bridge disposed while awaiting response')
  }

  sendEvent(name: string, payload: unknown): void {
    console.log('[NativeBridge] sendEvent', name, payload)
    this.writeMessage(createMessage({ kind: 'event', name, payload }))
  }

  onReceive(handler: (name: string, payload: unknown) => void): () => void {
    this.on('event', handler)
    return () => void this.off('event', handler)
  }

  onRequest(handler: (name: string, payload: unknown, responder: Responder) => void): () => void {
    const listener = (message: BridgeMessage) => {
      if (message.kind !== 'request') return
      handler(message.name, message.payload, {
        ok: (payload) => this.respondOk(message.id, payload),
        error: (error) => this.respondError(message.id, error),
      })
    }
    this.on('message', listener)
    return () => void this.off('message', listener)
  }

  async request(name: string, payload: unknown, { timeoutMs = defaultTimeoutMs } = {}): Promise<unknown> {
    if (!this.isConnected()) throw new Error('NativeBridge is not connected')
    const message = createMessage({ kind: 'request', name, payload })
    const response = this.pending.wait(message.id, name, timeoutMs)
    try {
      this.writeMessage(message)
    } catch (error) {
      this.pending.fail(message.id, error instanceof Error ? error : new Error('Failed to write request'))
    }
    return response
  }

  respondOk(requestId: string, payload: unknown): void {
    this.writeMessage(createMessage({ kind: 'response', replyTo: requestId, ok: true, payload }))
  }

  respondError(requestId: string, error: BridgeError): void {
    this.writeMessage(createMessage({ kind: 'response', replyTo: requestId, ok: false, error }))
  }

  ping(): void {
    this.writeMessage(createMessage({ kind: 'ping' }))
  }

  private assertUsable(): void {
    if (this.disposed) throw new Error('NativeBridge is disposed')
  }

  private writable(): Writable | null {
    const output = this.stdio?.stdioOutput
    return this.sockets?.current ?? (output && !output.destroyed ? output : null)
  }

  private writeMessage(message: BridgeMessage): void {
    const stream = this.writable()
    if (!stream) throw new Error('NativeBridge is not connected')
    stream.write(encodeFrame(message))
  }

  private onData(chunk: Buffer | string): void {
    this.inbound.add(chunk)
    for (let body = this.inbound.next(); body; body = this.inbound.next()) {
      if (body === 'invalid') {
        this.emitError(new Error('Invalid frame length'))
        this.closeActiveTransport('invalid-frame')
        return
      }
      try {
        const message = validateMessage(JSON.parse(body.toString('utf8')))
        if (message) this.dispatchMessage(message)
      } catch (thrown) {
        const error = thrown instanceof Error ? thrown : new Error('Failed to parse message')
        this.emitError(error)
        NativeBridge.onParseError?.(error)
      }
    }
  }

  private dispatchMessage(message: BridgeMessage): void {
    this.emitter.emit('message', message)
    if (message.kind === 'ping') this.writeMessage(createMessage({ kind: 'pong' }))
    else if (message.kind === 'event') this.emitter.emit('event', message.name, message.payload)
    else if (message.kind === 'response') this.pending.settleResponse(message)
  }

  private closeActiveTransport(reason: string): void {
    this.inbound.clear()
    this.sockets?.closeSocket(reason)
    this.detachStdio(reason)
  }

  private onStdioClosed(reason: string): void {
    this.failPending()
    this.detachStdio(reason)
  }

  /** Leaves the process running, since it may be recording. */
  private detachStdio(reason: string): void {
    const { stdio } = this
    if (!stdio) return
    this.stdio = null
    stdio.removeListeners()
    // A late write may still fail, and a process blocks when its output is not read.
    for (const stream of [stdio.stdioInput, stdio.stdioOutput]) stream.on('error', () => {})
    stdio.stdioInput.resume()
    this.emitter.emit('disconnected', reason)
  }

  private failPending(): void {
    this.pending.failAll('NativeBridge disconnected while awaiting response')
  }

  /** Without a listener an "error" event would be thrown. */
  private emitError(error: Error): void {
    if (this.emitter.listenerCount('error')) this.emitter.emit('error', error)
  }
}

function listen<Args extends never[]>(
  stream: NodeJS.EventEmitter,
  event: string,
  listener: (...args: Args) => void,
): () => void {
  stream.on(event, listener as (...args: unknown[]) => void)
  return () => void stream.off(event, listener as (...args: unknown[]) => void)
}
