import { randomUUID } from 'node:crypto'
import {
  Turn,
  type Elicitation,
  type Envelope,
  type Json,
  type Question,
  type ReplyScript,
  type UploadedFile,
} from './turn.ts'

/** Where replies to an envelope are written: a socket, or the response to one POST. */
export interface Line {
  origin: string
  write: (envelope: Envelope) => void
  closed: AbortSignal
}

interface StoredMessage {
  id: string
  role: 'user' | 'assistant'
  content: string
  timestamp: number
  elicitations?: Elicitation[]
}

/** Upload slots by id; a slot holds its bytes once they have arrived. */
export type Uploads = Map<string, Partial<UploadedFile>>

/** The stand-in can't transcribe, so every voice message gets this transcript. */
export const SAMPLE_TRANSCRIPT = 'Summarise this note'

/** One agent session, whichever transport carries it. */
export class Conversation {
  readonly id = `agent-session-${randomUUID()}`
  readonly userId: string
  readonly context: Json
  /** Only completed replies are stored, along with their questions. */
  readonly messages: StoredMessage[] = []
  private readonly uploads: Uploads
  private readonly nextScript: () => ReplyScript
  private turn?: Turn

  constructor(userId: string, context: Json, uploads: Uploads, nextScript: () => ReplyScript) {
    this.userId = userId
    this.context = context
    this.uploads = uploads
    this.nextScript = nextScript
  }

  /** Resolves once every reply to this envelope has been written. */
  async receive({ ev, ct, data = {} }: Envelope, line: Line): Promise<void> {
    // The client answers "pong" with "ping", so answering "ping" would never end
    if (ev === 'ping' || ev === 'pong') return
    const send = (ev: string, ct: string | undefined, data: Json) =>
      line.write({ ev, ct, data, _id: randomUUID(), ts: Date.now() })
    const refuse = (code: string) => send('err', undefined, { code, msg: `Cannot take ${ev}/${ct}.` })
    const text = typeof data['text'] === 'string' ? data['text'] : ''

    if (ev !== 'chat') refuse('invalid_event')
    else if (ct === 'mcp') this.turn?.takeToolReply(data)
    else if (ct === 'text')
      await this.reply({ text, files: [], toolResult: data['tool_result'] as Json }, line)
    else if (ct === 'audio' && data['audio']) {
      send('chat', 'audio_transcript', { text: SAMPLE_TRANSCRIPT })
      await this.reply({ text: SAMPLE_TRANSCRIPT, files: [] }, line)
    } else if (ct === 'file' && Array.isArray(data['extensions']))
      send('chat', 'file', {
        urls: (data['extensions'] as string[]).map((type) => this.openSlot(type, line)),
      })
    else if (ct === 'file' && Array.isArray(data['urls'])) {
      const files = (data['urls'] as string[]).map((id) => this.uploads.get(id))
      if (files.every((file) => file?.bytes)) await this.reply({ text, files: files as UploadedFile[] }, line)
      else refuse('invalid_file_request')
    } else refuse('invalid_content')
  }

  /** The reply to the REST call that answers an elicitation. */
  answer(messageId: string, toolId: string, params: Json): Json {
    const asked = this.messages.find(({ id }) => id === messageId)?.elicitations
    const elicitation = asked?.find(({ tool_id }) => tool_id === toolId)
    if (!elicitation) return { error: { msg: 'There is no such tool call.' } }
    const { tool_id, component, input, field } = elicitation
    const value = params[field]
    if (typeof value !== 'string') return { error: { msg: `The field ${field} is missing.` } }
    const options = (input['options'] ?? []) as { label: string; value: string }[]
    const disp_message =
      component === 'otp' ? 'Code entered' : (options.find((o) => o.value === value)?.label ?? value)
    const _meta = { tool_result: { component, answer: disp_message }, disp_message }
    elicitation.answer = disp_message
    return {
      _id: messageId,
      ts: Date.now(),
      data: { tool_id, details: { component, status: 'success', _meta } },
    }
  }

  /** PDFs are uploaded as a form and images as a raw PUT, so that both paths are exercised. */
  private openSlot(type: string, { origin }: Line): Json {
    const id = randomUUID()
    this.uploads.set(id, { type })
    return {
      id,
      url: `${origin}/storage/agent/${id}`,
      fields: type === 'application/pdf' ? { key: id } : undefined,
    }
  }

  private async reply(question: Question, line: Line): Promise<void> {
    this.turn?.ended.abort()
    const turn = (this.turn = new Turn(question, this.context, line.write))
    line.closed.addEventListener('abort', () => turn.ended.abort(), { signal: turn.ended.signal })
    try {
      await this.nextScript()(turn)
      turn.ended.signal.throwIfAborted()
      this.store(turn)
      turn.send('eos')
    } catch (error) {
      if (turn.ended.signal.aborted) return
      console.error('[services] The scripted reply failed', error)
      turn.fail()
    } finally {
      turn.ended.abort()
    }
  }

  private store({ question, messageId, text, elicitations }: Turn): void {
    const timestamp = Math.floor(Date.now() / 1000)
    // The answer to an elicitation is stored on the elicitation itself
    if (!question.toolResult)
      this.messages.push({ id: randomUUID(), role: 'user', content: question.text, timestamp })
    this.messages.push({ id: messageId, role: 'assistant', content: text, timestamp, elicitations })
  }
}
