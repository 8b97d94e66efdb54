/*
 * Builds the routes for a doctor's sessions: history, details, linked context, ending, deletion,
 * results and the transcript of single audio files. Requests that name a session pass through one
 * wrapper, which finds it or answers 404, so the handlers receive an existing session. Handlers
 * change the session object in place, mainly its fields, userStatus and end, and later requests
 * read their answers from there. It also fills a store with past sample sessions, which are
 * created as already ended.
 */
import { suggestedMedications, transcriptOfChunk } from '../sample/consultation.ts'
import { pastSessions } from '../sample/past-sessions.ts'
import type { SampleDoctor } from '../sample/people.ts'
import { json, problem, type Route, type ServiceRequest } from '../service.ts'
import type { SessionPhase, SessionStore, StoredSession } from '../recording/session-store.ts'
import type { DoctorSessions } from './doctor-sessions.ts'
import type { Documents } from './documents.ts'
import { vaultTypeOf } from './publishing.ts'
import { convert, status } from './results.ts'

interface Bases {
  api: string
  v1: string
  v2: string
  v3: string
}

/**
 * A handler that runs after the lookup, so it needs no check for a missing session.
 */
type Answer = (session: StoredSession, request: ServiceRequest) => ReturnType<Route['answer']>

export function sessionRoutes(
  bases: Bases,
  doctor: SampleDoctor,
  sessions: DoctorSessions,
  documents: Documents,
): Route[] {
  // Wraps a handler in the session lookup. Its path must contain :id, because the lookup reads
  // that parameter without checking that it exists.
  const route = (method: Route['method'], path: string, answer: Answer): Route => ({
    method,
    path,
    answer: (request) => {
      const id = request.params['id']!
      const session = sessions.get(id)
      if (session) return answer(session, request)
      return problem(404, 'session_not_found', `There is no session '${id}'.`, { session_id: id })
    },
  })
  // Ends a session for both commit and stop. The files received so far count as sent and as
  // uploaded: with three files, both numbers are 3. A second call changes userStatus but leaves
  // the first end and its time alone.
  const finish = (session: StoredSession, userStatus: string) => {
    session.userStatus = userStatus
    session.end ??= { sent: session.files.size, uploaded: session.files.size, calls: 0, at: Date.now() }
  }
  return [
    {
      method: 'GET',
      path: `${bases.v2}/transaction/history`,
      // This route names no session, so it bypasses the lookup wrapper and takes the whole
      // request.
      answer: (request) => history(doctor, sessions, request),
    },
    route('GET', `${bases.v1}/sessions/:id`, (session, request) =>
      json({ data: details(sessions, documents, session, request) }),
    ),
    route('PATCH', `${bases.v1}/sessions/:id/context`, (session, request) => {
      const context = changedContext(sessions, session, contextOf(request), true)
      return json({ message: 'Context added', data: { context } })
    }),
    route('DELETE', `${bases.v1}/sessions/:id/context`, (session, request) => {
      const context = changedContext(sessions, session, contextOf(request), false)
      return json({ message: 'Context removed', data: { context } })
    }),
    route('DELETE', `${bases.v2}/transaction/:id`, (session) => {
      // Documents are deleted one by one under their own ids, apart from the session's entry.
      for (const document of documents.ofSession(session)) documents.delete(document.id)
      sessions.delete(session.id)
      return json({ message: 'Transaction deleted' })
    }),
    route('POST', `${bases.v2}/transaction/commit/:id`, (session) => {
      finish(session, 'commit')
      return json({ message: 'Transaction committed' })
    }),
    route('POST', `${bases.v2}/transaction/stop/:id`, (session) => {
      finish(session, 'stop')
      return json({ message: 'Transaction stopped' })
    }),
    route('POST', `${bases.v1}/transaction/:id/convert-to-template`, (session, request) =>
      convert(session, documents, request),
    ),
    route('GET', `${bases.v3}/status/:id`, (session, request) =>
      status(sessions, documents, session, request),
    ),
    route('PATCH', `${bases.v3}/status/:id`, (session, request) => {
      // The body replaces any earlier summary as a whole. The status request returns it under
      // summary.
      session.fields['result_summary'] = request.json()
      return json({ message: 'Result summary updated' })
    }),
    route('GET', `${bases.v3}/transcript/:id/:chunk`, (session, { params }) => {
      // File names are ordered by their leading number, since a plain text sort would put 10
      // before 2 and give chunks the wrong position.
      const names = [...session.files.keys()].sort((a, b) => parseInt(a) - parseInt(b))
      // The extension is dropped on both sides, so a request for 3 or 3.mp3 finds a file named
      // 3.m4a.
      const index = names.findIndex(
        (name) => name.replace(/\.\w+$/, '') === params['chunk']!.replace(/\.\w+$/, ''),
      )
      if (index < 0) return problem(404, 'chunk_not_found', `There is no audio file '${params['chunk']}'.`)
      // Positions are passed counting from 1: the first of four files asks for chunk 1 of 4.
      return json({ transcript: transcriptOfChunk(index + 1, names.length) })
    }),
    route('GET', `${bases.api}/voice/v1/session/:id/suggested-medications`, () =>
      json({ data: suggestedMedications }),
    ),
  ]
}

/** The sessions from before the doctor signed in, each with its audio sent and processed. */
export function addPastSessions(sessions: SessionStore, doctor: SampleDoctor): void {
  for (const { id, patient, daysAgo, templates } of pastSessions) {
    // A day is 24 * 3,600,000 = 86,400,000 ms, so a session from two days ago is created
    // 172,800,000 ms before now.
    const at = new Date(Date.now() - daysAgo * 24 * 3_600_000)
    const session = sessions.create(
      id,
      {
        owner: doctor.oid,
        templates,
        patient_details: patient,
        session_mode: 'consultation',
        model: 'pro',
        language_hint: ['en-IN'],
      },
      at,
    )
    session.userStatus = 'commit'
    // The end carries the session's own past time rather than the present, in line with its
    // creation date.
    session.end = { sent: 0, uploaded: 0, calls: 1, at: at.getTime() }
  }
}

/**
 * Translates phases into the words used in answers; recording and processing look the same to a
 * client. The Record type makes the compiler demand an entry for any phase that is added.
 */
const processingStatus: Record<SessionPhase, string> = {
  created: 'init',
  recording: 'in-progress',
  processing: 'in-progress',
  completed: 'success',
  cancelled: 'cancelled',
}

/**
 * Cancellation outranks the end, and the end outranks the stored userStatus. An ended session
 * therefore reads as commit, even when it was ended by stop, and one without any status reads as
 * init.
 */
function userStatusOf(session: StoredSession): string {
  if (session.cancelled) return 'cancelled'
  return session.end ? 'commit' : (session.userStatus ?? 'init')
}

/**
 * Lists sessions, filtered first and paged afterwards, so offset and count refer to matching
 * sessions. With offset 10 and count 5, the answer holds matches 11 to 15. The oid in the query is
 * the patient's, whereas the oid in each entry is the doctor's.
 */
function history(doctor: SampleDoctor, sessions: DoctorSessions, { url }: ServiceRequest) {
  const count = Number(url.searchParams.get('count') ?? 10)
  const oid = url.searchParams.get('oid')
  const patientOf = (session: StoredSession) =>
    session.fields['patient_details'] as { oid?: string } | undefined
  const offset = Number(url.searchParams.get('offset') ?? 0)
  const [from, to] = [url.searchParams.get('from_date'), url.searchParams.get('to_date')]
  // Cancelled sessions are left out. Dates are compared as text with both ends included, which
  // requires from_date and to_date to be written in the same layout as createdAt. A missing filter
  // lets everything through.
  const found = sessions
    .list()
    .filter((one) => !one.cancelled && (!oid || patientOf(one)?.oid === oid))
    .filter(({ createdAt }) => (!from || createdAt >= from) && (!to || createdAt <= to))
  return json({
    data: found.slice(offset, offset + count).map((session) => ({
      txn_id: session.id,
      created_at: session.createdAt,
      mode: session.fields['session_mode'] ?? 'consultation',
      b_id: doctor.workspaceId,
      uuid: doctor.uuid,
      oid: doctor.oid,
      user_status: userStatusOf(session),
      processing_status: processingStatus[sessions.phase(session)],
      patient_details: patientOf(session) ?? null,
      additional_data: session.fields['additional_data'] ?? {},
    })),
  })
}

/**
 * Gives one session in full, with defaults for fields that were not set when it was created. A
 * completed session is called processed here but success in the history. A document gets a
 * presigned read link when the query says presigned=true and the document has stored text;
 * otherwise the link is null.
 */
function details(
  sessions: DoctorSessions,
  documents: Documents,
  session: StoredSession,
  { url, origin }: ServiceRequest,
) {
  const { fields } = session
  const presigned = url.searchParams.get('presigned') === 'true'
  const templates = (fields['templates'] as string[] | undefined) ?? []
  return {
    session_id: session.id,
    status: sessions.phase(session) === 'completed' ? 'processed' : processingStatus[sessions.phase(session)],
    user_status: userStatusOf(session),
    created_at: session.createdAt,
    expires_at: session.expiresAt,
    upload_url: fields['upload_url'],
    patient_details: fields['patient_details'] ?? null,
    additional_data: fields['additional_data'] ?? {},
    context: fields['context'] ?? {},
    conversation_id: fields['conversation_id'] ?? null,
    input_language: fields['language_hint'] ?? [],
    request_templates: { visual: templates.map((template_id) => ({ template_id })) },
    consultation_mode: fields['session_mode'] ?? 'consultation',
    model_type: fields['model'] ?? 'pro',
    audio_matrix: session.files.size ? { quality: 0.84 } : null,
    documents: documents.ofSession(session).map((document) => ({
      document_id: document.id,
      template_id: document.templateId,
      document_name: document.name,
      document_type: document.documentType,
      type: 'markdown',
      status: document.status,
      errors: [],
      warnings: [],
      lang: document.lang,
      publish: document.publish,
      publish_document_type: document.publishDocumentType,
      vault_document_type: vaultTypeOf(document.publishDocumentType),
      presigned_url:
        presigned && document.stored !== null ? documents.presign(origin, document.id, 'read') : null,
    })),
  }
}

type Context = { past_sessions?: unknown[]; visits?: unknown[]; attachments?: unknown[] }
/**
 * A body without a context counts as an empty change, which leaves the links as they are.
 */
const contextOf = (request: ServiceRequest) => (request.json() as { context?: Context }).context ?? {}

/** Links are sent as session ids, visits and attachments; sessions are read back with their dates. */
function changedContext(
  sessions: DoctorSessions,
  session: StoredSession,
  change: Context,
  add: boolean,
): Context {
  // The session may have no context yet, in which case each list starts empty.
  const known = (session.fields['context'] ?? {}) as Context
  // Ids become link objects before any comparison, because linkKey reads properties that a bare id
  // lacks. The date is in whole seconds: 1,700,000,000,900 ms becomes 1,700,000,000. An unknown
  // session parses to NaN, which the final fallback turns into 0.
  const linked = (change.past_sessions ?? []).map((id) => ({
    session_id: String(id),
    date_epoch: Math.floor(Date.parse(sessions.get(String(id))?.createdAt ?? '') / 1000) || 0,
  }))
  const context = Object.fromEntries(
    (['past_sessions', 'visits', 'attachments'] as const).map((key) => {
      const changed = key === 'past_sessions' ? linked : (change[key] ?? [])
      // Links that share a key with the change are dropped from the known ones first, and adding
      // then appends the new versions. With a and b known, adding b and c gives a, b, c without a
      // second b, and removing b gives a. Lists that the change does not mention stay as they
      // were.
      const keys = new Set(changed.map(linkKey))
      const others = (known[key] ?? []).filter((link) => !keys.has(linkKey(link)))
      return [key, add ? [...others, ...changed] : others]
    }),
  )
  session.fields['context'] = context
  return context
}

/**
 * Identifies a link by the first id it has, in the order session, visit, attachment. The same rule
 * must serve stored and incoming links, or re-adding would duplicate them and removal would miss
 * them.
 */
function linkKey(link: unknown): unknown {
  const { session_id, visit_id, id } = link as Record<string, unknown>
  return session_id ?? visit_id ?? id
}
