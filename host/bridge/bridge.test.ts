/*
 * Checks the page's side of the bridge without Electron. The bridge tests build the objects over a
 * fake IPC channel, push messages as the host would, and compare what the page's handlers received
 * with what went back to the host. Much of this concerns timing: pushes that arrive before a
 * handler exists are kept, replaced or dropped by rules that differ per channel. The header tests
 * instead run the injected function from its source text against a made-up page, and read the
 * headers that its requests end up with.
 */
import { runInThisContext } from 'node:vm'
import { describe, expect, it, vi } from 'vitest'
import { bridgeArguments, readBridgeArguments } from './arguments.ts'
import type { RendererIpc } from './ipc.ts'
import { createBridgeObjects } from './objects.ts'
import { setRequestHeaders } from './request-headers.ts'

/** A fake of the host's side of the IPC channels. */
function fakeHost(answers: Record<string, unknown> = {}) {
  // A set keeps insertion order, so handlers run in the order of registration, and adding the same
  // function twice still calls it once.
  const listeners = new Map<string, Set<(...args: unknown[]) => void>>()
  // Holds `invoke` and `send` calls alike, each as the channel followed by its arguments.
  // Synchronous calls are not recorded.
  const sent: unknown[][] = []
  const ipc = {
    // Being async, it turns an `Error` answer into a rejected promise, as a failing handler would.
    // A channel without an answer resolves to undefined.
    invoke: async (...args: unknown[]) => {
      sent.push(args)
      const answer = answers[args[0] as string]
      if (answer instanceof Error) throw answer
      return answer
    },
    send: (...args: unknown[]) => void sent.push(args),
    // Throws straight into the caller, so an `Error` answer here tests whether the bridge survives
    // a failure while it is loading.
    sendSync: (channel: string) => {
      const answer = answers[channel]
      if (answer instanceof Error) throw answer
      return answer
    },
    on: (channel: string, listener: (...args: unknown[]) => void) => {
      listeners.set(channel, (listeners.get(channel) ?? new Set()).add(listener))
    },
    removeListener: (channel: string, listener: (...args: unknown[]) => void) =>
      listeners.get(channel)?.delete(listener),
  } as unknown as RendererIpc
  // Iterates over a copy, so a handler that unsubscribes during a push does not change who gets
  // that push. The leading object takes the place of Electron's event, which must not reach the
  // page's handler.
  const push = (channel: string, ...payload: unknown[]) =>
    Array.from(listeners.get(channel) ?? []).forEach((listener) => listener({ event: true }, ...payload))
  const acknowledged = () =>
    sent.filter(([name]) => name === 'scribe:command-consumed').map(([, word]) => word)
  return { ipc, push, sent, acknowledged }
}

const onWindows = { platform: 'win32' } as const

describe('recording commands', () => {
  it('are delivered to the first handler that is registered later, and acknowledged', () => {
    const { ipc, push, acknowledged } = fakeHost()
    const { scribeApi } = createBridgeObjects(ipc, onWindows)
    push('scribe:start')
    push('scribe:start')
    // Nothing has run the commands yet, and an acknowledgement at this point would tell the host
    // otherwise.
    expect(acknowledged()).toEqual([])
    const [first, second] = [vi.fn<() => void>(), vi.fn<() => void>()]
    // Registering drains both waiting starts into this handler, which leaves none for the second:
    // the counts are 2 and 0.
    scribeApi.onStartRequest(first)
    scribeApi.onStartRequest(second)
    expect([first.mock.calls.length, second.mock.calls.length]).toEqual([2, 0])
    expect(acknowledged()).toEqual(['start', 'start'])
  })

  it('are acknowledged once for each handler that did not fail', () => {
    const { ipc, push, acknowledged } = fakeHost()
    const { scribeApi } = createBridgeObjects(ipc, onWindows)
    const runs: string[] = []
    // A throwing handler must neither stop the handlers after it nor be acknowledged. The first
    // stop therefore gives two acknowledgements (removed, kept) and the second gives one (kept),
    // three in all.
    scribeApi.onStopRequest(() => {
      throw new Error('the page is not ready')
    })
    const remove = scribeApi.onStopRequest(() => void runs.push('removed'))
    scribeApi.onStopRequest(() => void runs.push('kept'))
    push('scribe:stop')
    remove()
    push('scribe:stop')
    expect(runs).toEqual(['removed', 'kept', 'kept'])
    expect(acknowledged()).toEqual(['stop', 'stop', 'stop'])
  })
})

it('replays earlier pushes to late subscribers', () => {
  const { ipc, push } = fakeHost()
  const { scribeApi, whatsappApi, desktopSettingsApi } = createBridgeObjects(ipc, onWindows)
  // Only the latest setup is kept, so a late subscriber never sees the old token.
  push('scribe:setup', { accessToken: 'old' })
  push('scribe:setup', { accessToken: 'new' })
  // The disconnect that follows makes this code useless, so it is not replayed: "qr" is absent
  // from the expected list.
  push('whatsapp:qr-update', 'qr')
  push('whatsapp:status-change', 'disconnected')
  push('desktop:update-available', { version: '2.0.0' })
  // Superseded by the ready push after it, so "installing" is not replayed, while the available
  // version still is.
  push('desktop:update-installing')
  push('desktop:update-ready')
  const received: unknown[] = []
  scribeApi.onSetupScribeApp((payload) => received.push(payload))
  whatsappApi.onQrCode((code) => received.push(code))
  whatsappApi.onStatusChange((status) => received.push(status))
  desktopSettingsApi.onUpdateAvailable((update) => received.push(update))
  desktopSettingsApi.onUpdateInstalling(() => received.push('installing'))
  desktopSettingsApi.onUpdateReady(() => received.push('ready'))
  expect(received).toEqual([{ accessToken: 'new' }, 'disconnected', { version: '2.0.0' }, 'ready'])

  // Reaches the handler that subscribed above, and also cancels the kept ready state. The
  // subscription on the next line therefore adds nothing, and the version stays the last item.
  push('desktop:update-available', { version: '3.0.0' })
  desktopSettingsApi.onUpdateReady(() => received.push('still ready'))
  expect(received.at(-1)).toEqual({ version: '3.0.0' })
})

it('strips Electron’s prefix from a handler’s error message', async () => {
  const failure = new Error(
    "Error invoking remote method 'auth:startOidcLogin': [oidc] callback state mismatch",
  )
  const { ipc } = fakeHost({ 'auth:startOidcLogin': failure })
  // The pattern is anchored at both ends, so any remainder of the prefix fails the test, while the
  // bracketed tag that belongs to the message has to stay.
  await expect(createBridgeObjects(ipc, onWindows).authApi.startOidcLogin()).rejects.toThrow(
    /^\[oidc\] callback state mismatch$/,
  )
})

it('loads when the host has no tokens', () => {
  // The version channel has no answer either, so it returns undefined, which has to become an
  // empty string.
  const { ipc } = fakeHost({ 'auth:getTokensSync': new Error('the host is busy') })
  const { authApi, systemApi, recordingApi } = createBridgeObjects(ipc, onWindows)
  expect(authApi.initialTokens).toEqual({ authToken: null, refreshToken: null })
  expect(systemApi.appVersion).toBe('')
  // The key itself has to be absent, not just undefined, because `in` is true for a key that holds
  // undefined.
  expect('nativeSessions' in recordingApi).toBe(false)
})

it('replays the sync state of every native session on macOS', () => {
  const { ipc, push } = fakeHost()
  const { nativeSessions } = createBridgeObjects(ipc, { platform: 'darwin' }).recordingApi
  // Kept per session, not per channel. The third push replaces the first one's state but keeps its
  // place, so "a synced" comes before "b waiting".
  push('native-session:sync-status', { localSessionId: 'a', state: 'creating' })
  push('native-session:sync-status', { localSessionId: 'b', state: 'waiting' })
  push('native-session:sync-status', { localSessionId: 'a', state: 'synced' })
  const states: string[] = []
  nativeSessions!.onSyncStatus(({ localSessionId, state }) => states.push(`${localSessionId} ${state}`))
  expect(states).toEqual(['a synced', 'b waiting'])
})

it('answers a status request even if the page’s handler throws', async () => {
  const { ipc, push, sent } = fakeHost()
  createBridgeObjects(ipc, onWindows).scribeApi.onGetStatusRequest(() =>
    Promise.reject(new Error('no store')),
  )
  push('scribe:get-status', 'q1')
  // The reply is sent only after the handler's promise has settled, which is later than the return
  // of `push`. It repeats the id "q1" so that the host can match it to its question.
  await vi.waitFor(() =>
    expect(sent).toContainEqual([
      'scribe:get-status-reply',
      'q1',
      { processingStatus: 'not-started', sessionId: '' },
    ]),
  )
})

it('reads its settings from the process arguments', () => {
  const given = { platform: 'darwin', settings: { makerDomain: 'maker.test' } } as const
  expect(readBridgeArguments(['/usr/bin/app', '--type=renderer', ...bridgeArguments(given, 'key')])).toEqual({
    platform: 'darwin',
    makerDomain: 'maker.test',
    pageKey: 'key',
  })
})

describe('the version header', () => {
  function page() {
    const fetched: Request[] = []
    const headers: string[] = []
    const globals = {
      location: { href: 'http://127.0.0.1:3876/home' },
      fetch: (async (input: RequestInfo | URL, init?: RequestInit) => {
        // Builds a real request from whatever the wrapper passes on, so the tests read headers the
        // same way for URLs and for request objects.
        fetched.push(new Request(input, init))
        return new Response()
      }) as typeof fetch,
      XMLHttpRequest: {
        prototype: {
          // These sit on the prototype because that is where they are patched; objects created
          // from it later inherit the patched versions.
          open: () => {},
          send: () => {},
          setRequestHeader: (name: string, value: string) => void headers.push(`${name}: ${value}`),
        },
      },
      networkApi: { abort: () => {} },
    }
    // Evaluated from source text without its module scope, as in the page.
    const sent = runInThisContext(`(${setRequestHeaders.toString()})`) as typeof setRequestHeaders
    sent(globals, {
      version: '1.2.3',
      domain: 'maker.test',
      pageKey: ['page-key', 'key'],
      requestIdHeader: 'id',
    })
    // A second run with other values must change nothing: the tests expect version 1.2.3 and the
    // key "key" throughout, each set once.
    sent(globals, {
      version: '9.9.9',
      domain: 'maker.test',
      pageKey: ['page-key', 'other'],
      requestIdHeader: 'id',
    })
    return { globals, fetched, headers }
  }

  // The last two rows guard the domain match. "evilmaker.test" ends in the domain but not after a
  // dot, and "storage.test" has it only in the path, so both keep the page's own header.
  it.each([
    ['https://api.maker.test/x', '1.2.3'],
    ['https://maker.test/x', '1.2.3'],
    ['https://evilmaker.test/x', 'own'],
    ['https://storage.test/maker.test', 'own'],
  ])('of a fetch to %s is %s', async (url, version) => {
    const { globals, fetched } = page()
    await globals.fetch(url, { headers: { 'app-version': 'own' } })
    // The request-object form must also keep its method and its other headers when the version is
    // replaced.
    await globals.fetch(new Request(url, { method: 'POST', headers: { 'app-version': 'own', a: 'b' } }))
    expect(fetched.map((r) => r.headers.get('app-version'))).toEqual([version, version])
    expect([fetched[1]!.method, fetched[1]!.headers.get('a')]).toEqual(['POST', 'b'])
  })

  it('is omitted from a fetch without credentials, so that it gets no token', async () => {
    const { globals, fetched } = page()
    // HTTPS and a subdomain of the maker would otherwise earn the page key, so the omitted
    // credentials alone decide this case.
    await globals.fetch('https://records.storage.maker.test/form', { credentials: 'omit' })
    expect(fetched[0]!.headers.has('page-key')).toBe(false)
  })

  it('is set on request objects for the maker only, with the page key over HTTPS', () => {
    const { globals, headers } = page()
    // The first URL gets both headers and the second, over plain HTTP, only the version. "/local"
    // resolves against the page's own address and gets none, nor does the last: three headers in
    // total.
    for (const url of [
      'https://api.maker.test/x',
      'http://maker.test/x',
      '/local',
      'https://storage.test/x',
    ]) {
      const request = Object.create(globals.XMLHttpRequest.prototype) as { open: Function; send: Function }
      request.open('GET', url)
      request.send()
    }
    expect(headers).toEqual(['app-version: 1.2.3', 'page-key: key', 'app-version: 1.2.3'])
  })
})
