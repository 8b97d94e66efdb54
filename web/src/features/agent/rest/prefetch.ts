/** Starts the token exchange or the configuration read before a client exists; the client then takes the result. */
import { ErrorUtils } from '../errors'
import type { TirsaChannel } from '../protocol/vocabulary'
import { baseUrlOf, platformHeaders, withoutTrailingSlash } from './config'
import { HttpClient } from './http-client'
import type { AgentConfig, TokenExchangeResponse } from './records'
import { Auth, Config } from './resources'

/**
 * Stores promises rather than results, so callers that ask while a load is still running share it.
 */
class PrefetchCache<T> {
  private readonly entries = new Map<string, Promise<T>>()

  getOrLoad(key: string, load: () => Promise<T>, keepsFailure = (_error: unknown) => false): Promise<T> {
    const known = this.entries.get(key)
    if (known) return known
    const pending = load()
    this.entries.set(key, pending)
    // Drops a failed load so that the next call tries again. The identity check protects a newer
    // entry that has taken the key since. The caller still sees the rejection through `pending`,
    // while this handler keeps an unawaited prefetch from counting as an unhandled rejection.
    pending.catch((error: unknown) => {
      if (!keepsFailure(error) && this.entries.get(key) === pending) this.entries.delete(key)
    })
    return pending
  }

  /**
   * Removes what it returns: the first caller gets the promise, perhaps still pending, and a
   * second gets undefined.
   */
  take(key: string): Promise<T> | undefined {
    const entry = this.entries.get(key)
    this.entries.delete(key)
    return entry
  }
}

/**
 * Module-level, so a prefetch and the client that takes its result meet here without knowing each
 * other, provided that both build the same key.
 */
const exchanges = new PrefetchCache<TokenExchangeResponse>()
const configs = new PrefetchCache<AgentConfig | undefined>()

/**
 * The slash is removed so that 'base/' and 'base' give the same key, 'base|agent'.
 */
export const buildAgentConfigKey = (base: string, agentId: string) =>
  `${withoutTrailingSlash(base)}|${agentId}`
export const buildPrefetchKey = (base: string, agentId: string, authToken = '') =>
  `${buildAgentConfigKey(base, agentId)}|${authToken}`

export const consumePrefetchedExchange = (key: string) => exchanges.take(key)
export const consumePrefetchedAgentConfig = (key: string) => configs.take(key)

interface PrefetchOptions {
  agentId: string
  serverUrl?: string
  environment?: string
  channel?: TirsaChannel
}

export function prefetchTokenExchange(
  options: PrefetchOptions & { authToken?: string; refreshToken?: string; sessToken?: string },
): Promise<TokenExchangeResponse> {
  const { agentId, authToken, refreshToken, sessToken, channel } = options
  const baseUrl = baseUrlOf(options)
  // Runs only if the key has no entry yet; otherwise the earlier promise is returned and no
  // request is made.
  const exchange = () => {
    const authorization = sessToken && `Bearer ${sessToken}`
    const http = new HttpClient({ baseUrl, headers: platformHeaders({ channel }), authorization })
    return new Auth(http).exchange({ agent_id: agentId, auth_token: authToken, refresh_token: refreshToken })
  }
  // A rejected token stays cached: a retry would only be rejected again
  return exchanges.getOrLoad(buildPrefetchKey(baseUrl, agentId, authToken), exchange, ErrorUtils.isAuthError)
}

/** Resolves to undefined when the platform has no configuration for the agent. */
export function prefetchAgentConfig(options: PrefetchOptions): Promise<AgentConfig | undefined> {
  // Resolved once, so the key and the request cannot refer to different platforms.
  const baseUrl = baseUrlOf(options)
  return configs.getOrLoad(buildAgentConfigKey(baseUrl, options.agentId), () =>
    new Config(new HttpClient({ baseUrl, headers: platformHeaders(options) })).retrieve(options.agentId),
  )
}
