/*
 * Tests how the engine creates its client, renews tokens and handles recording errors, using a
 * fake client in place of the real one. Every test loads the modules anew through openPage, then
 * calls getSDK, because creating the client is what registers the handlers. After that, askToken
 * and fail play the part of the client calling back, and the tests read the outcome from the
 * store, the toasts and the telemetry spy.
 */
import { afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import type { ConnectRefreshResult } from '@bridge/contract.ts'
import type { ScribeClientConfig } from '../client'

type Handler = (payload?: unknown) => unknown

/** Loads the engine with a fake client that only records its calls. */
async function openPage() {
  // The client and the store live in module variables, so without this a test would go on with
  // those of the one before. The mock below applies only to later imports, which is why the engine
  // is imported dynamically after it.
  vi.resetModules()
  const handlers: Record<string, Handler> = {}
  const clients: { config: ScribeClientConfig; tokens: string[] }[] = []
  vi.doMock('../client', () => ({
    loadWorkerScript: async () => 'blob:worker',
    prepareRecorders() {},
    getInstance: (config: ScribeClientConfig) => {
      const client = {
        config: { ...config },
        tokens: [] as string[],
        // Keeps one handler for each name; a later registration replaces the earlier one.
        registerCallback: (name: string, handler: Handler) => (handlers[name] = handler),
        updateAuthTokens({ access_token }: { access_token: string }) {
          // getSDK compares the current token with this field. If it were not updated, every
          // further getSDK call would push the same token again.
          client.config.access_token = access_token
          client.tokens.push(access_token)
        },
      }
      clients.push(client)
      return client
    },
  }))
  const refreshConnectToken = vi.fn(async (): Promise<ConnectRefreshResult> => ({
    refreshed: true,
    isNetworkError: false,
    authToken: 'fresh',
    refreshToken: 'r',
  }))
  vi.stubGlobal('authApi', { refreshConnectToken })
  const engine = await import('.')
  // Imported after the reset and the engine, so this is the very store that the engine writes to.
  const { useAppStore } = await import('@/core/store')
  const { telemetry } = await import('@/core/telemetry')
  const { setHostConfig } = await import('@/core/hosts')
  return {
    ...engine,
    clients,
    refreshConnectToken,
    setHostConfig,
    state: useAppStore.getState,
    errors: vi.spyOn(telemetry, 'error'),
    // Works only once a client exists, since createClient registers this handler.
    askToken: () => handlers.onTokenRequired!(),
    fail: (code: string, sessionId?: string) =>
      handlers.onError!({ error: { code, message: 'Text' }, ...(sessionId ? { sessionId } : {}) }),
  }
}

// The first import of all modules can exceed the test timeout.
beforeAll(openPage, 30_000)
// Reloading the modules does not empty the session storage, so it is cleared separately.
beforeEach(() => sessionStorage.clear())
afterEach(() => {
  vi.doUnmock('../client')
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

describe('getSDK', () => {
  it('creates one client, and passes it every new token', async () => {
    const page = await openPage()
    page.configureSDK()
    const client = page.getSDK()
    expect(page.getSDK()).toBe(client)
    // configureSDK also calls getSDK from its background preparation. Whichever call comes first
    // creates the client, and the others find it.
    expect(page.clients).toHaveLength(1)
    page.setHostConfig({ auth_token: 'from the host' })
    page.getSDK()
    expect(await page.askToken()).toBe('fresh')
    page.getSDK()
    // Four getSDK calls and one refresh leave just two entries, because a token that the client
    // already holds is not passed again.
    expect(page.clients[0]!.tokens).toEqual(['from the host', 'fresh'])
  })

  it('returns an empty token when the refresh fails, and reports it', async () => {
    const page = await openPage()
    page.getSDK()
    page.refreshConnectToken.mockRejectedValue(new Error('The host is gone'))
    vi.spyOn(console, 'error').mockImplementation(() => {})
    // The handler falls back to the configured access token, which the default configuration does
    // not set, so the answer stays empty.
    expect(await page.askToken()).toBe('')
    expect(page.errors.mock.lastCall?.[1]).toMatchObject({ domain: 'auth', component: 'sdk' })
  })
})

describe('recording errors', () => {
  it('prompts the doctor at the chunk limit, and leaves other sessions alone', async () => {
    const page = await openPage()
    page.getSDK()
    // No recording is set yet, so the error is reported but must not create a session in the
    // store.
    page.fail('chunk_limit_reached')
    expect(page.state().sessionV2ContentById).toEqual({})
    page.state().setSessionV2Content('now', { phase: 'recording' })
    page.state().setRecordingSessionId('now')
    page.fail('chunk_limit_reached', 'before')
    expect(page.state().sessionV2ContentById.now?.phase).toBe('recording')
    page.fail('chunk_limit_reached', 'now')
    expect(page.state().sessionV2ContentById.now).toMatchObject({
      phase: 'error',
      error: { code: 'chunk_limit_reached' },
    })
    // The handler reports before it compares sessions, so the two errors that it otherwise ignores
    // count as well: one without a recording, one for "before" and one for "now".
    expect(page.errors).toHaveBeenCalledTimes(3)
  })

  it('warns that audio is being dropped until the doctor continues', async () => {
    const page = await openPage()
    const { toast } = await import('sonner')
    page.getSDK()
    page.state().setSessionV2Content('now', { phase: 'recording' })
    page.state().setRecordingSessionId('now')
    page.fail('chunk_limit_reached', 'now')
    // A change that leaves the error in place must not close the message. It ends only when the
    // error code is gone, as two lines further on.
    page.state().setSessionV2Content('now', { session_duration: 9000 })
    expect(toast.getToasts()).toMatchObject([{ type: 'error', duration: Infinity }])
    page.state().setSessionV2Content('now', { phase: 'recording', error: null })
    expect(toast.getToasts()).toEqual([])
  })

  it('reports an error in one chunk and keeps recording', async () => {
    const page = await openPage()
    page.getSDK()
    page.state().setSessionV2Content('now', { phase: 'recording' })
    page.state().setRecordingSessionId('now')
    // Unlike the chunk limit, this code sets only a warning and leaves the phase alone.
    page.fail('chunk_length_exceeded', 'now')
    expect(page.state().warningMessage).toBe('A small portion of audio was corrupted and has been skipped.')
    expect(page.state().sessionV2ContentById.now?.phase).toBe('recording')
  })
})
