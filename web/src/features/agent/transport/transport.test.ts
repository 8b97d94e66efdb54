// @vitest-environment node
import { afterEach, expect, it, vi } from 'vitest'
import { createEnvelope } from '../protocol/envelope'
import { describeClose } from './disconnection'
import { JsonObjectSplitter } from './json-object-splitter'
import { SSEConnection } from './sse-connection'
import { WebSocketConnection } from './websocket-connection'

// The tests replace the global `fetch`, which would otherwise leak into the ones after them.
afterEach(() => vi.unstubAllGlobals())

const config = {
  serverUrl: 'https://agents.test/base/',
  agentId: 'a',
  auth: { sessionId: 's', getToken: () => 't' },
}

it('splits a stream into its objects at any chunk boundary', () => {
  // The second object holds a brace, an escaped quote and an escaped backslash inside a string. A
  // scanner that ignored strings or escapes would cut it in the wrong place.
  const objects = ['{"a":{"b":[{}]}}', '{"text":"} \\" \\\\"}', '{}']
  // The quote and brace before the first object must not disturb the scanner, and the unfinished
  // object at the end must not be returned.
  const body = `: "comment }\ndata: ${objects[0]}\n\nevent: x\ndata: ${objects[1]}${objects[2]} {"cut off`
  for (let size = 1; size <= body.length; size++) {
    const splitter = new JsonObjectSplitter()
    // The `s` flag lets the dot match line breaks too, so no character is lost between the pieces.
    const reads = body.match(new RegExp(`.{1,${size}}`, 'gs'))!
    expect(reads.flatMap((read) => splitter.extractJsonObjects(read))).toEqual(objects)
  }
})

it('reports text that is not JSON without quoting it, and delivers the rest', async () => {
  // The first object has balanced braces, so the splitter passes it on and only the parser rejects
  // it.
  vi.stubGlobal('fetch', async () => new Response('{Ravi has a fever}{"ev":"eos"}'))
  const connection = new SSEConnection(config)
  const [onError, onMessage] = [vi.fn(), vi.fn()]
  connection.onError(onError)
  connection.onMessage(onMessage)
  connection.sendMessage(createEnvelope('chat', { text: 'hi' }, 'text'))
  await vi.waitFor(() => expect(onMessage).toHaveBeenCalledWith({ ev: 'eos' }))
  // Also proves that there was exactly one error.
  expect(onError.mock.calls).toMatchObject([[{ message: 'Failed to parse incoming SSE object' }]])
})

it('stops delivering a reply once the next message has been sent', async () => {
  const bodies = ['{"ev":"first"}{"ev":"stale"}', '{"ev":"second"}']
  vi.stubGlobal('fetch', async () => new Response(bodies.shift()))
  const connection = new SSEConnection(config)
  const send = () => connection.sendMessage(createEnvelope('chat', { text: 'hi' }, 'text'))
  const seen: string[] = []
  connection.onError(({ message }) => seen.push(message))
  // `push` returns the new length, so the second message is sent only from within the delivery of
  // `first`. That aborts the first reply while `stale` waits in the same read. Errors land in
  // `seen` as well, so the abort must stay silent.
  connection.onMessage(({ ev }) => seen.push(ev) === 1 && send())
  send()
  await vi.waitFor(() => expect(seen).toEqual(['first', 'second']))
})

it('replays a failure of its constructor to the handler that is registered afterwards', async () => {
  // The URL fails to parse inside the constructor, before a handler can exist. The base class
  // keeps the details and hands them to the handler later.
  const connection = new WebSocketConnection({ ...config, serverUrl: 'not a URL' })
  const details = await new Promise((resolve) => connection.onDisconnect(resolve))
  expect(details).toMatchObject({ reason: 'connection_error', code: 1001 })
})

// In order: a normal close ignores its text, a policy close is told apart by its text, another
// text is passed on, and an unlisted code falls to the default.
it.each([
  [1000, 'bye', true, 'client_closed', 'Connection closed normally'],
  [1008, 'timeout', true, 'timeout', 'Connection timed out'],
  [4001, 'no token', true, 'authentication_error', 'no token'],
  [1011, '', false, 'connection_error', 'Connection closed unexpectedly'],
])('describes close code %i with the text "%s"', (code, text, wasClean, reason, message) => {
  expect(describeClose({ code, reason: text, wasClean })).toMatchObject({ reason, message, code })
})
