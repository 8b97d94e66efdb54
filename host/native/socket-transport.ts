/*
 * Keeps a TCP connection alive for its owner and passes on what happens through callbacks. Both
 * roles lead to attachSocket, which makes a socket the current one and wires its events. An
 * unexpected close of a client socket leads to a delayed reconnect if that is enabled, and a
 * server error to a delayed new listen. The stopped flag is shared by all of these paths: each
 * asynchronous step checks it when it resumes, so stop() also holds for work already under way.
 */
import { connect, createServer, type AddressInfo, type Server, type Socket } from 'node:net'

export interface SocketOptions {
  role: 'client' | 'server'
  host: string
  port: number
  /** Client: reconnect after the socket closes. */
  autoReconnect?: boolean
  reconnectBaseDelayMs?: number
  reconnectMaxDelayMs?: number
  /** Server: a new client replaces the current one. Defaults to true. */
  singleClient?: boolean
  /** Server: listen again after an error. Defaults to true. */
  autoRestart?: boolean
  restartBaseDelayMs?: number
  restartMaxDelayMs?: number
}

/**
 * A close by the peer calls lost and then disconnected; a close by this side calls only
 * disconnected, with the reason given.
 */
interface SocketEvents {
  connected(): void
  data(chunk: Buffer): void
  /** The peer closed the socket, or the connection failed. */
  lost(): void
  disconnected(reason: string): void
  error(error: Error): void
}

/** One TCP connection at a time, as client or server, with reconnection. */
export class SocketTransport {
  private socket: Socket | null = null
  private server: Server | null = null
  private stopped = false
  /**
   * The exponent of the next delay. It returns to 0 once a socket is attached, so a later loss
   * starts again with the short delay.
   */
  private reconnectAttempt = 0
  private reconnectTimer: NodeJS.Timeout | undefined
  private restartAttempt = 0
  private restartTimer: NodeJS.Timeout | undefined
  private readonly opts: SocketOptions
  private readonly events: SocketEvents

  constructor(opts: SocketOptions, events: SocketEvents) {
    this.opts = opts
    this.events = events
  }

  /** The socket that can be written to. */
  get current(): Socket | null {
    return this.socket && !this.socket.destroyed ? this.socket : null
  }

  /**
   * Null before listening and after closing. With port 0 in the options, this is where the port
   * chosen by the system can be read.
   */
  get address(): AddressInfo | null {
    const address = this.server?.address()
    return typeof address === 'object' ? (address ?? null) : null
  }

  /** The caller must handle a failure of this first attempt. */
  start(): Promise<void> {
    this.stopped = false
    return this.opts.role === 'client' ? this.connectClient() : this.listenServer()
  }

  /** Also cancels a connect or listen that is in progress. */
  async stop(): Promise<void> {
    this.stopped = true
    clearTimeout(this.reconnectTimer)
    clearTimeout(this.restartTimer)
    this.reconnectAttempt = 0
    this.restartAttempt = 0
    // Comes before closeServer, because server.close() calls back only once its connections have
    // ended; an open client would keep stop() waiting.
    this.closeSocket('stop')
    await this.closeServer()
  }

  closeSocket(reason: string): void {
    const { socket } = this
    if (!socket) return
    // Cleared, and the listeners removed, before destroy(), so that a deliberate close never
    // reaches onSocketClosed and starts no reconnect. The empty error handler stays because Node
    // throws an "error" event that has no listener.
    this.socket = null
    socket.removeAllListeners()
    socket.on('error', () => {})
    socket.destroy()
    this.events.disconnected(reason)
  }

  /**
   * Also resolves if stop() was called during the connect; the socket is then destroyed and
   * connected() is never called.
   */
  private connectClient(): Promise<void> {
    return new Promise((resolve, reject) => {
      const socket = connect(this.opts.port, this.opts.host)
      socket.once('error', reject)
      socket.once('connect', () => {
        socket.off('error', reject)
        if (this.stopped) socket.destroy()
        else this.attachSocket(socket)
        resolve()
      })
    })
  }

  private listenServer(): Promise<void> {
    return new Promise((resolve, reject) => {
      const server = createServer((socket) => this.accept(socket))
      server.once('error', reject)
      server.listen(this.opts.port, this.opts.host, () => {
        // From here on the promise is settled, so later errors go to the handler below, which
        // reports them and restarts the server.
        server.off('error', reject)
        resolve()
        if (this.stopped) {
          server.close()
          return
        }
        server.on('error', (error) => {
          this.events.error(error)
          this.restartServer()
        })
        this.server = server
        this.restartAttempt = 0
      })
    })
  }

  private accept(socket: Socket): void {
    if (this.stopped) {
      socket.destroy()
      return
    }
    // The old client is closed first, so the owner sees its disconnected() before the connected()
    // of the new one.
    if (this.opts.singleClient !== false && this.current) this.closeSocket('replaced-by-new-client')
    this.attachSocket(socket)
  }

  private attachSocket(socket: Socket): void {
    clearTimeout(this.reconnectTimer)
    this.reconnectAttempt = 0
    this.socket = socket
    socket.setNoDelay(true)
    socket.on('data', (chunk) => this.events.data(chunk))
    socket.on('error', (error) => this.events.error(error))
    socket.on('close', () => this.onSocketClosed(socket))
    this.events.connected()
  }

  private onSocketClosed(socket: Socket): void {
    // A socket that is no longer current must not clear its successor or report it as lost.
    if (this.socket !== socket) return
    this.socket = null
    this.events.lost()
    this.events.disconnected('socket-closed')
    this.scheduleReconnect()
  }

  private scheduleReconnect(): void {
    if (this.opts.role !== 'client' || !this.opts.autoReconnect || this.stopped) return
    const { reconnectBaseDelayMs = 250, reconnectMaxDelayMs = 5000 } = this.opts
    // With the defaults, the delays are 250, 500, 1000, 2000 and 4000 ms, then 5000 for each
    // further attempt.
    const delay = Math.min(reconnectMaxDelayMs, reconnectBaseDelayMs * 2 ** this.reconnectAttempt++)
    clearTimeout(this.reconnectTimer)
    this.reconnectTimer = setTimeout(() => {
      if (this.stopped) return
      // A failed attempt emits no close to onSocketClosed, since the socket was never attached, so
      // the next try has to be scheduled here.
      this.connectClient().catch((error: unknown) => {
        this.events.error(asError(error, 'Reconnect failed'))
        this.scheduleReconnect()
      })
    }, delay)
  }

  private restartServer(): void {
    if (this.opts.autoRestart === false || this.stopped) return
    const { restartBaseDelayMs = 250, restartMaxDelayMs = 5000 } = this.opts
    const delay = Math.min(restartMaxDelayMs, restartBaseDelayMs * 2 ** this.restartAttempt++)
    const listenAgain = () => {
      if (this.stopped) return
      this.listenServer().catch((error: unknown) => {
        this.events.error(asError(error, 'Server restart failed'))
        this.restartServer()
      })
    }
    // The old server is closed before the delay starts, so that the port is free for the new one.
    // A stop() during the closing is caught by the check in listenAgain.
    void this.closeServer().then(() => {
      clearTimeout(this.restartTimer)
      this.restartTimer = setTimeout(listenAgain, delay)
    })
  }

  private async closeServer(): Promise<void> {
    const { server } = this
    this.server = null
    if (server) await new Promise<void>((closed) => server.close(() => closed()))
  }
}

const asError = (error: unknown, otherwise: string) => (error instanceof Error ? error : new Error(otherwise))
