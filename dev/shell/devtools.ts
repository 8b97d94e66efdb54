// The DevTools protocol over Chromium's debugging pipe (fd 3 in, fd 4 out; NUL-separated JSON). No port is opened, and
// Chromium exits by itself when this process does.
import { spawn, type ChildProcess } from 'node:child_process'
import { EventEmitter } from 'node:events'
import type { Readable, Writable } from 'node:stream'
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js'

type Commands = ProtocolMapping.Commands
type Events = ProtocolMapping.Events
type Params<M extends keyof Commands> = Commands[M]['paramsType'][0]
type Result<M extends keyof Commands> = Commands[M]['returnType']

interface Message {
  id?: number
  sessionId?: string
  method?: string
  params?: unknown
  result?: unknown
  error?: { message: string }
}

interface Waiting {
  method: string
  sessionId: string | undefined
  done: (result: unknown) => void
  fail: (error: Error) => void
}

/** The session with one target. The pipe's `root` is the browser's own session. */
export class DevToolsSession extends EventEmitter {
  private readonly pipe: DevToolsPipe
  readonly id: string | undefined

  constructor(pipe: DevToolsPipe, id?: string) {
    super()
    this.setMaxListeners(0)
    this.pipe = pipe
    this.id = id
  }

  send<M extends keyof Commands>(method: M, params?: Params<M>): Promise<Result<M>> {
    return this.pipe.send(method, params, this.id) as Promise<Result<M>>
  }

  /**
   * Rejects pending calls. A crashed page only responds once it is reloaded, and pending calls would block that reload.
   */
  failWaiting(reason: string): void {
    this.pipe.failWaiting(reason, this.id)
  }

  when<E extends keyof Events>(event: E, listener: (payload: Events[E][0]) => void): () => void {
    this.on(event, listener)
    return () => this.off(event, listener)
  }
}

export class DevToolsPipe {
  readonly root = new DevToolsSession(this)
  readonly exited: Promise<number | null>
  private readonly child: ChildProcess
  private readonly sessions = new Map<string, DevToolsSession>()
  private readonly waiting = new Map<number, Waiting>()
  private nextId = 1
  /** The chunks of an incomplete message. Joined only once, since messages can be many megabytes. */
  private parts: Buffer[] = []

  constructor(executable: string, args: string[]) {
    this.child = spawn(executable, ['--remote-debugging-pipe', ...args], {
      stdio: ['ignore', 'ignore', process.env['SHELL_DEBUG'] ? 'inherit' : 'ignore', 'pipe', 'pipe'],
      // Ctrl-C in a terminal reaches the whole group; the host must be the one that closes the browser
      detached: true,
    })
    ;(this.child.stdio[4] as Readable).on('data', (chunk: Buffer) => this.feed(chunk))
    this.input.on('error', () => {})
    this.exited = new Promise((resolve) => {
      const ended = (code: number | null) => {
        this.failWaiting('the browser has ended')
        resolve(code)
      }
      this.child.once('exit', ended)
      this.child.once('error', (error) => {
        console.error('[shell] Chromium did not start', error)
        ended(null)
      })
    })
  }

  /** With its pages and helpers, which are in its process group. */
  kill(): void {
    if (this.child.pid) process.kill(-this.child.pid, 'SIGKILL')
  }

  session(id: string): DevToolsSession {
    let session = this.sessions.get(id)
    if (!session) this.sessions.set(id, (session = new DevToolsSession(this, id)))
    return session
  }

  send(method: string, params: unknown, sessionId?: string): Promise<unknown> {
    const id = this.nextId++
    return new Promise((done, fail) => {
      this.waiting.set(id, { method, sessionId, done, fail })
      this.input.write(JSON.stringify({ id, method, params, sessionId }) + '\0')
    })
  }

  /** Rejects the pending calls of one session, or of all. */
  failWaiting(reason: string, sessionId?: string): void {
    for (const [id, waiting] of this.waiting) {
      if (sessionId !== undefined && waiting.sessionId !== sessionId) continue
      this.waiting.delete(id)
      waiting.fail(new Error(`${waiting.method}: ${reason}`))
    }
  }

  private get input(): Writable {
    return this.child.stdio[3] as Writable
  }

  private feed(chunk: Buffer): void {
    let rest = chunk
    for (let end = rest.indexOf(0); end >= 0; end = rest.indexOf(0)) {
      const text = Buffer.concat([...this.parts, rest.subarray(0, end)]).toString()
      this.parts = []
      rest = rest.subarray(end + 1)
      this.take(JSON.parse(text) as Message)
    }
    if (rest.length) this.parts.push(rest)
  }

  private take(message: Message): void {
    if (message.id === undefined) {
      const session = message.sessionId ? this.session(message.sessionId) : this.root
      session.emit(message.method!, message.params)
      return
    }
    const waiting = this.waiting.get(message.id)
    this.waiting.delete(message.id)
    if (message.error) waiting?.fail(new Error(`${waiting.method}: ${message.error.message}`))
    else waiting?.done(message.result)
  }
}
