/*
 * Gives the rest of the client one object through which it reaches the platform's endpoints. The
 * constructor builds a single HttpClient and hands it to the resource classes and the token
 * manager, so the Authorization header that the token manager sets also covers session and voice
 * requests. Its unauthorized handler is refreshBearer, which asks the token manager for a new
 * token. No method here exchanges tokens ahead of a request, so callers run ensureCredentials
 * first.
 */
import { APIError, InternalServerError } from '../errors'
import type { TirsaChannel } from '../protocol/vocabulary'
import { platformHeaders } from './config'
import { HttpClient, type UnauthorizedHandler } from './http-client'
import { buildAgentConfigKey, consumePrefetchedAgentConfig } from './prefetch'
import type {
  AgentConfig,
  AgentSessionRecord,
  FeedbackRequest,
  StoredChatMessage,
  TokenExchangeResponse,
  VoiceOffer,
} from './records'
import { Auth, Config, Session, VoiceResource } from './resources'
import { TokenManager, type RestoredCredentials } from './token-manager'

export interface ResourceConfig extends RestoredCredentials {
  agentId: string
  serverUrl: string
  channel?: TirsaChannel
  /** The partner's token, which the token exchange trades in. */
  authToken?: string
  renewHostToken?: (() => Promise<boolean>) | undefined
  onTokenExchange?: (response: TokenExchangeResponse) => void
}

/**
 * Splits a flat context into the parts of the request body. With { profile: p, intent: 'book',
 * lang: 'en' }, profile goes to user_context, while intent and lang go to session_context. That
 * second part needs an intent or a key beyond the four named ones; LiveSession passes
 * client_capabilities, so its requests have it.
 */
function sessionRequest(userId: string | undefined, context: Record<string, unknown>) {
  const { profile, intent, user_location, referer, ...rest } = context
  const hasSessionContext = Boolean(intent) || Object.keys(rest).length > 0
  return {
    user_id: userId || undefined,
    user_context: profile ? { profile } : undefined,
    session_context: hasSessionContext ? { intent, user_location, ...rest } : undefined,
    referer,
  }
}

/** The single entry point to the platform's REST endpoints. Adds the credentials that they need. */
export class ResourceManager {
  private readonly config: ResourceConfig
  private readonly http: HttpClient
  private readonly sessions: Session
  private readonly voice: VoiceResource
  private readonly tokens: TokenManager

  constructor(config: ResourceConfig) {
    this.config = config
    this.http = new HttpClient({ baseUrl: config.serverUrl, headers: platformHeaders(config) })
    this.sessions = new Session(this.http)
    this.voice = new VoiceResource(this.http)
    // The spread carries over the restored credentials, the server URL and both callbacks. Only
    // the partner token has another name there.
    this.tokens = new TokenManager(new Auth(this.http), this.http, config.agentId, {
      ...config,
      partnerAuthToken: config.authToken,
    })
    // Field initialisers run before the constructor body, so refreshBearer exists by now. It reads
    // this.tokens when called, not here.
    this.http.setUnauthorizedHandler(this.refreshBearer)
  }

  /**
   * These are arrow fields so that they can be passed on as bare functions, as LiveSession does
   * with refreshBearer.
   */
  readonly exchangeInit = () => this.tokens.ensureExchanged()
  readonly ensureCredentials = () => this.tokens.ensureCredentials()
  readonly refreshBearer = () => this.tokens.refreshBearer()
  readonly refreshTokens = () => this.tokens.refresh()
  readonly clearTokens = () => this.tokens.clearTokens()
  readonly clearAll = () => this.tokens.clearAll()
  readonly getLevel = () => this.tokens.level
  readonly getUserId = () => this.tokens.userId
  readonly getSessToken = () => this.tokens.getSessToken()
  readonly setUnauthorizedHandler = (handler: UnauthorizedHandler) =>
    this.http.setUnauthorizedHandler(handler)

  async createSession(userId?: string, context: Record<string, unknown> = {}): Promise<AgentSessionRecord> {
    try {
      // The user id from the token exchange wins over the caller's.
      const session = await this.sessions.create(sessionRequest(this.tokens.userId || userId, context))
      // A reply without a session id falls through to the error at the end, like a failure that is
      // not an APIError.
      if (session.session_id) return session
    } catch (error) {
      if (error instanceof APIError) throw error
    }
    throw new InternalServerError('Failed to start session.', 500)
  }

  async getAgentConfig(): Promise<AgentConfig | undefined> {
    const { serverUrl, agentId } = this.config
    const retrieve = () => new Config(this.http).retrieve(agentId)
    const prefetched = consumePrefetchedAgentConfig(buildAgentConfigKey(serverUrl, agentId))
    try {
      // The await must stay inside the try, or a rejection would skip the catch. A failed prefetch
      // costs one fresh request, and its own error is dropped.
      return await (prefetched?.catch(retrieve) ?? retrieve())
    } catch {
      throw new InternalServerError('Failed to get agent config.', 500)
    }
  }

  async getSessionMessages(sessionId: string): Promise<StoredChatMessage[]> {
    return (await this.sessions.retrieve(sessionId, { includeMessages: true })).messages ?? []
  }

  readonly reinitialiseSession = (sessionId: string) => this.sessions.retrieve(sessionId)
  readonly getPastSessions = () => this.sessions.history()
  readonly sendFeedback = (request: FeedbackRequest) => this.sessions.feedback(request)
  readonly callTool = (sessionId: string, toolName: string, messageId: string, params?: object) =>
    this.sessions.callTool(sessionId, toolName, messageId, params)
  readonly getVoiceIceServers = (sessionId: string) =>
    this.voice.getIceServers(sessionId, this.getSessToken() ?? '')
  readonly sendVoiceOffer = (offer: VoiceOffer) => this.voice.sendOffer(offer)
}
