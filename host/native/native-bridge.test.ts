import { PassThrough } from 'node:stream'
import { afterEach, expect, it, vi } from 'vitest'
import { encodeFrame, type BridgeMessage } from './messages.ts'
import { NativeBridge } from './native-bridge.ts'

const bridges: NativeBridge[] = []
afterEach(() => {
  vi.useRealTimers()
  NativeBridge.onParseError = null
  for (const bridge of bridges.splice(0)) bridge.dispose()
})

/** A bridge attached to fake helper streams, which records what it receives and writes. */
function connected() {
  const bridge = new NativeBridge({ role: 'stdio' })
  bridges.push(bridge)
  const received: unknown[] = []
  bridge.on('connected', () => received.push('connected'))
  bridge.on('disconnected', (reason) => received.push(reason))
  bridge.on('error', ({ message }) => received.push(`error: ${message}`))
  bridge.onReceive((name, payload) => received.push([name, payload]))
  const helper = { output: new PassThrough(), input: new PassThrough() }
  bridge.attachStdio(helper.output, helper.input)
  const written = (): BridgeMessage[] => {
    const messages: BridgeMessage[] = []
    let data = (helper.input.read() as Buffer | null) ?? Buffer.alloc(0)
    while (data.length) {
      const end = 4 + data.readUInt32BE()
      messages.push(JSON.parse(data.subarray(4, end).toString()) as BridgeMessage)
      data = data.subarray(end)
    }
    return messages
  }
  return { bridge, received, helper, written }
}

const frame = (content: object) =>
  encodeFrame({ v: 1, id: 'from helper', ts: 1, ...content } as unknown as BridgeMessage)
const event = (name: string, payload?: unknown) => frame({ kind: 'event', name, payload })
const settled = () => new Promise((done) => setImmediate(done))

it('reads frames split across stream chunks', async () => {
  const { received, helper } = connected()
  const bytes = Buffer.concat([event('recording.start', { ä: '🎙' }), event('overlay.open.app', null)])
  for (const cut of [2, 9, bytes.indexOf('🎙') + 1, bytes.length]) {
    helper.output.write(bytes.subarray(0, cut))
    helper.output.write(bytes.subarray(cut))
    await settled()
    expect(received.splice(received.length - 2)).toEqual([
      ['recording.start', { ä: '🎙' }],
      ['overlay.open.app', undefined],
    ])
  }
})

it.each([
  [{ kind: 'event', name: 'x', v: 2 }],
  [{ kind: 'event', name: 'x', id: 7 }],
  [{ kind: 'event', name: 'x', ts: undefined }],
  [{ kind: 'event' }],
  [{ kind: 'shout', name: 'x' }],
  [{ kind: 'response', ok: true }],
  [{ kind: 'response', ok: 'true', replyTo: 'x' }],
])('skips %j, and a frame that is not JSON', async (content) => {
  const { received, helper } = connected()
  const onParseError = vi.fn()
  NativeBridge.onParseError = onParseError
  helper.output.write(Buffer.concat([frame(content), Buffer.from('\0\0\0\x02{]'), event('next')]))
  await settled()
  expect(received).toEqual(['connected', expect.stringMatching(/^error: .*JSON/), ['next', undefined]])
  expect(onParseError).toHaveBeenCalledOnce()
})

it.each(['\0\0\0\0', 'Debug: microphone found\n'])(
  'disconnects on %j, but leaves the helper running',
  async (text) => {
    const { bridge, received, helper } = connected()
    helper.output.write(Buffer.concat([Buffer.from(text), event('lost')]))
    await settled()
    expect(received).toEqual(['connected', 'error: Invalid frame length', 'invalid-frame'])
    expect(bridge.isConnected()).toBe(false)
    // Its further output is drained, and late stream errors are ignored
    helper.output.write(Buffer.alloc(200_000))
    helper.input.destroy(new Error('EPIPE'))
    await settled()
    expect(helper.output.readableLength).toBe(0)
  },
)

it('matches responses to requests, and responds to the helper’s requests', async () => {
  const { bridge, helper, written } = connected()
  bridge.onRequest((name, payload, { ok, error }) =>
    name === 'known' ? ok(payload) : error({ code: 'UNKNOWN_REQUEST', message: name }),
  )
  const [first, second, third] = [1, 2, 3].map((n) => bridge.request('ask', n))
  const [one, two, three] = written()
  const reply = (to: BridgeMessage | undefined, content: object) =>
    helper.output.write(frame({ kind: 'response', replyTo: to?.id, ...content }))
  reply(three, { ok: false })
  reply(two, { ok: false, error: { code: 'BUSY', message: 'later' } })
  reply(one, { ok: true, payload: 'yes' })
  reply(one, { ok: true, payload: 'again' })
  await expect(first).resolves.toBe('yes')
  await expect(second).rejects.toMatchObject({ code: 'BUSY', message: 'NativeBridge error [BUSY]: later' })
  await expect(third).rejects.toThrow('NativeBridge response error')

  for (const name of ['known', 'other']) helper.output.write(frame({ kind: 'request', name, payload: 5 }))
  helper.output.write(frame({ kind: 'ping' }))
  await settled()
  const answers = written()
  expect(answers.map(({ kind }) => kind)).toEqual(['response', 'response', 'pong'])
  expect(answers).toEqual([
    expect.objectContaining({ kind: 'response', replyTo: 'from helper', ok: true, payload: 5 }),
    expect.objectContaining({ ok: false, error: { code: 'UNKNOWN_REQUEST', message: 'other' } }),
    expect.not.objectContaining({ replyTo: 'from helper' }),
  ])
})

it('rejects pending requests on disconnect', async () => {
  const { bridge, received, helper } = connected()
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const late = bridge.request('late', null, { timeoutMs: 50 })
  const checked = expect(late).rejects.toMatchObject({ code: 'BRIDGE_TIMEOUT' })
  vi.advanceTimersByTime(50)
  await checked
  const lost = bridge.request('lost', null, { timeoutMs: 0 })
  helper.output.end()
  await expect(lost).rejects.toThrow(/^NativeBridge disconnected while awaiting response \(id=/)
  expect(received).toEqual(['connected', 'stdio-end'])
  await expect(bridge.request('now', null)).rejects.toThrow('NativeBridge is not connected')
  const next = { output: new PassThrough(), input: new PassThrough() }
  bridge.attachStdio(next.output, next.input)
  const disposed = bridge.request('disposed', null)
  bridge.dispose()
  await expect(disposed).rejects.toThrow(/^Bridge disposed/)
  expect(received).toEqual(['connected', 'stdio-end', 'connected', 'stop'])
})

it('works over TCP, and reconnects after a disconnect', async () => {
  const local = { host: '127.0.0.1', port: 0 }
  const server = new NativeBridge({ role: 'server', ...local })
  await server.start()
  server.onRequest((name, _payload, { ok }) => ok(`${name}?`))
  const { port } = server.getServerAddress()!
  const client = new NativeBridge({
    role: 'client',
    ...local,
    port,
    autoReconnect: true,
    reconnectBaseDelayMs: 1,
  })
  bridges.push(server, client)
  const received: string[] = []
  client.on('disconnected', (reason) => received.push(reason))
  await client.start()
  expect(await client.request('who', null)).toBe('who?')

  const again = new Promise<void>((done) => client.once('connected', done))
  const replacing = new NativeBridge({ role: 'client', ...local, port })
  bridges.push(replacing)
  server.once('disconnected', (reason) => received.push(reason))
  await replacing.start()
  await again
  expect(received).toEqual(['replaced-by-new-client', 'socket-closed'])
  expect(await client.request('who', null)).toBe('who?')

  const starting = replacing.start()
  await replacing.stop()
  await starting
  expect(replacing.isConnected()).toBe(false)
})
