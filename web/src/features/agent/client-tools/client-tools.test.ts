// @vitest-environment node
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import {
  ClientToolRegistry,
  ClientToolRuntime,
  type ClientToolContext,
  type ClientToolDefinition,
  type ClientToolEvent,
} from './index'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const tool = (more: Partial<ClientToolDefinition> = {}) => ({
  name: 'tool',
  description: 'A tool',
  inputSchema: {},
  run: () => 'done',
  ...more,
})

function setUp(more?: Partial<ClientToolDefinition>, maxResultBytes?: number) {
  const registry = new ClientToolRegistry()
  registry.register([tool(more)])
  const sent: unknown[] = []
  const events: ClientToolEvent[] = []
  // Going through JSON, as on a real connection, drops undefined fields and makes a value without
  // JSON throw. It also keeps a copy that later changes can't reach.
  const transport = { send: (message: object) => sent.push(JSON.parse(JSON.stringify(message))) }
  const runtime = new ClientToolRuntime({
    registry,
    transport,
    maxResultBytes,
    onEvent: (event) => events.push(event),
  })
  const call = async (id: string | number = 1, params: object = {}) => {
    const handled = runtime.handleMessage({ id, method: 'tools/call', params: { name: 'tool', ...params } })
    // Moving time by 0 ms lets waiting promises run, so a tool that finishes at once has replied
    // by the time this returns.
    await vi.advanceTimersByTimeAsync(0)
    return handled
  }
  return { runtime, sent, events, call }
}

/** A tool that never finishes by itself. */
async function startHangingTool(params?: object) {
  const run = vi.fn((_args: unknown, _context: ClientToolContext) => new Promise(() => {}))
  const setup = setUp({ run })
  await setup.call(7, params)
  return { ...setup, context: run.mock.calls[0]![1] }
}

const thrower = (error: unknown) => () => {
  throw error
}
const failed = (structuredContent: object) => ({ result: { isError: true, structuredContent } })
const stale = Object.assign(new Error('Read again'), { code: 'stale', data: { version: '2' } })

// A tool that throws or returns something without JSON still gets a result, marked with `isError`;
// invalid arguments and unknown tools get a JSON-RPC error instead. The `data` of a coded error is
// spread beside its code and message.
it.each([
  [
    'an object',
    { run: () => ({ a: 1 }) },
    { result: { content: [{ text: '{"a":1}' }], structuredContent: { a: 1 } } },
  ],
  ['nothing', { run: () => {} }, { result: { content: [{ type: 'text', text: '' }] } }],
  ['a coded error', { run: thrower(stale) }, failed({ code: 'stale', message: 'Read again', version: '2' })],
  ['a value without JSON', { run: () => ({ n: 1n }) }, failed({ code: 'execution_failed' })],
  ['a result without JSON', { run: () => ({ content: [1n] }) }, failed({ code: 'execution_failed' })],
  [
    'invalid arguments',
    { parse: thrower(new Error('No')) },
    { error: { code: -32602, data: { message: 'No' } } },
  ],
  ['an unknown tool', { name: 'other' }, { error: { code: -32601, message: 'Unknown tool: tool' } }],
])('replies once to %s', async (_, definition, reply) => {
  const { sent, call } = setUp(definition)
  await call()
  // This runs past the time limit as well, so a second reply from it would make the list too long.
  await vi.runAllTimersAsync()
  expect(sent).toMatchObject([{ jsonrpc: '2.0', id: 1, ...reply }])
})

it('limits the bytes of a result, but not of a failure', async () => {
  // `µ` takes two bytes, so the JSON has two characters fewer than `size`. A limit of `size - 1`
  // would let it through if characters were counted.
  const size = Buffer.byteLength(JSON.stringify({ content: [{ type: 'text', text: 'µµ' }] }))
  const failing = setUp({ run: thrower(stale) }, 1)
  await failing.call()
  expect(failing.sent).toMatchObject([failed({ code: 'stale', version: '2' })])
  const [fits, tooLarge] = [size, size - 1].map((limit) => setUp({ run: () => 'µµ' }, limit))
  await Promise.all([fits!.call(), tooLarge!.call()])
  expect(fits!.sent).toMatchObject([{ result: { content: [{ text: 'µµ' }] } }])
  expect(tooLarge!.sent).toMatchObject([failed({ code: 'result_too_large' })])
})

// Ids are compared as text, so '0' repeats 0. Ids 0 to 199 fill the memory of 200; call 200 pushes
// out 0, and '0' is answered again. The malformed call with id 0 isn't remembered, or the first
// call of the loop would get no reply.
it('ignores a duplicate call within the last 200, and malformed calls', async () => {
  const { sent, call } = setUp()
  expect(await call(0, { arguments: [] })).toBe(false)
  for (let id = 0; id < 200; id++) await call(id)
  await call('0')
  expect(sent).toHaveLength(200)
  await call(200)
  await call('0')
  expect(sent.at(-1)).toMatchObject({ id: '0' })
})

// The cancellation names '7' while the call has 7, and still matches. It is the one case without a
// reply.
it.each([
  ['its time limit', () => vi.advanceTimersByTime(30_000), [failed({ code: 'timeout' })]],
  [
    'the end of the session',
    (runtime: ClientToolRuntime) => runtime.abortAll(),
    [{ error: { code: -32800 } }],
  ],
  [
    'a cancellation',
    (runtime: ClientToolRuntime) =>
      runtime.handleMessage({ method: 'notifications/cancelled', params: { requestId: '7' } }),
    [],
  ],
])('aborts a tool at %s', async (_, abort, replies) => {
  const { runtime, sent, events, context } = await startHangingTool()
  abort(runtime)
  // Adds no message and no event, since the call has ended.
  context.progress({ message: 'too late' })
  await vi.runAllTimersAsync()
  expect(context.signal.aborted).toBe(true)
  expect(sent).toMatchObject(replies)
  expect(events.map(({ type }) => type)).toEqual(['call', 'result'])
})

it('throttles progress, and sends what was held back before the reply', async () => {
  // A token of 0 is valid, so it must not be taken for a missing one.
  const { runtime, sent, context } = await startHangingTool({ _meta: { progressToken: 0 } })
  // Without a number, each report counts one up. The first goes out at once with 1; of the nine
  // held back only the last, 10, is sent after 250 ms. Then 99 is held until the abort, which
  // sends it before the reply.
  for (let i = 0; i < 10; i++) context.progress({})
  expect(sent).toHaveLength(1)
  vi.advanceTimersByTime(250)
  context.progress({ progress: 99, total: 100 })
  runtime.abortAll()
  expect(sent).toMatchObject([...[1, 10, 99].map((progress) => ({ params: { progress } })), { id: 7 }])
})

it.each([
  [[tool(), tool()], 'Client tool "tool" is registered twice'],
  [[tool({ name: 'a b' })], 'Client tool name "a b" must match /^[a-zA-Z0-9_-]{1,64}$/'],
  [[tool({ description: ' ' })], 'Client tool "tool" needs a description'],
])('keeps its tools when a new list is invalid (%#)', (tools, message) => {
  const registry = new ClientToolRegistry()
  registry.register([tool({ name: 'kept' })])
  expect(() => registry.register(tools)).toThrow(message)
  expect(registry.declarations()).toMatchObject([{ name: 'kept' }])
})
