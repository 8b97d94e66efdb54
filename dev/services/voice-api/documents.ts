/*
 * Keeps the documents of one doctor in memory and offers them over two sets of routes. The
 * document routes create, describe and delete entries, while the text itself travels through the
 * storage routes, which accept a presigned URL instead of a token. A client therefore first asks
 * for a document to get such a URL, then reads or writes the text there. Transcripts and notes of
 * a session come into being when its documents are first listed after it completes. The handlers
 * change the stored objects in place, so a change is visible to every later lookup.
 */
import { randomUUID } from 'node:crypto'
import { transcript } from '../sample/consultation.ts'
import { editorDocumentFor } from '../sample/note-sections.ts'
import { pastSessions } from '../sample/past-sessions.ts'
import { sampleDoctor, type SampleDoctor } from '../sample/people.ts'
import { publishedNote, publishedNoteJson } from '../sample/records/published-note.ts'
import { notesFor } from '../sample/templates.ts'
import { json, problem, type Route, type ServiceResponse } from '../service.ts'
import type { StoredSession } from '../recording/session-store.ts'
import type { DoctorSessions } from './doctor-sessions.ts'
import type { Templates } from './templates.ts'

interface StoredDocument {
  id: string
  sessionId: string
  templateId: string
  name: string
  /** "context", "transcript", "custom" for a note of a template, "notes" for one that the doctor created. */
  documentType: string
  lang: string
  /** "in-progress" until the note agent has written it. */
  status: 'in-progress' | 'success'
  /** The stored content: notes as Base64 of their UTF-8 text, transcripts as plain text. */
  stored: string | null
  tiptapJson: unknown
  /**
   * Publishing state by target. The routes read the time of publishing from its 'emr_webhook'
   * entry.
   */
  publish: Record<string, unknown>
  publishDocumentType: string | null
  /**
   * In milliseconds, unlike the times inside the publishing state, which are in seconds.
   */
  updatedAt: number
}

/** The documents of a doctor's sessions. A processed session has its transcript, and empty notes for the agent. */
export class Documents {
  private readonly all = new Map<string, StoredDocument>()
  /**
   * Ids of sessions that already got their first documents. Without it, a transcript that the
   * doctor deleted would return at the next listing.
   */
  private readonly processed = new Set<string>()
  /** Presigned URLs by their signature. */
  private readonly signatures = new Map<string, { id: string; use: 'read' | 'write'; until: number }>()
  private readonly doctor: SampleDoctor
  private readonly sessions: DoctorSessions
  private readonly templates: Templates

  constructor(doctor: SampleDoctor, sessions: DoctorSessions, templates: Templates) {
    this.doctor = doctor
    this.sessions = sessions
    this.templates = templates
    // Runs last, and for this one doctor object alone, compared by identity.
    if (doctor === sampleDoctor) this.addPublishedNote()
  }

  /** Reachable only through the patient's records: its session is not in the history. */
  private addPublishedNote(): void {
    const { id, name, daysAgo } = publishedNote
    // Whole seconds, as the publishing state needs them. With daysAgo at 2, this is 172,800
    // seconds before now, and the multiplication by 1000 below turns it back into milliseconds.
    const at = Math.floor(Date.now() / 1000) - daysAgo * 86_400
    const publish = { emr_webhook: { status: 'success', published_at: at, updated_at: at } }
    this.add(
      { id: `session-of-${id}` },
      { id, name, tiptapJson: publishedNoteJson, publish, updatedAt: at * 1000 },
    )
  }

  get(id: string): StoredDocument | undefined {
    return this.all.get(id)
  }

  /**
   * Not a plain read: it creates what a completed session should have before it lists the
   * documents. Callers that need the transcript have to come through here, since a lookup by id
   * creates nothing.
   */
  ofSession(session: StoredSession): StoredDocument[] {
    if (this.sessions.phase(session) === 'completed' && !this.processed.has(session.id)) {
      // Marked before the documents are added, so the block runs once per session.
      this.processed.add(session.id)
      // A raw transcript that was added earlier is kept. One in another language doesn't count,
      // because the search looks for 'raw' unless told otherwise.
      if (!this.find(session, 'transcript')) this.addTranscript(session, 'raw', transcript)
      // Sessions from the sample history get finished notes at once. Those of a new recording
      // start empty and in progress, for the note agent to fill.
      const written = pastSessions.some(({ id }) => id === session.id)
      for (const id of (session.fields['templates'] as string[] | undefined) ?? [])
        this.addNote(session, id, { written })
    }
    // Stands outside the block above, so that a template processed after the first listing gets
    // its note too. These notes are written immediately, and the search keeps repeated listings
    // from adding a second one.
    for (const id of session.processedTemplates)
      if (!this.find(session, 'custom', id)) this.addNote(session, id)
    return [...this.all.values()].filter((document) => document.sessionId === session.id)
  }

  addTranscript(session: StoredSession, lang: string, text: string): StoredDocument {
    // Looks for the transcript in the same language. If there is one, its id is carried over in
    // the spread, so the map entry is replaced rather than doubled; otherwise a new id is made.
    const known = this.find(session, 'transcript', undefined, lang)
    return this.add(session, {
      ...known,
      name: 'Transcript',
      documentType: 'transcript',
      templateId: 'transcript',
      lang,
      stored: text,
    })
  }

  /**
   * An unwritten note keeps the default null as its stored text, which makes the document route
   * answer without a read URL. A template that can't be found still gives a note, titled 'Notes'.
   */
  addNote(session: StoredSession, templateId: string, { written = true } = {}): StoredDocument {
    const template = this.templates.get(templateId)
    const text = notesFor(template)
    return this.add(session, {
      name: template?.title ?? 'Notes',
      documentType: 'custom',
      templateId,
      ...(written
        ? { stored: toBase64(text), tiptapJson: editorDocumentFor(text) }
        : { status: 'in-progress' }),
    })
  }

  /**
   * The given fields come last and override the defaults, including the random id. Passing an id
   * that exists replaces that document, which the transcript update relies on.
   */
  add(session: Pick<StoredSession, 'id'>, fields: Partial<StoredDocument>): StoredDocument {
    const document: StoredDocument = {
      id: randomUUID(),
      sessionId: session.id,
      templateId: '',
      name: 'Notes',
      documentType: 'notes',
      lang: 'en-IN',
      status: 'success',
      stored: null,
      tiptapJson: null,
      publish: {},
      publishDocumentType: null,
      updatedAt: Date.now(),
      ...fields,
    }
    this.all.set(document.id, document)
    return document
  }

  delete(id: string): boolean {
    return this.all.delete(id)
  }

  /** A URL that reads or writes the document's text for fifteen minutes, without a token. */
  presign(origin: string, id: string, use: 'read' | 'write'): string {
    const signature = randomUUID()
    // The entry ties the URL to one document and one use. It isn't removed when used, so the same
    // URL works repeatedly until its 900,000 milliseconds are over.
    this.signatures.set(signature, { id, use, until: Date.now() + 15 * 60_000 })
    return `${origin}/documents-storage/${this.doctor.oid}/${id}?signature=${signature}`
  }

  /**
   * Document, use and time must all match, so a read URL can't write. The document is looked up at
   * the moment of use, so a URL for a deleted one gives undefined even within its fifteen minutes.
   */
  signedFor(id: string, use: 'read' | 'write', signature: string | null): StoredDocument | undefined {
    const known = this.signatures.get(signature ?? '')
    return known?.id === id && known.use === use && known.until > Date.now() ? this.all.get(id) : undefined
  }

  /**
   * A given template id decides the match. Without one, the language matters for transcripts and
   * is ignored for other types.
   */
  private find(session: StoredSession, type: string, templateId?: string, lang = 'raw') {
    return [...this.all.values()].find(
      (document) =>
        document.sessionId === session.id &&
        document.documentType === type &&
        (templateId ? document.templateId === templateId : type !== 'transcript' || document.lang === lang),
    )
  }
}

export const toBase64 = (text: string) => Buffer.from(text).toString('base64')

/** Serves the texts behind presigned URLs, authorised by their signature alone. */
export function documentStorageRoutes(documentsOf: (doctorOid: string) => Documents): Route[] {
  const path = '/documents-storage/:doctor/:id'
  // The doctor in the path selects whose documents to search, and a signature is known only to the
  // instance that issued it.
  const signed = (params: Record<string, string>, url: URL, use: 'read' | 'write') =>
    documentsOf(params['doctor']!).signedFor(params['id']!, use, url.searchParams.get('signature'))
  const refused: ServiceResponse = problem(403, 'AccessDenied', 'The signature is unknown, or has expired.')
  return [
    {
      method: 'GET',
      path,
      answer: ({ params, url }) => {
        const document = signed(params, url, 'read')
        if (!document) return refused
        // Null means never written. An empty text is a valid content and is served with an empty
        // body.
        if (document.stored === null) return problem(404, 'NoSuchKey', 'Nothing was written there yet.')
        return { headers: { 'content-type': 'text/plain; charset=utf-8' }, body: document.stored }
      },
    },
    {
      method: 'PUT',
      path,
      answer: ({ params, url, body }) => {
        const document = signed(params, url, 'write')
        if (!document) return refused
        // Keeps the body as it arrives, without encoding it, so a client that writes a note sends
        // the Base64 form itself.
        Object.assign(document, { stored: body.toString(), updatedAt: Date.now() })
        return { status: 200, body: '' }
      },
    },
  ]
}

interface DocumentRequest {
  session_id?: string
  type?: string
  document_name?: string
  document_id?: string
  publish?: Record<string, unknown>
  tiptap_json?: unknown
}

export function documentRoutes(base: string, sessions: DoctorSessions, documents: Documents): Route[] {
  const missing = (id: string) => problem(404, 'document_not_found', `There is no document '${id}'.`)
  return [
    {
      method: 'GET',
      path: `${base}/documents/:id`,
      answer: ({ params, origin }) => {
        const document = documents.get(params['id']!)
        if (!document) return missing(params['id']!)
        // The URL is null as long as there is no text, so a client can tell an unwritten note
        // without trying to fetch it. Each request for a written document issues a new URL.
        return json({
          data: {
            document_id: document.id,
            presigned_url: document.stored === null ? null : documents.presign(origin, document.id, 'read'),
            status: document.status,
            publish: document.publish,
            published_at: (document.publish['emr_webhook'] as { published_at?: number } | undefined)
              ?.published_at,
            publish_document_type: document.publishDocumentType,
            tiptap_json: document.tiptapJson,
            content_updated_at: document.updatedAt,
          },
        })
      },
    },
    {
      method: 'POST',
      path: `${base}/documents`,
      // Creates or updates, depending on whether the document id is known. An unknown id needs a
      // type to be created; without one the answer is 404.
      answer: (request) => {
        const body = request.json() as DocumentRequest
        const session = sessions.get(body.session_id ?? '')
        if (!session) return problem(404, 'session_not_found', `There is no session '${body.session_id}'.`)
        const known = documents.get(body.document_id ?? '')
        if (!known && !body.type) return missing(body.document_id ?? '')
        // A document of another session is reported as missing rather than moved to this one.
        if (known && known.sessionId !== session.id) return missing(known.id)
        const document =
          known ??
          documents.add(session, {
            ...(body.document_id && { id: body.document_id }),
            documentType: body.type === 'context' ? 'context' : 'notes',
          })
        if (body.document_name) document.name = body.document_name
        // Tested against undefined so that null can clear the editor content, whereas an empty
        // name above leaves the old one in place.
        if (body.tiptap_json !== undefined) document.tiptapJson = body.tiptap_json
        if (typeof body.publish === 'object') document.publish = body.publish
        document.updatedAt = Date.now()
        // The request carries no text. The client sends it in a second step, to this URL.
        const presigned_url = documents.presign(request.origin, document.id, 'write')
        return json({ data: { document_id: document.id, template_id: document.templateId, presigned_url } })
      },
    },
    {
      method: 'DELETE',
      path: `${base}/documents/:id`,
      answer: ({ params }) =>
        documents.delete(params['id']!) ? json({ message: 'Document deleted' }) : missing(params['id']!),
    },
  ]
}
