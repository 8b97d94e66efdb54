/**
 * The agent platform: tokens, sessions, the chat over a socket or a streamed response, uploads and voice calls.
 * Questions are answered by the scripted assistant, unless a test has queued a reply of its own:
 *
 *     agent.replyWith(async (turn) => turn.say(JSON.stringify(await turn.callTool('read_note'))))
 */
import { PassThrough } from 'node:stream'
import {
  json,
  problem,
  type Route,
  type Service,
  type ServiceResponse,
  type ServiceRequest,
} from '../service.ts'
import { Conversation, type Uploads } from './conversation.ts'
import { Credentials, type AgentUser } from './credentials.ts'
import { greeting, scriptedAssistant } from './scripted-assistant.ts'
import { AgentSockets } from './sockets.ts'
import type { Envelope, Json, ReplyScript } from './turn.ts'

/**
 * Only 401 and 403 have a text of their own. For another status, such as the 404 from `admit`, the
 * lookup gives undefined and the message says that there is no such session.
 */
const refusal = (status: number): ServiceResponse => {
  const msg = { 401: 'The session token is not valid.', 403: 'The session is not yours.' }[status]
  return json({ error: { msg: msg ?? 'There is no such session.' } }, status)
}
/**
 * Without the header this is an empty string, which equals no issued session token, so the lookup
 * finds no user and the answer is 401.
 */
const bearerOf = ({ headers }: ServiceRequest) => headers['authorization']?.replace(/^Bearer /, '') ?? ''
/**
 * A null body becomes an empty object, so handlers can destructure it at once. `T` is only a cast;
 * nothing checks the fields.
 */
const bodyOf = <T = Json>(request: ServiceRequest) => (request.json() ?? {}) as T

/**
 * Routes are built through helpers that add one check at a time: `route` adds the path prefix,
 * `userRoute` demands a known session token, and `sessionRoute` also demands that the session
 * belongs to that user. Sockets go through the same `admit` as `sessionRoute`, and both transports
 * then hand their envelopes to the same `Conversation`.
 */
export class AgentPlatform implements Service {
  readonly name = 'agent'
  readonly credentials = new Credentials()
  readonly sessions = new Map<string, Conversation>()
  /** Every envelope that a client sent, over either transport. */
  readonly received: Envelope[] = []
  readonly sockets = new AgentSockets(
    (token, sessionId) => this.admit(token, sessionId),
    (envelope) => this.received.push(envelope),
  )
  /** Node has no WebRTC: a test that wants a voice call supplies the peer. */
  answerVoiceOffer?: (offer: { sdp: string; type: string }) => Promise<{ sdp: string; type: string }>
  /**
   * One map for all sessions: a conversation opens a slot here, `takeUpload` adds the bytes, and
   * the conversation later finds the file by its id.
   */
  private readonly uploads: Uploads = new Map()
  /**
   * Shared by all sessions, so whichever session gets the next question takes the first script.
   */
  private readonly queuedReplies: ReplyScript[] = []

  readonly routes: Route[] = [
    this.route('POST', '/auth/token-exchange', (request) => this.exchangeToken(request)),
    this.route('GET', '/agent-config/:agent', () =>
      json({ success: true, data: { initial_message: greeting, allowed: ['text', 'file', 'audio'] } }),
    ),
    this.userRoute('POST', '/session', (user, request) => this.createSession(user, bodyOf(request))),
    this.userRoute('GET', '/session', ({ user_id }) => {
      const own = Array.from(this.sessions.values()).filter(({ userId }) => userId === user_id)
      return json({ data: own.map(recordOf) })
    }),
    this.sessionRoute('GET', '', (session, { url }) =>
      json({
        ...recordOf(session),
        messages: url.searchParams.has('messages') ? session.messages : undefined,
      }),
    ),
    this.sessionRoute('POST', '/chat', (session, request) => this.streamReply(session, request)),
    this.sessionRoute('PUT', '/feedback', () => json({ success: true })),
    this.sessionRoute('PUT', '/messages/:message/feedback', () => json({ success: true })),
    this.sessionRoute('POST', '/messages/:message/tools/:tool', (session, request) => {
      // The default lets `answer` report a missing field instead of throwing on undefined.
      const { tool_params = {} } = bodyOf<{ tool_params?: Json }>(request)
      return json(session.answer(request.params['message']!, request.params['tool']!, tool_params))
    }),
    this.userRoute('GET', '/voice/ice-servers', () =>
      json({ ice_servers: [{ urls: 'stun:127.0.0.1:3478' }] }),
    ),
    this.userRoute('POST', '/voice/offer', async (_, request) =>
      this.answerVoiceOffer
        ? json({ ...(await this.answerVoiceOffer(bodyOf(request))), pc_id: 'stand-in-peer' })
        : problem(501, 'no_voice_peer', 'The stand-in has nobody to take a voice call.'),
    ),
    { method: 'PUT', path: '/storage/agent/:id', answer: (request) => this.takeUpload(request) },
    { method: 'POST', path: '/storage/agent/:id', answer: (request) => this.takeUpload(request) },
  ]

  readonly upgrade: Service['upgrade'] = (request, socket, head) =>
    this.sockets.upgrade(request, socket, head)

  /** Queues the replies to the next questions, one script per question. */
  replyWith(...scripts: ReplyScript[]): void {
    this.queuedReplies.push(...scripts)
  }

  reset(): void {
    this.close()
    this.credentials.revokeAll()
    this.sessions.clear()
    // Conversations hold a reference to this same map, so it is emptied and not replaced.
    this.uploads.clear()
    this.received.length = this.queuedReplies.length = this.sockets.refusals.length = this.sockets.opened = 0
  }

  close(): void {
    this.sockets.cut()
  }

  private exchangeToken(request: ServiceRequest): ServiceResponse {
    const { auth_token, refresh_token } = bodyOf<Record<string, string | undefined>>(request)
    // Only `type=refresh` in the query selects a refresh; otherwise a doctor's token is exchanged,
    // and one in the body wins over the `auth` header.
    if (request.url.searchParams.get('type') !== 'refresh')
      return json(this.credentials.exchange(auth_token ?? request.headers['auth']))
    const tokens = this.credentials.refresh(refresh_token)
    return tokens ? json(tokens) : problem(401, 'refresh_token_invalid', 'The refresh token is not valid.')
  }

  private createSession({ user_id }: AgentUser, body: Json): ServiceResponse {
    // The queue is read when a question is answered, not when the session is created, so a test
    // can queue replies for a session that already exists.
    const nextScript = () => this.queuedReplies.shift() ?? scriptedAssistant
    const session = new Conversation(
      user_id,
      (body['session_context'] ?? {}) as Json,
      this.uploads,
      nextScript,
    )
    this.sessions.set(session.id, session)
    return json(recordOf(session))
  }

  private streamReply(session: Conversation, request: ServiceRequest): ServiceResponse {
    const envelope = bodyOf<Envelope>(request)
    this.received.push(envelope)
    const stream = new PassThrough()
    const closed = new AbortController()
    // An early close aborts the running turn. The event also follows a normal end, when the turn
    // is already over and the abort changes nothing.
    stream.on('close', () => closed.abort())
    // Each envelope is one server-sent event. JSON escapes line breaks inside strings, so the
    // blank line can only mean the end of an event.
    const write = (part: Envelope) => void stream.write(`data: ${JSON.stringify(part)}\n\n`)
    // Not awaited, because the response has to be returned while its parts are still being
    // written. The stream ends once `receive` resolves, after the last envelope.
    void session
      .receive(envelope, { origin: request.origin, write, closed: closed.signal })
      .then(() => stream.end())
    return { headers: { 'content-type': 'text/event-stream' }, stream }
  }

  private async takeUpload(request: ServiceRequest): Promise<ServiceResponse> {
    const slot = this.uploads.get(request.params['id']!)
    if (!slot || ['authorization', 'auth', 'cookie'].some((name) => request.headers[name]))
      return problem(403, 'forbidden', 'Use the upload target as it was given, without credentials.')
    // A POST carries a form with the bytes in its `file` field; a PUT carries them as the raw
    // body. The slot is changed in place, and until it has bytes the conversation refuses a
    // message that names it.
    const file = request.method === 'POST' ? ((await request.form()).get('file') as File) : null
    slot.bytes = file ? new Uint8Array(await file.arrayBuffer()) : request.body
    return json({}, 201)
  }

  /**
   * The order decides the status: an unknown token gives 401 even if the session is unknown too,
   * then a missing session gives 404 and another user's gives 403. A number is returned because
   * each transport reports it differently: HTTP as the status, a socket as close code 4000 plus
   * the number, such as 4403.
   */
  private admit(token: string, sessionId: string): Conversation | number {
    const user = this.credentials.userOf(token)
    const session = this.sessions.get(sessionId)
    if (!user) return 401
    if (!session) return 404
    return session.userId === user.user_id ? session : 403
  }

  private route(method: Route['method'], path: string, answer: Route['answer']): Route {
    return { method, path: `/korvath/vantri${path}`, answer }
  }

  private userRoute(method: Route['method'], path: string, answer: AnswerFor<AgentUser>): Route {
    return this.route(method, path, (request) => {
      const user = this.credentials.userOf(bearerOf(request))
      return user ? answer(user, request) : refusal(401)
    })
  }

  /**
   * Built on `route` and not on `userRoute`, since `admit` looks up the user itself.
   */
  private sessionRoute(method: Route['method'], path: string, answer: AnswerFor<Conversation>): Route {
    return this.route(method, `/session/:session${path}`, (request) => {
      const session = this.admit(bearerOf(request), request.params['session']!)
      return typeof session === 'number' ? refusal(session) : answer(session, request)
    })
  }
}

type AnswerFor<Subject> = (subject: Subject, request: ServiceRequest) => ReturnType<Route['answer']>

const recordOf = ({ id, userId }: Conversation) => ({
  session_id: id,
  user_id: userId,
  initial_message: greeting,
})
