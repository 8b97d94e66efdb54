import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import { WebSocketServer, type WebSocket } from 'ws'
import { parseJson } from '../../../common/parse-json.ts'
import { matchPath } from '../server.ts'
import type { Conversation, Line } from './conversation.ts'
import type { Envelope } from './turn.ts'

/** Returns the session, or the HTTP status to reject it with. */
type Admit = (token: string, sessionId: string) => Conversation | number

/**
 * A page sees a rejected upgrade only as code 1006, so every socket is accepted, and then closed with 4000 plus the
 * HTTP status if it is rejected.
 */
export class AgentSockets {
  /** How many sockets were ever opened. */
  opened = 0
  /** Close codes for the next sockets, whatever their token. */
  refusals: number[] = []
  private readonly server = new WebSocketServer({ noServer: true })
  private readonly admit: Admit
  private readonly log: (envelope: Envelope) => void

  constructor(admit: Admit, log: (envelope: Envelope) => void) {
    this.admit = admit
    this.log = log
  }

  get openCount(): number {
    return this.server.clients.size
  }

  upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): boolean {
    const url = new URL(request.url ?? '/', `http://${request.headers.host}`)
    const sessionId = matchPath('/korvath/ws/vantri/session/:id/', url.pathname)?.['id']
    if (sessionId)
      this.server.handleUpgrade(request, socket, head, (ws) => this.serve(ws, sessionId, url.origin))
    return Boolean(sessionId)
  }

  /** Sends an unsolicited envelope, such as a keep-alive or an error. */
  push(envelope: Envelope): void {
    for (const socket of this.server.clients) socket.send(JSON.stringify(envelope))
  }

  close(code: number): void {
    for (const socket of this.server.clients) socket.close(code)
  }

  /** Drops the connections without a close frame, like a lost network. */
  cut(): void {
    for (const socket of this.server.clients) socket.terminate()
  }

  private serve(socket: WebSocket, sessionId: string, origin: string): void {
    this.opened++
    const closed = new AbortController()
    const line: Line = {
      origin,
      closed: closed.signal,
      write: (envelope) => socket.send(JSON.stringify(envelope)),
    }
    let conversation: Conversation | undefined
    socket.on('close', () => closed.abort())
    socket.on('error', () => socket.terminate())
    socket.on('message', (frame: Buffer) => {
      if (socket.readyState !== socket.OPEN) return
      const envelope = parseJson(frame.toString()) as Envelope | undefined
      if (!envelope)
        return line.write({ ev: 'err', data: { code: 'parsing', msg: 'The frame is not JSON.' } })
      this.log(envelope)
      if (conversation) return void conversation.receive(envelope, line)
      if (envelope.ev !== 'auth') return socket.close(4001, 'Authenticate first')
      const admitted = this.admit(String(envelope.data?.['token']), sessionId)
      if (this.refusals.length > 0) return socket.close(this.refusals.shift())
      if (typeof admitted === 'number') return socket.close(4000 + admitted)
      conversation = admitted
      line.write({ ev: 'conn', _id: String(Date.now()), ts: Date.now() })
    })
  }
}
