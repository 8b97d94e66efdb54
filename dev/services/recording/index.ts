/**
 * The session protocol, with strict validation to catch client bugs: requests that a real service would tolerate or
 * silently drop are rejected with a reason.
 */
import { randomSessionId } from '../../../common/session-id.ts'
import { transcript } from '../sample/consultation.ts'
import { sampleNotes } from '../sample/templates.ts'
import { PresignedForms } from './forms.ts'
import { recordingStorage, storeFile } from './storage.ts'
import {
  empty,
  json,
  problem,
  type Route,
  type Service,
  type ServiceResponse,
  type ServiceRequest,
} from '../service.ts'
import type { SessionStore, StoredSession } from './session-store.ts'
import { doctorOf, tokenOf } from '../sign-in/tokens.ts'

/**
 * Serves the discovery document, and the session routes for the host's own upload.
 */
const configuredBase = '/voice/v1'
/** Not the configured base, so that a client which skips discovery fails. */
const sessionsBase = '/voice/recordings/v2'
/** Lets tests in other processes control and inspect the sessions. */
const controlBase = '/recording-sessions'

const sessionId = /^sc-[0-9a-f]{28}$/
/**
 * A PATCH that names anything else is refused, so the owner and the upload form cannot be changed
 * that way.
 */
const patchable = [
  'user_status',
  'processing_status',
  'patient_details',
  'additional_data',
  'language_hint',
  'transcript_language',
  'templates',
  'conversation_id',
  'upload_type',
  'model',
  'session_mode',
]

/**
 * Both services get the same sessions and forms, so a form issued by the session routes is known
 * to the storage.
 */
export function recordingSessions(sessions: SessionStore): Service[] {
  const forms = new PresignedForms()
  const expiredTokens = new Set<string>()
  // The last token that was accepted, which is the one that the expire-token control invalidates.
  let lastToken = ''

  // Returns the refusal, or null if the request may go on. A refused token is not remembered as
  // the last one.
  function refusedToken(token: string | undefined) {
    if (!token || expiredTokens.has(token)) return problem(401, 'token_expired', 'Send a valid access token.')
    lastToken = token
    return null
  }
  const refusedOfPage = ({ headers }: ServiceRequest) =>
    refusedToken(/^Bearer (\S+)$/.exec(headers['authorization'] ?? '')?.[1]) ??
    (headers['x-timezone']
      ? null
      : problem(400, 'missing_required_field', 'The header X-timezone is missing.'))
  /** The host's upload of native recordings uses the configured base, without discovery. */
  const refusedOfHost = (request: ServiceRequest) =>
    request.headers['flavour'] === 'nalvoscribe-desktop-mac' && !request.headers['app-version']
      ? refusedToken(tokenOf(request))
      : problem(404, 'not_found', 'Discovery names the address of sessions.')
  const open = (method: Route['method'], path: string, answer: Route['answer']): Route => ({
    method,
    path,
    answer,
  })
  // Finds the session first, so that the answers below can rely on having one.
  const ofSession = (
    method: Route['method'],
    path: string,
    answer: (session: StoredSession, request: ServiceRequest) => ReturnType<Route['answer']>,
  ): Route =>
    open(method, `/sessions/:id${path}`, (request) => {
      const id = request.params['id']!
      const session = sessions.get(id)
      if (session) return answer(session, request)
      return problem(404, 'session_not_found', `There is no session '${id}'.`, { session_id: id })
    })
  // Each call issues a new form and keeps it with the session; the value of the assignment is the
  // form, which goes into the answer. Earlier forms stay valid until all are expired.
  const withForm = (session: StoredSession, request: ServiceRequest) =>
    (session.fields['upload_url'] = forms.issue(session.id, request.origin))

  // Paths are relative here, because the same routes are mounted under two bases with different
  // checks.
  const sessionRoutes = [
    open('POST', '/sessions', (request) => {
      const fields = request.json() as Record<string, unknown>
      // Must come before the id is used: after it, session_id is either absent or a well-formed
      // string, which the cast below relies on.
      const fault = faultOfRequest(fields)
      if (fault) return problem(400, 'invalid_request', fault)
      const id = (fields['session_id'] as string) ?? randomSessionId()
      if (sessions.get(id)) return problem(409, 'invalid_request', `The session '${id}' exists.`)
      const owner = doctorOf(tokenOf(request)).oid
      // The owner comes last, so that the token decides it even if the request has a field of that
      // name.
      const session = sessions.create(id, { ...fields, owner })
      return json({ ...summary(session, 'created'), upload_url: withForm(session, request) }, 201)
    }),
    ofSession('GET', '', (session, request) => {
      // Read once, so that the body and the HTTP status agree. A cancelled session is reported as
      // expired.
      const phase = sessions.phase(session)
      const body = {
        ...summary(session, phase === 'cancelled' ? 'expired' : phase),
        ...held(session),
        ...(phase === 'completed' && { transcript, templates: sampleNotes(session.fields['templates']) }),
        ...(request.url.searchParams.get('version') === 'v2' && {
          upload_url: withForm(session, request),
        }),
      }
      // 202 tells the client to ask again, and 410 that the session is gone. Every other phase
      // gives 200.
      return json(body, phase === 'processing' ? 202 : phase === 'cancelled' ? 410 : 200)
    }),
    ofSession('PATCH', '', (session, request) => {
      const patch = request.json() as Record<string, unknown>
      // Checked before anything is changed, so one unknown name rejects the whole patch and leaves
      // the session as it was.
      const unknown = Object.keys(patch).filter((name) => !patchable.includes(name))
      if (unknown.length > 0)
        return problem(400, 'invalid_request', `A session has no ${unknown.join(', ')}.`)
      // The two statuses live on the session itself, so they are taken out of what is merged into
      // its fields.
      const { user_status: userStatus, processing_status: processingStatus, ...fields } = patch
      if (typeof userStatus === 'string') session.userStatus = userStatus
      // No patch sets this back to false.
      if (processingStatus === 'cancelled') session.cancelled = true
      Object.assign(session.fields, fields)
      return json({ session_id: session.id, status: sessions.phase(session), message: 'Session updated.' })
    }),
    ofSession('POST', '/end', (session, request) => {
      const counts = request.json() as { audio_files_sent: number; audio_files_uploaded: number }
      // Only the first end is checked. A client that repeats the call, say because the answer was
      // lost, succeeds whatever counts it sends.
      const fault = session.end ? null : faultOfEnd(session, counts)
      if (fault) return problem(400, 'invalid_request', fault)
      // Keeps the counts and the time of the first accepted call; repeats only raise the number of
      // calls. A refused end sets nothing, so the client can upload what is missing and try again.
      session.end ??= {
        sent: counts.audio_files_sent,
        uploaded: counts.audio_files_uploaded,
        calls: 0,
        at: Date.now(),
      }
      session.end.calls++
      return json({ ...summary(session, 'processing'), ...held(session), message: 'Session ended.' })
    }),
    ofSession('POST', '/process/template/:template', (session, { params }) => {
      const template_id = params['template']!
      // Repeated requests for a template are listed again, in the order of the calls.
      session.processedTemplates.push(template_id)
      return json({
        session_id: session.id,
        template_id,
        status: 'processing',
        message: 'The template is being processed.',
      })
    }),
    ofSession('POST', '/files/:file', (session, { params, body }) => {
      // A returned text is the reason for refusal; without one the file counts as stored.
      const fault = storeFile(session, params['file']!, body)
      return fault ? problem(400, 'invalid_request', fault) : json({ file: params['file'] }, 201)
    }),
  ]
  // The check runs before the route looks up its session, so a bad token gives 401 even for an
  // unknown id. With the sessions base, "/sessions/:id/end" becomes
  // "/voice/recordings/v2/sessions/:id/end".
  const mounted = (base: string, refused: (request: ServiceRequest) => ServiceResponse | null) =>
    sessionRoutes.map(({ method, path, answer }) =>
      open(method, base + path, (request) => refused(request) ?? answer(request)),
    )

  const protocol: Service = {
    name: 'recording-sessions',
    crossOrigin: 'exact',
    routes: [
      {
        method: 'GET',
        path: `${configuredBase}/.well-known/quorvel`,
        // Needs no token. The address is built from the origin of the request, so it fits whatever
        // host and port the client used.
        answer: ({ origin }) => json(discovery(origin)),
      },
      ...mounted(sessionsBase, refusedOfPage),
      ...mounted(configuredBase, refusedOfHost),
      ...controls(sessions, {
        'expire-forms': () => forms.expireAll(),
        'expire-token': () => expiredTokens.add(lastToken),
      }),
    ],
    reset: () => {
      sessions.reset()
      // Each form names a session, so the forms go together with the sessions.
      forms.expireAll()
      expiredTokens.clear()
    },
  }
  return [protocol, recordingStorage(sessions, forms)]
}

const discovery = (origin: string) => ({
  protocol: 'quorvel',
  protocol_version: '1.0',
  service: { name: 'Voice service for development' },
  endpoints: { base_url: origin + sessionsBase },
  authentication: { supported_methods: ['bearer'] },
  capabilities: {
    audio_formats: ['audio/mp3', 'audio/mpeg'],
    max_chunk_duration_seconds: 25,
    upload_methods: ['chunked', 'single'],
    storage_providers: ['aws', 'backend'],
  },
  models: [{ id: 'pro', display_name: 'Pro', max_session_duration_seconds: 7200 }],
  languages: { supported: ['en-IN', 'hi'], auto_detection: true },
})

const summary = (session: StoredSession, status: string) => ({
  session_id: session.id,
  status,
  created_at: session.createdAt,
  expires_at: session.expiresAt,
})

const held = (session: StoredSession) => ({
  audio_files_received: session.files.size,
  audio_files: Array.from(session.files.keys()),
})

/**
 * Returns the first fault found, or null for a valid request.
 */
function faultOfRequest(fields: Record<string, unknown>): string | null {
  const { session_id: id, templates, upload_type: type, communication_protocol: protocol } = fields
  // An absent id is fine, as the route then picks one. Any other value, null included, has to
  // match the pattern.
  if (id !== undefined && !(typeof id === 'string' && sessionId.test(id)))
    return 'session_id must be "sc-" and 28 hexadecimal digits.'
  // The list is required but may be empty.
  if (!Array.isArray(templates) || templates.length > 2) return 'templates must list at most 2 ids.'
  if (type !== 'chunked' && type !== 'single') return 'upload_type must be "chunked" or "single".'
  return protocol === 'http' ? null : 'communication_protocol must be "http".'
}

function faultOfEnd(
  session: StoredSession,
  counts: { audio_files_sent: number; audio_files_uploaded: number },
): string | null {
  if (session.cancelled) return 'The session was cancelled.'
  const count = session.files.size
  const { audio_files_sent: sent, audio_files_uploaded: uploaded } = counts
  // Both counts must equal the number of files held: with 3 files here, 3 sent and 2 uploaded is
  // refused.
  if (sent !== count || uploaded !== count)
    return `${count} files are here, but ${sent} were sent and ${uploaded} uploaded.`
  // Chunks must be numbered from 1 without gaps. If 1.mp3 and 3.mp3 are held, the count is 2, so
  // 1.mp3 and 2.mp3 are expected and 2.mp3 is missing. As the count is that of the files held, no
  // gap also means no file with another name.
  const missing = Array.from({ length: count }, (_, i) => `${i + 1}.mp3`).filter(
    (name) => !session.files.has(name),
  )
  // The name of a single upload is free, so gaps matter only for chunks.
  return session.fields['upload_type'] === 'single' || missing.length === 0
    ? null
    : `${missing.join(', ')} is missing.`
}

/**
 * These routes are not mounted with a check, so a test can call them without a token.
 */
function controls(sessions: SessionStore, actions: Record<string, () => void>): Route[] {
  return [
    ...Object.entries(actions).map(([name, act]): Route => ({
      method: 'POST',
      path: `${controlBase}/${name}`,
      answer: () => {
        act()
        return empty()
      },
    })),
    {
      method: 'GET',
      path: `${controlBase}/held`,
      // A Map turns into an empty object in JSON, so the files are listed as names with their
      // sizes in bytes. They are put back into the session for the phase, which is computed from a
      // whole session.
      answer: () =>
        json(
          sessions.list().map(({ files, ...session }) => ({
            ...session,
            phase: sessions.phase({ files, ...session }),
            files: Object.fromEntries(Array.from(files, ([name, bytes]) => [name, bytes.length])),
          })),
        ),
    },
    {
      method: 'GET',
      path: `${controlBase}/held/:id/:file`,
      answer: ({ params }) => {
        // Gives the bytes as they were stored, so that a test can compare them. An unknown session
        // and an unknown file both give 404.
        const body = sessions.get(params['id']!)?.files.get(params['file']!)
        return body ? { body, headers: { 'content-type': 'audio/mpeg' } } : empty(404)
      },
    },
  ]
}
