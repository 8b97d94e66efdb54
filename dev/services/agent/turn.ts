import { randomUUID } from 'node:crypto'
import { sleep } from '../../../common/sleep.ts'

export type Json = Record<string, unknown>

export interface Envelope {
  ev: string
  ct?: string
  _id?: string
  ts?: number
  data?: Json
}

export interface UploadedFile {
  type: string
  bytes: Uint8Array
}

/** What the user sent. */
export interface Question {
  text: string
  files: UploadedFile[]
  /** The result of an elicitation, as returned by the client. */
  toolResult?: Json
}

export interface ToolResult<T = Json> {
  isError?: boolean
  /** The tool's value, or {code, message} of its failure. */
  structuredContent: T
}

export interface Elicitation {
  tool_id: string
  component: string
  input: Json
  /** The one field that the answer fills. */
  field: string
  answer?: string
}

/** Writes the reply to one question. "eos" follows when it returns. */
export type ReplyScript = (turn: Turn) => void | Promise<void>

/** One reply of the agent. All its parts, tool calls included, carry the same message id. */
export class Turn {
  readonly messageId = `message-${randomUUID()}`
  readonly question: Question
  /** The `session_context` that the session was created with. */
  readonly context: Json
  readonly elicitations: Elicitation[] = []
  text = ''
  /** Aborted when the connection closes or the next question arrives. */
  readonly ended = new AbortController()
  private readonly write: (envelope: Envelope) => void
  private readonly pendingCalls = new Map<string, (reply: Json) => void>()

  constructor(question: Question, context: Json, write: (envelope: Envelope) => void) {
    this.question = question
    this.context = context
    this.write = write
  }

  send(ev: string, ct?: string, data?: Json): void {
    this.ended.signal.throwIfAborted()
    this.write({ ev, ct, _id: this.messageId, ts: Date.now(), data })
  }

  say(text: string): void {
    this.text += text
    this.send('stream', 'text', { text })
  }

  /** Word by word, at about the pace of a language model. */
  async type(text: string): Promise<void> {
    for (const word of text.match(/\s*\S+\s*/g) ?? []) {
      this.say(word)
      await sleep(15, this.ended.signal)
    }
  }

  progress(progress_msg: string): void {
    this.send('stream', 'text', { progress_msg })
  }

  /** Reports an error in place of the rest of the reply, which then gets no "eos". */
  fail(code = 'server_error'): void {
    this.send('err', undefined, { code, msg: 'The stand-in was told to fail.' })
    this.ended.abort()
  }

  /** Never resolves: simulates a reply that hangs until its connection closes. */
  stall(): Promise<never> {
    const { signal } = this.ended
    return new Promise((_, reject) => signal.addEventListener('abort', () => reject(signal.reason as Error)))
  }

  /** Runs one of the page's tools. A JSON-RPC error comes back as a failed result. */
  async callTool<T = Json>(name: string, args: Json = {}): Promise<ToolResult<T>> {
    const id = `call-${randomUUID()}`
    const replied = new Promise<Json>((resolve) => this.pendingCalls.set(id, resolve))
    const params = { name, arguments: args, _meta: { progressToken: id } }
    this.send('stream', 'mcp', { jsonrpc: '2.0', id, method: 'tools/call', params })
    const { result, error } = await Promise.race([replied, this.stall()])
    return (result ?? { isError: true, structuredContent: error }) as ToolResult<T>
  }

  /** Asks the user for input. The answer comes back as the `toolResult` of the next question. */
  ask(component: string, input: Json, hints: Json = {}): void {
    // A selected pill is submitted with its own properties, so the field must be one of them
    const field = component === 'pills' ? 'value' : component
    const tool_id = `tool-${randomUUID()}`
    this.elicitations.push({ tool_id, component, input, field })
    const _meta = { schema: { required: [field], properties: { [component]: hints } } }
    this.send('stream', 'tool', { tool_id, details: { component, status: 'progress', input, _meta } })
  }

  takeToolReply(message: Json): void {
    this.pendingCalls.get(String(message['id']))?.(message)
  }
}
