// @vitest-environment node
import { describe, expect, it } from 'vitest'
import { ErrorUtils, toClientErrorRecord } from '../errors'
import { startAgentPlatform } from '../platform.testing'
import { getConfig } from './config'
import { HttpClient } from './http-client'
import { prefetchAgentConfig, prefetchTokenExchange } from './prefetch'
import { ResourceManager, type ResourceConfig } from './resource-manager'

/**
 * Uses the same agent id and base URL as the prefetch tests below, so that a prefetch and a
 * manager agree on their key.
 */
const manager = (config?: Partial<ResourceConfig>) =>
  new ResourceManager({ agentId: 'assistant', serverUrl: getConfig().BASE_API_URL, ...config })

describe('the HTTP client', () => {
  // Each row holds a fault, the number of requests that the server should log, and the expected
  // error. A dropped connection and an empty 204 are attempted four times, although the client is
  // built with maxRetries 0. The 404 and the 503 end after one.
  it.each([
    [{ drop: true }, 4, { status: 0, error: { type: 'NETWORK_ERROR' } }],
    [{ status: 204 }, 4, { status: 502, displayMessage: 'Invalid response format from server' }],
    [
      { status: 404, body: { error: { msg: 'Gone' } } },
      1,
      { name: 'NotFoundError', message: 'HTTP 404: Gone' },
    ],
    [{ status: 503, body: '<html>' }, 1, { name: 'APIError', message: 'HTTP 503: Service Unavailable' }],
  ])('after %j makes %i attempts', async (fault, attempts, expected) => {
    const { server } = await startAgentPlatform()
    server.fail({ path: '/x', ...fault })
    await expect(new HttpClient({ baseUrl: server.url, maxRetries: 0 }).get('/x')).rejects.toMatchObject(
      expected,
    )
    expect(server.log).toHaveLength(attempts)
  })

  it('times out', async () => {
    const { server } = await startAgentPlatform()
    // The response is held by a promise that never settles, so the client's own 20 ms limit has to
    // end the request.
    server.fail({ path: '/x', heldUntil: new Promise(() => {}) })
    const client = new HttpClient({ baseUrl: server.url, timeout: 20 })
    const error = await client.get('/x', undefined, { retries: 0 }).catch((error: unknown) => error)
    expect(error).toMatchObject({ message: 'Request timed out after 20ms' })
    expect(ErrorUtils.getUserFriendlyMessage(error)).toBe('Request timed out. Please try again.')
  })
})

describe('credentials', () => {
  it('are exchanged once and refreshed once, however many callers need them', async () => {
    const { agent, requests } = await startAgentPlatform()
    const resources = manager()
    await Promise.all([resources.ensureCredentials(), resources.ensureCredentials()])
    await Promise.all([resources.refreshBearer(), resources.refreshBearer()])
    // Four calls should leave two requests: first the exchange, then the refresh, which is known
    // by "refresh" in its path.
    expect(requests('token-exchange').map(({ path }) => path.includes('refresh'))).toEqual([false, true])

    // The client still holds its old token, so the next call succeeds only if a 401 leads to a
    // refresh and a repeat of the request.
    agent.credentials.expireSessionTokens()
    expect(await resources.getPastSessions()).toEqual({ data: [] })
  })

  it('are not exchanged when they were restored, and a second 401 is final', async () => {
    const { agent, server, requests } = await startAgentPlatform()
    // These tokens come straight from the fake agent, not through a request, so the server log
    // starts empty.
    const { sess_token, refresh_token } = agent.credentials.exchange()
    const resources = manager({ sessToken: sess_token, refreshToken: refresh_token })
    // No times limit is given, so the repeated request fails as well.
    server.fail({ path: '/vantri/session', status: 401 })
    await resources.ensureCredentials()
    const error = await resources.createSession().catch(toClientErrorRecord)

    expect(error).toMatchObject({ status: 401, reason: 'SESSION_FORBIDDEN' })
    // The session request, the refresh, and the repeated session request. An exchange by
    // ensureCredentials would show up as an entry before them.
    expect(server.log.map(({ status }) => status)).toEqual([401, 200, 401])
    expect(requests('/vantri/session')[0]?.headers['authorization']).toBe(`Bearer ${sess_token}`)
  })

  // clearAll keeps the partner token, so the next exchange signs the user in again. clearTokens
  // drops it, which leaves a guest.
  it.each([
    ['clearAll', 'user'],
    ['clearTokens', 'guest'],
  ] as const)('after %s the next exchange returns a %s', async (clear, level) => {
    await startAgentPlatform()
    const resources = manager({ authToken: 'partner' })
    await resources.ensureCredentials()
    resources[clear]()
    expect(await resources.exchangeInit()).toMatchObject({ level })
  })
})

describe('a prefetch', () => {
  it('that was rejected fails the client without a second request', async () => {
    const { server } = await startAgentPlatform()
    // The fault applies once, so a second exchange would succeed. The client must instead report
    // the prefetch's 403 as its own failure.
    server.fail({ path: 'token-exchange', status: 403, times: 1 })
    await expect(prefetchTokenExchange({ agentId: 'assistant' })).rejects.toMatchObject({ status: 403 })
    await expect(manager().ensureCredentials()).rejects.toMatchObject({
      name: 'SessionError',
      reason: 'AUTH_EXPIRED',
      context: { stage: 'tokenExchange', status: 403 },
    })
    expect(server.log).toHaveLength(1)
  })

  it('is retried after a failure, and shared until the client consumes it', async () => {
    const { server } = await startAgentPlatform()
    server.fail({ path: 'agent-config', status: 500, times: 1 })
    await expect(prefetchAgentConfig({ agentId: 'assistant' })).rejects.toThrow('HTTP 500')
    // The failed prefetch must not be kept: this call sends a new request. The next one differs by
    // a trailing slash in the URL, and must still share the same result.
    const config = await prefetchAgentConfig({ agentId: 'assistant' })
    expect(
      await prefetchAgentConfig({ agentId: 'assistant', serverUrl: `${getConfig().BASE_API_URL}/` }),
    ).toBe(config)
    expect(await manager().getAgentConfig()).toBe(config)
    // The manager before this one consumed the prefetched object, so this one fetches its own
    // copy.
    expect(await manager().getAgentConfig()).not.toBe(config)
  })
})
