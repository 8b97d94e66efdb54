import { randomUUID } from 'node:crypto'

/** The envelope of all events, requests and responses between the host and the native helper. */
export type BridgeMessage = { v: 1; id: string; ts: number } & MessageContent

type MessageContent =
  | { kind: 'ping' | 'pong' }
  | { kind: 'event' | 'request'; name: string; payload?: unknown }
  | ResponseContent

export interface ResponseContent {
  kind: 'response'
  /** The id of the request. */
  replyTo: string
  ok: boolean
  payload?: unknown
  error?: BridgeError | undefined
}

export interface BridgeError {
  code: string
  message: string
}

export const createMessage = (content: MessageContent): BridgeMessage => ({
  v: 1,
  id: randomUUID(),
  ts: Date.now(),
  ...content,
})

const lengthBytes = 4
/** Stray text on the stream reads as a huge length, which would otherwise be buffered forever. */
const maxBodyLength = 16 * 1024 * 1024

/** A frame is the JSON's byte length (big-endian), followed by the JSON. */
export function encodeFrame(message: BridgeMessage): Buffer {
  const body = Buffer.from(JSON.stringify(message))
  const frame = Buffer.allocUnsafe(lengthBytes + body.length)
  frame.writeUInt32BE(body.length)
  frame.set(body, lengthBytes)
  return frame
}

/** Reassembles stream chunks into frames. */
export class FrameReader {
  private inboundBuffer = Buffer.alloc(0)

  add(chunk: Buffer | string): void {
    this.inboundBuffer = Buffer.concat([this.inboundBuffer, Buffer.from(chunk as string)])
  }

  /** The next frame's body; null if more data is needed, "invalid" if the data is not a frame. */
  next(): Buffer | 'invalid' | null {
    if (this.inboundBuffer.length < lengthBytes) return null
    const length = this.inboundBuffer.readUInt32BE()
    if (length === 0 || length > maxBodyLength) return 'invalid'
    const end = lengthBytes + length
    if (this.inboundBuffer.length < end) return null
    const body = this.inboundBuffer.subarray(lengthBytes, end)
    this.inboundBuffer = this.inboundBuffer.subarray(end)
    return body
  }

  clear(): void {
    this.inboundBuffer = Buffer.alloc(0)
  }
}

/** Drops unknown fields. Null for an invalid message. */
export function validateMessage(raw: unknown): BridgeMessage | null {
  if (typeof raw !== 'object' || raw === null) return null
  const { v, id, ts, kind, name, replyTo, ok, payload, error } = raw as Record<string, unknown>
  if (v !== 1 || typeof id !== 'string' || typeof ts !== 'number') return null
  const envelope = { v, id, ts } as const
  const data = payload === null || payload === undefined ? {} : { payload }
  if (kind === 'ping' || kind === 'pong') return { ...envelope, kind }
  if (kind === 'event' || kind === 'request')
    return typeof name === 'string' ? { ...envelope, kind, name, ...data } : null
  if (kind !== 'response' || typeof replyTo !== 'string' || typeof ok !== 'boolean') return null
  return { ...envelope, kind, replyTo, ok, ...data, ...(error ? { error: error as BridgeError } : {}) }
}
