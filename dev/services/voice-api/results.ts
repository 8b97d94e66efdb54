/*
 * Answers two requests about one recording session: a conversion that adds texts to it, and a poll
 * for its results. The conversion writes through Documents and may also mark the session as ended,
 * while the poll changes nothing. Both rely on the caller to have found the session already. The
 * poll asks DoctorSessions for the phase first and reads documents only for a completed session.
 */
import { transcript } from '../sample/consultation.ts'
import { json, problem, type ServiceRequest } from '../service.ts'
import type { StoredSession } from '../recording/session-store.ts'
import { toBase64, type Documents } from './documents.ts'
import type { DoctorSessions } from './doctor-sessions.ts'

/** A typed transcript becomes the session's own; a language adds a transcript, a template adds a note. */
export function convert(session: StoredSession, documents: Documents, request: ServiceRequest) {
  const body = request.json() as { transcript?: string; template_id?: string; target_language?: string }
  if (!body.transcript && !body.template_id && !body.target_language)
    return problem(400, 'bad_request', 'Give a transcript, a template or a language.')
  if (body.transcript) {
    documents.addTranscript(session, 'raw', body.transcript)
    session.userStatus = 'commit'
    // Typed text needs no audio, so the session ends here with zero counts. A session that has
    // already ended keeps its first end, time included.
    session.end ??= { sent: 0, uploaded: 0, calls: 0, at: Date.now() }
  }
  if (body.target_language) {
    const text = `(Sample service: this would be the transcript in "${body.target_language}".)\n\n${transcript}`
    documents.addTranscript(session, body.target_language, text)
  }
  if (body.template_id) documents.addNote(session, body.template_id)
  return json({ status: 'success', txn_id: session.id })
}

/** A session's results, with its texts in Base64. */
export function status(
  sessions: DoctorSessions,
  documents: Documents,
  session: StoredSession,
  { url }: ServiceRequest,
) {
  // An unfinished session gets 202 with empty lists, so a polling client can tell it from a
  // finished session without notes, which gets 200.
  if (sessions.phase(session) !== 'completed')
    return json({ data: { output: [], template_results: {} } }, 202)
  const wanted = {
    template: url.searchParams.get('template_id'),
    document: url.searchParams.get('document_id'),
  }
  const all = documents.ofSession(session)
  // Documents with nothing stored yet are left out. The template and document filters narrow the
  // notes but not the transcripts, and when both are given a note must match both. Notes go out as
  // stored, whereas transcripts are encoded here.
  const entries = (type: string) =>
    all
      .filter((document) => document.documentType === type && document.stored !== null)
      .filter(
        (document) => type === 'transcript' || !wanted.template || document.templateId === wanted.template,
      )
      .filter((document) => type === 'transcript' || !wanted.document || document.id === wanted.document)
      .map((document) => ({
        type: type === 'transcript' ? 'transcript' : 'markdown',
        template_id: document.templateId,
        document_id: document.id,
        name: document.name,
        lang: document.lang,
        status: 'success',
        value: type === 'transcript' ? toBase64(document.stored!) : document.stored,
      }))
  const custom = entries('custom')
  const template_results = { integration: [], custom, transcript: entries('transcript') }
  const summary = session.fields['result_summary']
  // The summary key is absent, not null, until a summary has been saved in the session's fields.
  return json({ data: { output: custom, template_results, ...(summary !== undefined && { summary }) } })
}
