/*
 * Maps the platform's endpoints to typed methods. The base class keeps the HttpClient and fills
 * path templates, and the subclasses choose verb, path, body and request options. Those options
 * carry the rules that matter: tool calls are not retried, and token requests stay out of the 401
 * handling. Replies are passed on as the client returns them, except the agent config, which is
 * taken out of its envelope.
 */
import type { HttpClient } from './http-client'
import type {
  AgentConfig,
  AgentSessionRecord,
  FeedbackRequest,
  PastSessions,
  TokenExchangeRequest,
  TokenExchangeResponse,
  ToolCallReply,
  VoiceAnswer,
  VoiceOffer,
} from './records'

abstract class BaseResource {
  protected readonly http: HttpClient

  constructor(http: HttpClient) {
    this.http = http
  }

  /** Fills each ":key" of the template with its value, encoded. */
  protected buildPath(template: string, values: Record<string, string>): string {
    // A value of "a/b" becomes "a%2Fb", so it cannot add a path segment. A key without a value
    // leaves an empty segment.
    return template.replace(/:(\w+)/g, (_, key: string) => encodeURIComponent(values[key] ?? ''))
  }
}

/**
 * A tool has side effects (it sends a code, or books a slot), and a lost response does not mean that it
 * didn't run.
 */
const AT_MOST_ONCE = { retries: 0 }

export class Session extends BaseResource {
  create(body: object): Promise<AgentSessionRecord> {
    return this.http.post('/vantri/session', body)
  }

  retrieve(sessionId: string, { includeMessages = false } = {}): Promise<AgentSessionRecord> {
    const path = this.buildPath('/vantri/session/:sessionId', { sessionId })
    return this.http.get(path, includeMessages ? { messages: 'true' } : undefined)
  }

  history(): Promise<PastSessions> {
    return this.http.get('/vantri/session')
  }

  feedback({ sessionId, messageId = '', ...given }: FeedbackRequest): Promise<unknown> {
    // An empty messageId makes the && yield an empty string, so the feedback goes to the session
    // as a whole. With "m1" the path has "/messages/m1" before "/feedback".
    const template = `/vantri/session/:sessionId${messageId && '/messages/:messageId'}/feedback`
    return this.http.put(this.buildPath(template, { sessionId, messageId }), {
      feedback: given.feedback,
      feedbacks: given.feedbacks,
      feedback_reason: given.feedbackReason || undefined,
      nps_base5: given.npsBase5 || undefined,
    })
  }

  callTool(sessionId: string, toolName: string, messageId: string, params?: object): Promise<ToolCallReply> {
    const template = '/vantri/session/:sessionId/messages/:messageId/tools/:toolName'
    const path = this.buildPath(template, { sessionId, messageId, toolName })
    return this.http.post(path, { tool_params: params }, AT_MOST_ONCE)
  }
}

export class Config extends BaseResource {
  async retrieve(agentId: string): Promise<AgentConfig | undefined> {
    const path = this.buildPath('/vantri/agent-config/:agentId', { agentId })
    const response = await this.http.get<{ success?: boolean; data?: AgentConfig } | null>(path)
    // Anything but an explicit success with data becomes undefined, so callers have one case for
    // "no config".
    return (response?.success === true && response.data) || undefined
  }
}

export class Auth extends BaseResource {
  exchange(request: TokenExchangeRequest): Promise<TokenExchangeResponse> {
    // Without skipAuthRefresh, a 401 here would start a token refresh, which posts to this same
    // endpoint.
    return this.http.post('/vantri/auth/token-exchange', request, { skipAuthRefresh: true })
  }

  refresh(request: { refresh_token: string }): Promise<TokenExchangeResponse> {
    // The query parameter tells a refresh from an exchange. The skip matters even more here: the
    // 401 handler would wait for the shared refresh that this very request belongs to.
    const options = { params: { type: 'refresh' }, skipAuthRefresh: true }
    return this.http.post('/vantri/auth/token-exchange', request, options)
  }
}

export class VoiceResource extends BaseResource {
  getIceServers(sessionId: string, token: string): Promise<{ ice_servers?: RTCIceServer[] } | null> {
    return this.http.get('/vantri/voice/ice-servers', { session_id: sessionId, token })
  }

  sendOffer(offer: VoiceOffer): Promise<VoiceAnswer | null> {
    return this.http.post('/vantri/voice/offer', offer)
  }
}

/** The older tool-call endpoint, which is not tied to a message. */
export class ToolCall extends BaseResource {
  callTool(sessionId: string, toolName: string, params?: object): Promise<unknown> {
    // Session and tool travel in the query here, not in the path. The retry rule is the same as
    // for Session.callTool.
    const options = { params: { session_id: sessionId, tool_name: toolName }, ...AT_MOST_ONCE }
    return this.http.post('/vantri/api-call-tool', { tool_params: params }, options)
  }
}
