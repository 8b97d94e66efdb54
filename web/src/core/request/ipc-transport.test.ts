/*
 * Tests `IpcTransport` against a bridge held in memory. Messages that the transport sends are
 * collected in `sent`, and the tests answer them by passing a response with the same
 * `correlationId` to `respond`. No real process or network takes part, so the order and time of
 * the answers are up to each test.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { IpcTransport, type IpcResponse, type IpcRequest } from './ipc-transport'

function bridge() {
  const sent: IpcRequest[] = []
  let respond: (message: IpcResponse) => void = () => {}
  const transport = new IpcTransport({
    send: (message) => sent.push(message),
    onResponse: (handler) => (respond = handler),
  })
  return { transport, sent, respond: (message: IpcResponse) => respond(message) }
}

afterEach(() => {
  vi.useRealTimers()
})

it('matches responses to their requests in any order', async () => {
  const { transport, sent, respond } = bridge()
  const first = transport.request('https://a/1', {
    method: 'put',
    headers: new Headers({ a: 'b' }),
    body: 'text',
  })
  const second = transport.request('https://a/2')
  expect(sent[0]).toMatchObject({ method: 'put', url: 'https://a/1', headers: { a: 'b' }, body: 'text' })
  // An answer that nobody waits for must neither throw nor settle another request.
  respond({ correlationId: 'unknown', status: 200 })
  // A parsed body reads back as JSON text, and a 404 resolves with `ok` false instead of
  // rejecting.
  respond({ correlationId: sent[1]!.correlationId, status: 404, body: { code: 7 } })
  respond({ correlationId: sent[0]!.correlationId, status: 200, body: '{"n":1}' })
  expect(await (await first).json()).toEqual({ n: 1 })
  const refused = await second
  expect([refused.ok, await refused.text()]).toEqual([false, '{"code":7}'])
})

it('rejects reading JSON from an empty body', async () => {
  const { transport, sent, respond } = bridge()
  const response = transport.request('https://a/1')
  respond({ correlationId: sent[0]!.correlationId, status: 0 })
  await expect((await response).json()).rejects.toThrow(SyntaxError)
})

it('rejects requests that are refused, time out or are interrupted', async () => {
  vi.useFakeTimers()
  const { transport, sent, respond } = bridge()
  // Errors are caught right away and turned into messages, so none stays unhandled while the clock
  // moves.
  const messages = [1, 2, 3].map((n) =>
    transport.request(`https://a/${n}`).catch((error: Error) => error.message),
  )
  respond({ correlationId: sent[0]!.correlationId, status: 0, error: 'No way' })
  await vi.advanceTimersByTimeAsync(15_000)
  // Sent after the limit of the others has passed, so it is still waiting when `destroy` rejects
  // what is left.
  const late = transport.request('https://a/4').catch((error: Error) => error.message)
  transport.destroy()
  expect(await Promise.all([...messages, late])).toEqual([
    'No way',
    'IPC request timed out: GET https://a/2',
    'IPC request timed out: GET https://a/3',
    'IPC transport destroyed',
  ])
})
