// @vitest-environment node
import { setImmediate } from 'node:timers/promises'
import { describe, expect, it, vi } from 'vitest'
import type { TirsaSDKConfig } from '../index'
import { createTestClient, eventually, gate } from '../platform.testing'
import { Reconnector } from './reconnector'

/** A connected client with frozen timers, so that the test decides when the pending backoff elapses. */
async function connectedClient(config: Partial<TirsaSDKConfig> = {}) {
  const client = await createTestClient(config)
  const session = await client.connect()
  // Connecting has already finished on real timers. Faking just these two functions leaves
  // setImmediate and network I/O running, so the test server can still answer while backoffs stand
  // still. The spy on setTimeout comes after the fake is installed, so it records calls to the
  // fake.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const timers = vi.spyOn(globalThis, 'setTimeout')
  const scheduled = vi.spyOn(Reconnector.prototype, 'scheduleReconnect')
  const backoffs: number[] = []
  // The length of backoffs is the number of schedules already consumed, so this waits for one more
  // call than that. With one backoff passed, it returns once scheduleReconnect has been called
  // twice. Yielding through the real setImmediate lets sockets and promises progress between
  // checks.
  const untilScheduled = async () => {
    while (scheduled.mock.calls.length <= backoffs.length) await setImmediate()
  }
  const passBackoff = async () => {
    await untilScheduled()
    // Vitest numbers the calls of all mocks in one sequence, which lets two spies be compared. If
    // this schedule was call 7 and the setTimeout calls were 3 and 8, the timer numbered 8 is
    // taken as its backoff. If no timer follows, the lookup throws and the test fails.
    const order = scheduled.mock.invocationCallOrder[backoffs.length]!
    const delay = timers.mock.calls[timers.mock.invocationCallOrder.findIndex((n) => n > order)]![1]!
    backoffs.push(delay)
    // Due timers fire synchronously here, but the promises they start do not settle, so callers
    // still have to await an event or a reply.
    vi.advanceTimersByTime(delay)
  }
  return { ...client, session, backoffs, untilScheduled, passBackoff }
}

const signedIn = { authToken: 'access' }
const wake = () => document.dispatchEvent(new Event('visibilitychange'))

describe('a dropped connection', () => {
  it('is reconnected, and the buffered message is sent', async () => {
    const { agent, errors, roundTrip, untilScheduled, passBackoff } = await connectedClient()
    agent.sockets.cut()
    await untilScheduled()
    // The promise is kept and not awaited yet: no reply can come until passBackoff releases the
    // reconnect, so awaiting here would hang.
    const reply = roundTrip('written in the gap')
    await passBackoff()
    expect(await reply).toBe('re: written in the gap')
    expect(errors).toEqual([])
  })

  it('fails one message of the streamed transport, and the next goes through', async () => {
    const { sdk, server, errors, next, roundTrip } = await connectedClient({ connectionType: 'http_stream' })
    // The failure applies to one request, so the first message is lost and the second meets a
    // working server.
    server.fail({ path: '/chat', drop: true, times: 1 })
    sdk.sendMessage({ message: 'lost' })
    await next('error')
    expect(await roundTrip('again')).toBe('re: again')
    expect(errors).toMatchObject([{ code: 'CONNECTION_ERROR', context: { stage: 'streamChat' } }])
  })

  it('is abandoned after four increasing backoffs, and retried on wake', async () => {
    const { agent, errors, backoffs, next, passBackoff, roundTrip } = await connectedClient()
    // One refusal for each reconnect attempt. The cut schedules 2000, and the refusals then lead
    // to 4000, 8000, 16,000 and finally giving up. Code 1013 alone maps to a reported retry, which
    // is why errors holds one entry although four attempts failed.
    agent.sockets.refusals = [1013, 1011, 1011, 1011]
    // Subscribed before the cut, because the event may fire before the loop below has returned.
    const gaveUp = next('disconnected')
    agent.sockets.cut()
    for (let i = 0; i < 4; i++) await passBackoff()
    expect(await gaveUp).toMatchObject({ reason: 'server_closed', code: 1011 })
    expect(backoffs).toEqual([2000, 4000, 8000, 16_000])
    expect(errors).toMatchObject([{ reason: 'RETRY_LATER', message: 'Server is busy, retrying shortly' }])

    wake()
    // The clock is still frozen, so a timer set in response to waking has to be released by hand.
    vi.advanceTimersByTime(1000)
    expect(await roundTrip('awake')).toBe('re: awake')
  })

  it('is reconnected however many good connections the chat has had', async () => {
    const { agent, backoffs, next, passBackoff } = await connectedClient()
    // Six drops exceed the four attempts after which the previous test gives up. A count that
    // survived a confirmed connection would show up as a backoff of 4000 or as an abandoned
    // session.
    for (let drops = 0; drops < 6; drops++) {
      agent.sockets.cut()
      await Promise.all([next('connected'), passBackoff()])
      vi.advanceTimersByTime(10_000)
    }
    expect(new Set(backoffs)).toEqual(new Set([2000]))
  })

  it('waits for the network while the computer is offline', async () => {
    const { agent, navigator, passBackoff, roundTrip } = await connectedClient()
    navigator.onLine = false
    agent.sockets.cut()
    // The backoff elapses while offline and must not open a socket. The final count of 2 is the
    // original socket plus the one opened after the online event.
    await passBackoff()
    const reply = roundTrip('back')
    // Set before the event is dispatched, so that a handler checking onLine sees the network as
    // back.
    navigator.onLine = true
    window.dispatchEvent(new Event('online'))
    expect(await reply).toBe('re: back')
    expect(agent.sockets.opened).toBe(2)
  })

  it('does not replace a connection that was confirmed while the timer was pending', async () => {
    const { sdk, agent, session, next, untilScheduled, roundTrip } = await connectedClient()
    agent.sockets.cut()
    await untilScheduled()
    await Promise.all([sdk.startSession(session), next('connected')])
    // Longer than the pending first backoff of 2000, so a timer that was left active would fire
    // now. The round trip that follows gives an unwanted third socket time to be counted.
    vi.advanceTimersByTime(16_000)
    await roundTrip()
    expect(agent.sockets.opened).toBe(2)
  })
})

it('restarts the session when there is something to send after a normal close', async () => {
  const { sdk, agent, session, roundTrip } = await connectedClient()
  agent.sockets.close(1000)
  // Both ends are checked: the client has noticed the close, and the platform holds no open
  // socket.
  await eventually(() => expect([sdk.isConnected(), agent.sockets.openCount]).toEqual([false, 0]))
  expect(agent.sockets.opened).toBe(1)
  const reply = roundTrip('hello again')
  await eventually(() => expect(agent.sockets.opened).toBe(2))
  expect(await reply).toBe('re: hello again')
  // The restart reuses the stored session id, so the platform still knows a single session.
  expect([...agent.sessions.keys()]).toEqual([session.session_id])
})

describe('an expired token', () => {
  it('is refreshed at once, but only after a delay if the fresh one is rejected too', async () => {
    const { agent, requests, untilScheduled, passBackoff, next } = await connectedClient()
    // The refusal hits the socket opened after the refresh. That second 4401 finds the refresh
    // still unconfirmed and schedules a backoff, hence two sockets but one refresh at this point.
    agent.sockets.refusals = [4401]
    agent.sockets.close(4401)
    await untilScheduled()
    expect([agent.sockets.opened, requests('type=refresh').length]).toEqual([2, 1])

    await Promise.all([passBackoff(), next('connected')])
    // The connection was confirmed in between, so this expiry is handled at once again: no backoff
    // is passed before waiting for the event.
    agent.sockets.close(4401)
    await next('connected')
  })

  it('is refreshed again when the network failed the first time', async () => {
    const { agent, server, errors, next, passBackoff } = await connectedClient()
    server.fail({ path: 'type=refresh', status: 503, times: 1 })
    // The old tokens stop working as well, so the reconnect can succeed only if it refreshes again
    // after the 503.
    agent.credentials.expireSessionTokens()
    agent.sockets.close(4401)
    await Promise.all([next('connected'), passBackoff()])
    expect(errors).toEqual([])
  })

  it('that cannot be refreshed signs the user out of the platform', async () => {
    const { sdk, agent, errors } = await connectedClient()
    agent.credentials.revokeAll()
    agent.sockets.close(4401)
    await eventually(() => expect(errors).toHaveLength(1))
    expect(errors[0]).toMatchObject({
      reason: 'SESSION_FORBIDDEN',
      message: 'Guest credentials were rejected',
    })
    // Rejecting the user also drops the stored session, not just the connection.
    expect(() => sdk.getSessionConfig()).toThrow('Session ID not found')
  })
})

describe.each([
  ['socket', 4403, 4404, 1013],
  ['http_stream', 403, 404, 429],
] as const)('over %s', (connectionType, forbidden, gone, busy) => {
  async function refusedClient(code: number, config?: Partial<TirsaSDKConfig>) {
    const client = await connectedClient({ connectionType, ...config })
    const onConnected = vi.fn()
    client.sdk.on('connected', onConnected)
    // With the sessions removed, reading the old one again fails too, which forces a signed-in
    // user onto a newly created session.
    if (code === gone) client.agent.sessions.clear()
    client.server.fail({ path: '/chat', status: code, times: 1 })
    if (connectionType === 'socket') client.agent.sockets.close(code)
    else client.sdk.sendMessage({ message: 'refused' })
    // Polling also moves the fake clock, which the streamed transport needs in order to open
    return { ...client, reconnected: () => eventually(() => expect(onConnected).toHaveBeenCalledOnce()) }
  }

  it.each([
    [forbidden, 'SESSION_FORBIDDEN', 'Session credentials were rejected'],
    [gone, 'SESSION_NOT_FOUND', 'This chat is no longer available'],
  ])('%i ends a guest’s chat with %s', async (code, reason, message) => {
    const { sdk, errors } = await refusedClient(code)
    // Matching against an array of one also checks the length, so a second report would fail the
    // test.
    await eventually(() => expect(errors).toMatchObject([{ reason, message }]))
    expect(sdk.isConnected()).toBe(false)
  })

  it(`${gone} gives a signed-in user a new session`, async () => {
    const { sdk, session, errors, reconnected, roundTrip } = await refusedClient(gone, signedIn)
    await reconnected()
    expect(await roundTrip('hi')).toBe('re: hi')
    expect(sdk.getSessionConfig().session_id).not.toBe(session.session_id)
    expect(errors).toEqual([])
  })

  it(`${busy} is reported, and the chat continues after the backoff`, async () => {
    const { errors, reconnected, passBackoff, roundTrip } = await refusedClient(busy)
    await passBackoff()
    await reconnected()
    expect(await roundTrip('hi')).toBe('re: hi')
    expect(errors).toMatchObject([{ reason: 'RETRY_LATER' }])
  })
})

it('backs off when a session that it has just read is rejected again', async () => {
  const { agent, untilScheduled } = await connectedClient(signedIn)
  // The session itself still exists, so reading it succeeds and socket 2 opens. Its 4404 repeats
  // an unconfirmed recovery, so a backoff is scheduled and the second refusal is left unused.
  agent.sockets.refusals = [4404, 4404]
  agent.sockets.close(4404)
  await untilScheduled()
  expect(agent.sockets.opened).toBe(2)
})

it('does not carry "session_not_owned" over to the next session', async () => {
  const { agent, errors, connect, next } = await connectedClient()
  agent.sockets.push({ ev: 'err', data: { code: 'session_not_owned' } })
  expect(await next('error')).toMatchObject({ data: { code: 'session_not_owned' } })
  await connect()
  // Had the flag from the first session survived, this close would be swallowed without a report.
  agent.sockets.close(4404)
  await eventually(() => expect(errors).toMatchObject([{ reason: 'SESSION_NOT_FOUND' }]))
})

it.each([
  ['a start', '/vantri/session', null],
  ['a token refresh', 'type=refresh', 4401],
  ['a session recovery', '/vantri/session/', 4404],
])('opens no socket for %s that is interrupted by endSession', async (_, path, closeCode) => {
  const { sdk, agent, server, errors, requests } = await connectedClient(signedIn)
  const response = gate()
  // Connecting may already have made requests to the same path, so the interrupted one is
  // recognised as one more than before.
  const before = requests(path).length
  server.fail({ path, heldUntil: response.opened })
  if (closeCode) agent.sockets.close(closeCode)
  else sdk.startSession().catch(() => {})
  await eventually(() => expect(requests(path)).toHaveLength(before + 1))
  sdk.endSession()
  response.open()
  // The held request does succeed in the end. The point is that its success must not revive a
  // session that has ended.
  await eventually(() => expect(requests(path).at(-1)?.status).toBe(200))

  // Triggers the remaining ways to reconnect: waking, the network returning, and any backoff up to
  // 16 seconds.
  wake()
  window.dispatchEvent(new Event('online'))
  vi.advanceTimersByTime(16_000)
  // Two more requests give late continuations time to open a socket before the count is taken.
  await sdk.getAgentConfig()
  await sdk.getAgentConfig()
  expect([agent.sockets.opened, sdk.isConnected(), errors]).toEqual([1, false, []])
})
