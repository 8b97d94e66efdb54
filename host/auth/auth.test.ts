/*
 * Tests sign-in, token storage, refreshing and sign-out in the host, with Electron replaced by
 * fakes but with real HTTP to a local provider and account service. The tests act as the page
 * does, through `call` and the channel names, and `system` is the state they share with the fake
 * Electron: what the browser does, which windows exist and what happens as a request leaves.
 * Results are read from the fake window, the token store, the server's log and the lists `log` and
 * `audio`. All of this is set anew before each test, so a test may replace any hook without
 * restoring it.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, Server } from 'node:http'
import { connect } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { safeStorage, type WebContents } from 'electron'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { account } from '@services/account/index.ts'
import { sampleDoctors } from '@services/sample/people.ts'
import { startServices, type ServicesServer } from '@services/server.ts'
import { signIn } from '@services/sign-in/index.ts'
import { freePort } from '../../dev/free-port.ts'
import { netRequest } from '../../dev/shell/net-request.ts'
import type { ConnectRefreshResult, OidcTokens } from '../bridge/contract.ts'
import { createSettingsStore } from '../settings-store.ts'
import { memoryStore, silentReporting, testChannels, testEnvironment } from '../testing.ts'
import { createAuth } from './auth.ts'
import { signInByRequests } from './browser.testing.ts'
import { readClaims } from './jwt.ts'
import { createTokenStore, type SignInStore } from './token-store.ts'

/**
 * Vitest moves vi.mock above the imports, so the state that its factory uses has to be hoisted as
 * well.
 */
const system = vi.hoisted(() => ({
  openBrowser: async (_url: string): Promise<void> => {},
  windows: [] as object[],
  userData: '',
  /** Lets a test do something while a request is in flight. */
  sending: (_url: string): void => {},
}))
vi.mock('electron', () => ({
  net: {
    // The hook runs before the request is made, so a sign-out started there comes before the
    // answer.
    request(options: { url: string }) {
      system.sending(options.url)
      return netRequest(options)
    },
  },
  app: { getPath: () => join(system.userData, 'Crashpad') },
  session: { defaultSession: { clearCache: async () => {}, clearStorageData: async () => {} } },
  shell: { openExternal: (url: string) => system.openBrowser(url) },
  screen: {
    // The panel's expected position follows from this area, which starts 25 below the top of the
    // screen.
    getDisplayMatching: () => ({ workArea: { x: 0, y: 25, width: 1600, height: 975 } }),
    getDisplayNearestPoint: () => ({ workArea: { x: 0, y: 25, width: 1600, height: 975 } }),
  },
  safeStorage: {
    isEncryptionAvailable: () => true,
    // XOR with a constant undoes itself, so decryptString is the same operation. It makes the
    // stored text differ from the token, which is what the plain-text check needs.
    encryptString: (text: string) => Buffer.from(text).map((byte) => byte ^ 90),
    decryptString: (sealed: Buffer) => Buffer.from(sealed.map((byte) => byte ^ 90)).toString(),
  },
  BrowserWindow: {
    getAllWindows: () => system.windows,
    fromWebContents: (page: { window: object }) => page.window,
  },
}))

/** A fake window that records its state and the messages sent to its page. */
function createWindow() {
  const pushed: unknown[][] = []
  const loaded: string[] = []
  const page = {
    isDestroyed: () => false,
    send: (...message: unknown[]) => void pushed.push(message),
    // Reports whatever event is awaited on the next timer tick, since no page ever loads here.
    once: (_event: string, listener: () => void) => void setTimeout(listener),
    loadURL: async (url: string) => void loaded.push(url),
    window: null as unknown,
  }
  const state = { bounds: { x: 100, y: 100, width: 1024, height: 660 }, onTop: false, resizable: true }
  const yes = () => true
  const no = () => false
  const ignored = () => {}
  page.window = {
    webContents: page,
    isDestroyed: no,
    isMaximized: no,
    isFullScreen: no,
    isMinimizable: yes,
    isMaximizable: yes,
    isResizable: () => state.resizable,
    getMinimumSize: () => [1024, 660],
    getBounds: () => state.bounds,
    getNormalBounds: () => state.bounds,
    // Replaces the object instead of changing it, so bounds that were read earlier keep their
    // values and can be restored.
    setBounds: (bounds: typeof state.bounds) => void (state.bounds = bounds),
    setAlwaysOnTop: (on: boolean) => void (state.onTop = on),
    setResizable: (on: boolean) => void (state.resizable = on),
    setMinimumSize: ignored,
    setMinimizable: ignored,
    setMaximizable: ignored,
    blur: ignored,
    focus: ignored,
    // Shares the list with loadURL, so that one comparison shows whether a window was closed or
    // went to another page.
    destroy: () => void loaded.push('closed'),
  }
  const states = () => pushed.filter(([channel]) => channel === 'login-pip:state').map(([, value]) => value)
  return { page, state, pushed, loaded, states }
}

let services: ServicesServer
let userData: string
let tokens: SignInStore
let callbackPort: number
let apiHost: string
let window: ReturnType<typeof createWindow>
let call: (channel: string, ...args: unknown[]) => Promise<unknown>
/** The calls come from a window other than the main one, in which a recording runs. */
let isSecondWindow = false
const log: string[] = []
const audio: string[] = []

beforeEach(async () => {
  services = await startServices({ services: [signIn(), account()], port: 0 })
  // The same server under a second name. Only this name is configured as the API host, so
  // services.url can play a foreign host.
  apiHost = services.url.replace('127.0.0.1', 'localhost')
  userData = system.userData = mkdtempSync(join(tmpdir(), 'auth-'))
  callbackPort = await freePort()
  window = createWindow()
  system.windows = [window.page.window as object]
  system.sending = () => {}
  isSecondWindow = false
  log.length = audio.length = 0
  // A real settings file, because one test searches what is written to disk.
  tokens = createTokenStore({ store: createSettingsStore(userData, 'settings'), reporting: silentReporting })
  const { channels, say } = testChannels(window.page)
  createAuth({
    environment: testEnvironment({ issuer: apiHost, apiHost, makerDomain: 'localhost' }),
    reporting: silentReporting,
    writeLoginLog: (message, data) => void log.push(`${message} ${JSON.stringify(data)}`),
    tokens,
    blobs: {
      // Records the owner's id here and 'deleted' below, so a list that holds just an id proves
      // that the audio was kept.
      assignTo: async (id) => void audio.push(id),
      deleteAll: async () => void audio.push('deleted'),
      deleteSent: async () => {},
    },
    webServer: { startWebServer: async () => 'http://127.0.0.1:3876/' },
    notifications: { maybeShowNotificationPrompt() {} },
    mainWindow: {
      // Without a page of its own to compare with, the main window is a different one from the
      // window that calls.
      page: () => (isSecondWindow ? null : (window.page as unknown as WebContents)),
      showLoginPage: async () => void window.loaded.push('login page'),
    },
    isRecording: () => true,
    pageStorage: { clear() {} },
    signInChanged() {},
    callbackPort,
  }).registerChannels(channels)
  // Being async, it turns an error thrown by a handler into a rejection, which the tests can
  // await.
  call = async (channel, ...args) => say(channel, ...args)
  // By default the browser signs the first doctor in at once. Tests that need a slow, hostile or
  // idle browser replace this.
  system.openBrowser = (url) => signInAs(url, sampleDoctors[0].uuid)
})
afterEach(async () => {
  // Comes first, as fake timers left on could stall the server's closing and the next test.
  vi.useRealTimers()
  await services.close()
  rmSync(userData, { recursive: true })
})

/** The provider generates real keys and signatures, which is slow on a busy machine. */
vi.setConfig({ testTimeout: 30_000 })
const soon = (check: () => void) => vi.waitFor(check, 15_000)

async function signInAs(url: string, doctor: string): Promise<void> {
  // The callback is not awaited, so opening the browser resolves while the sign-in goes on. Its
  // redirect isn't followed, as nothing here depends on the page behind it.
  void fetch(await signInByRequests(url, { doctor, password: 'any' }), { redirect: 'manual' })
}

describe('signing in', () => {
  it('gives the page its tokens, and stores nothing in plain text', async () => {
    const result = (await call('auth:startOidcLogin')) as OidcTokens & { clientId: string }
    expect(result).not.toHaveProperty('clientSecret')
    expect(window.states()).toEqual([{ type: 'waiting' }, { type: 'waiting' }])
    expect(window.pushed.at(-1)).toEqual(['login-pip:exit', '/main/'])
    expect(window.state).toEqual({
      bounds: { x: 100, y: 100, width: 1024, height: 660 },
      onTop: false,
      resizable: true,
    })
    // The refresh token comes first on this channel, while persistTokens takes the access token
    // first. Both are strings, so the compiler won't notice a swap.
    await call('auth:onAuthSuccess', result.refreshToken, result.accessToken)
    await soon(() => expect(window.loaded).toEqual(['http://127.0.0.1:3876/']))
    expect(audio).toEqual([sampleDoctors[0].uuid])
    const { clientSecret } = tokens.getClientCredentials()!
    const written = readFileSync(join(userData, 'settings.json'), 'utf8') + log.join()
    // Searches the settings file and the login log together for each secret.
    for (const secret of [result.accessToken, result.refreshToken, result.clientId, clientSecret])
      expect(written.includes(secret)).toBe(false)
    const renewed = (await call('auth:refreshOidcToken')) as OidcTokens
    expect(renewed.accessToken).not.toBe(result.accessToken)
    expect(tokens.getAuthToken()).toBe(renewed.accessToken)
  })

  it('keeps the doctor’s audio across repeated sign-outs, and ignores late tokens', async () => {
    const { accessToken, refreshToken } = (await call('auth:startOidcLogin')) as OidcTokens
    tokens.persistTokens(accessToken, refreshToken)
    await Promise.all([call('auth:logout'), call('auth:logout')])
    // Two sign-outs at once leave a single entry with the doctor's id: the second one neither
    // deletes the audio nor assigns it again.
    expect(audio).toEqual([sampleDoctors[0].uuid])
    // Tokens that a page hands over after the sign-out must not sign the doctor in again.
    await call('auth:persistTokens', accessToken, refreshToken)
    expect(tokens.getTokens()).toEqual({ authToken: null, refreshToken: null })
  })

  it('deletes the memory dumps of crashed windows at a sign-out', async () => {
    // The fake app returns the Crashpad folder for whatever path is asked, so the dumps belong
    // below it.
    const reports = join(userData, 'Crashpad/reports')
    mkdirSync(reports, { recursive: true })
    writeFileSync(join(reports, '1.dmp'), 'what a patient said')
    await call('auth:logout')
    expect(readdirSync(reports)).toEqual([])
  })

  it('leaves the sign-out to the main window while that records', async () => {
    tokens.persistTokens('a1', 'r1')
    isSecondWindow = true
    await call('auth:logout')
    // The second window just closes. The tokens stay, because the recording in the main window
    // still needs them.
    expect([window.loaded, tokens.isSignedIn()]).toEqual([['closed'], true])
  })

  it('restores the window size when a sign-in starts while the application loads', async () => {
    // This browser never answers, so the attempt is still open when the application has loaded.
    system.openBrowser = async () => {}
    // Starts the sign-in in the middle of loading. Its outcome doesn't matter here, and the catch
    // keeps a late rejection from failing the run.
    window.page.loadURL = async () => void call('auth:startOidcLogin').catch(() => {})
    await call('auth:onAuthSuccess', 'r1', 'a1')
    await soon(() => expect(window.pushed).toContainEqual(['login-pip:exit', '/main/']))
    expect(window.state.onTop).toBe(false)
  })

  it('stores no tokens when the system can’t encrypt them', () => {
    // Just the first two checks say no, and later ones get the fake's true again.
    vi.spyOn(safeStorage, 'isEncryptionAvailable').mockReturnValueOnce(false).mockReturnValueOnce(false)
    const store = memoryStore()
    const signIn = createTokenStore({ store, reporting: silentReporting })
    signIn.persistTokens('a1', 'r1')
    // The doctor can go on working with the copy in memory, but it is lost when the program ends.
    expect(signIn.getTokens()).toEqual({ authToken: 'a1', refreshToken: 'r1' })
    expect([store.get('authToken'), store.get('refreshToken')]).toEqual([undefined, undefined])
  })

  it('keeps changed tokens in memory when the disk is full, and forgets them at a sign-out', () => {
    const disk = memoryStore()
    const store = createTokenStore({ store: disk, reporting: silentReporting })
    store.persistTokens('a1', 'r1')
    // With both failing, the old pair a1 and r1 can be neither overwritten nor removed and stays
    // on the disk.
    disk.set = disk.delete = () => {
      throw new Error('ENOSPC: no space left on device')
    }
    store.persistTokens('a2', 'r2')
    // Memory has to win over the disk, where the outdated pair would still be found.
    expect(store.getTokens()).toEqual({ authToken: 'a2', refreshToken: 'r2' })
    store.clearTokens()
    // The store must remember the sign-out itself, since the deletion failed too.
    expect(store.isSignedIn()).toBe(false)
  })

  it('shows the panel while the browser is open, and shares one attempt', async () => {
    // A browser that opens and does nothing, so the panel can be looked at while the attempt
    // waits.
    const opened = vi.fn<(url: string) => Promise<void>>(async () => {})
    system.openBrowser = opened
    const both = [call('auth:startOidcLogin'), call('auth:startOidcLogin')]
    await soon(() => expect(opened).toHaveBeenCalledOnce())
    // The panel sits in the upper right corner of the work area with a margin of 16: 1600 - 340 -
    // 16 = 1244 across, and 25 + 16 = 41 down.
    expect(window.state).toEqual({
      bounds: { x: 1244, y: 41, width: 340, height: 440 },
      onTop: true,
      resizable: false,
    })
    const url = new URL(opened.mock.calls[0]![0])
    const parameters = 'response_type,client_id,redirect_uri,scope,state,nonce,prompt'
    // Compares the joined names, so an extra parameter or another order fails as well.
    expect([...url.searchParams.keys()].join()).toBe(parameters)
    // Browsers ask for an icon by themselves. That request must not count as the callback and end
    // the attempt.
    expect((await fetch(`http://localhost:${callbackPort}/favicon.ico`)).status).toBe(404)
    await signInAs(url.href, sampleDoctors[1].uuid)
    const [first, second] = (await Promise.all(both)) as OidcTokens[]
    expect(first).toEqual(second)
    // The second doctor differs from the default one, so the subject proves that the tokens come
    // from this sign-in.
    expect(readClaims(first!.accessToken)?.['sub']).toBe(sampleDoctors[1].uuid)
  })

  it('can be cancelled at once and started again, each attempt with its own panel', async () => {
    // Slows down the first request, so that the cancellation arrives while the attempt is still
    // fetching the provider's settings.
    services.fail({ path: '/.well-known/', delayMs: 100, times: 1 })
    // The catch is attached at once, because the attempt rejects before the test gets to await it.
    const cancelled = call('auth:startOidcLogin').catch((error: Error) => error.message)
    await call('login-pip:cancel')
    const opened = vi.fn<(url: string) => Promise<void>>(async () => {})
    system.openBrowser = opened
    const second = call('auth:startOidcLogin')
    expect(await cancelled).toBe('Login cancelled by user')
    await soon(() => expect(opened).toHaveBeenCalled())
    // The cancelled attempt ends while the second runs, and its clean-up must not take away the
    // new panel.
    expect(window.state.onTop).toBe(true)
    expect(window.states()).not.toContainEqual(expect.objectContaining({ type: 'error' }))
    await call('login-pip:cancel')
    await expect(second).rejects.toThrow('Login cancelled by user')
    expect(window.state.onTop).toBe(false)
  })

  // The browser's page has to show the provider's text escaped, while the error message keeps it
  // as it was sent.
  it.each([
    ['auth-success', '', 'Missing authorization code', 'callback did not include code'],
    ['cb', '&error=denied&error_description=%3Cb%3E', '&lt;b&gt;', 'authorize error: denied (<b>)'],
  ])('fails when the browser returns to %s%s', async (path, parameters, html, message) => {
    const answers: Response[] = []
    system.openBrowser = async (url) => {
      // The right state makes the request count as the answer to this attempt. With a wrong one
      // the attempt would go on waiting.
      const state = new URL(url).searchParams.get('state')
      answers.push(await fetch(`http://localhost:${callbackPort}/${path}?state=${state}${parameters}`))
    }
    await expect(call('auth:startOidcLogin')).rejects.toThrow(`[oidc] ${message}`)
    await soon(() => expect(answers).toHaveLength(1))
    expect([answers[0]!.status, answers[0]!.headers.get('cache-control')]).toEqual([400, 'no-store'])
    expect(await answers[0]!.text()).toContain(html)
    expect(window.states().at(-1)).toEqual({ type: 'error', message: `[oidc] ${message}` })
  })

  it('keeps waiting when another web page calls the callback address', async () => {
    const answers: number[] = []
    system.openBrowser = async (url) => {
      // An error without a state, a code with the wrong state, and no parameters: each gets a 400
      // and leaves the attempt open.
      for (const query of ['error=denied&error_description=Call+1800', 'code=c&state=wrong', ''])
        answers.push((await fetch(`http://localhost:${callbackPort}/cb?${query}`)).status)
      await signInAs(url, sampleDoctors[0].uuid)
    }
    await expect(call('auth:startOidcLogin')).resolves.toHaveProperty('accessToken')
    expect(answers).toEqual([400, 400, 400])
  })

  it('does not wait for an idle browser connection to close', async () => {
    system.openBrowser = async (url) => {
      // Opens a connection and sends nothing. A Node server's close waits for such connections, so
      // a sign-in that awaited it would hang. A refused connection also resolves, to let the test
      // reach its real check.
      await new Promise((done) => connect(callbackPort, '127.0.0.1').on('connect', done).on('error', done))
      await signInAs(url, sampleDoctors[0].uuid)
    }
    await expect(call('auth:startOidcLogin')).resolves.toHaveProperty('accessToken')
  })

  it('refuses tokens that were issued for another attempt', async () => {
    // The provider puts the altered nonce into its token, which then doesn't match the one this
    // attempt remembers.
    system.openBrowser = (url) => signInAs(url.replace(/nonce=\w+/, 'nonce=other'), sampleDoctors[0].uuid)
    await expect(call('auth:startOidcLogin')).rejects.toThrow('nonce mismatch')
    expect(tokens.getClientCredentials()).toBeNull()
  })

  it('closes the panel 3 s after a failure, unless a new attempt has started', async () => {
    // Just these two are faked, so that the network and the server go on working in real time.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    const fail = async () => {
      services.fail({ path: '/.well-known/', status: 503, times: 1 })
      await expect(call('auth:startOidcLogin')).rejects.toThrow('discovery failed with status 503')
    }
    await fail()
    await vi.advanceTimersByTimeAsync(2000)
    // The first failure's timer has 1 s left at this point. If the new attempt didn't cancel it,
    // the panel would close 1 s into the next wait.
    await fail()
    await vi.advanceTimersByTimeAsync(2999)
    expect(window.state.onTop).toBe(true)
    // Reaches exactly 3000 ms after the second failure.
    await vi.advanceTimersByTimeAsync(1)
    expect(window.state.onTop).toBe(false)
  })

  it('discards refreshed tokens if the doctor signed out meanwhile', async () => {
    const { accessToken, refreshToken } = (await call('auth:startOidcLogin')) as OidcTokens
    tokens.persistTokens(accessToken, refreshToken)
    // Signs out as the refresh request leaves, so the new tokens arrive when nobody is signed in
    // any more.
    system.sending = (url) => void (url.endsWith('/token') && call('auth:logout'))
    await expect(call('auth:refreshOidcToken')).rejects.toThrow('the session changed')
    expect(tokens.getTokens()).toEqual({ authToken: null, refreshToken: null })
  })

  it('reports that the callback port is in use', async () => {
    const other = createServer().listen(callbackPort, '127.0.0.1')
    await expect(call('auth:startOidcLogin')).rejects.toThrow(`localhost:${callbackPort} is already in use`)
    other.close()
    const reserved = Object.assign(new Error('listen EACCES'), { code: 'EACCES' })
    // A reserved port can't be arranged on every system, so one call of listen is replaced. The
    // error is emitted a turn later, as Node does, when the caller has had time to attach its
    // listener.
    vi.spyOn(Server.prototype, 'listen').mockImplementationOnce(function (this: Server) {
      setImmediate(() => this.emit('error', reserved))
      return this
    })
    await expect(call('auth:startOidcLogin')).rejects.toThrow(`localhost:${callbackPort} is reserved`)
  })

  it('does not open the browser for a provider without refresh tokens', async () => {
    // The endpoints are present, so the missing refresh_token grant is the sole reason to refuse.
    const endpoints = { authorization_endpoint: apiHost, token_endpoint: apiHost }
    const body = { ...endpoints, grant_types_supported: ['authorization_code'] }
    services.fail({ path: '/.well-known/', status: 200, body })
    await expect(call('auth:startOidcLogin')).rejects.toThrow('refresh_token grant not supported by provider')
  })
})

describe('refreshing at the account service', () => {
  const refresh = () => call('auth:refreshConnectToken', apiHost) as Promise<ConnectRefreshResult>
  const sent = () => services.log.filter((r) => r.path.endsWith('/refresh-token'))

  it('uses the token pair stored by the previous refresh', async () => {
    tokens.persistTokens('a1', 'r1')
    // Three refreshes at once, as when several requests of the page find their token expired
    // together.
    const [first, second] = await Promise.all([refresh(), refresh(), refresh()])
    expect([first.refreshed, second.refreshed]).toEqual([true, true])
    expect(sent()).toHaveLength(3)
    // The second request carries what the first one received, so they run one after another. Sent
    // side by side, they would all present a1 and r1.
    expect(JSON.parse(sent()[1]!.body)).toEqual({
      refresh_token: first.refreshToken,
      access_token: first.authToken,
    })
    expect(sent()[0]!.headers).toMatchObject({ auth: 'a1', 'client-id': 'doc-web', 'app-version': '1.2.3' })
    const setups = window.pushed.filter(([channel]) => channel === 'scribe:setup')
    // The page was last told the same pair that is stored, not one from an earlier refresh.
    expect(setups.at(-1)![1]).toEqual({
      accessToken: tokens.getAuthToken(),
      refreshToken: tokens.getRefreshToken(),
    })
  })

  it('never signs a doctor back in who signed out meanwhile', async () => {
    tokens.persistTokens('a1', 'r1')
    // Signs out during the refresh. The service does answer, but its new tokens must be dropped.
    system.sending = () => void call('auth:logout')
    expect(await refresh()).toEqual({
      refreshed: false,
      isNetworkError: false,
      authToken: null,
      refreshToken: null,
    })
    expect(await refresh()).toMatchObject({ refreshed: false })
    // The second refresh sends nothing, as there is no token left to send.
    expect(sent()).toHaveLength(1)
    expect(window.loaded).toEqual(['login page'])
    system.sending = () => {}
    await call('auth:onAuthSuccess', 'r2', 'a2')
    // The earlier sign-out must not block a doctor who has signed in again.
    expect(await refresh()).toMatchObject({ refreshed: true })
  })

  it('sends no token to a foreign host', async () => {
    tokens.persistTokens('a1', 'r1')
    // This address differs from the configured host in name alone and would answer, so the empty
    // log shows that the check comes before the request.
    expect(await call('auth:refreshConnectToken', services.url)).toMatchObject({ refreshed: false })
    expect(sent()).toHaveLength(0)
  })

  // The flag tells the page whether to try again later: a lost connection, a Wi-Fi login page with
  // status 200 and a 503 say nothing about the token, while 401 and invalid_grant do.
  it.each([
    [{ drop: true }, true],
    [{ status: 200, body: '<h1>Welcome to the clinic’s Wi-Fi</h1>' }, true],
    [{ status: 503, body: { error: 'maintenance' } }, true],
    [{ status: 401 }, false],
    [{ status: 400, body: { error: 'invalid_grant' } }, false],
  ])('keeps the doctor signed in unless the service itself refuses: %o', async (fault, isNetworkError) => {
    tokens.persistTokens('a1', 'r1')
    services.fail({ path: 'refresh-token', times: 1, ...fault })
    // Even after a refusal the old token is returned, not cleared: this call reports, and doesn't
    // sign the doctor out.
    expect(await refresh()).toMatchObject({ refreshed: false, isNetworkError, authToken: 'a1' })
  })
})
