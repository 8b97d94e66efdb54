/*
 * Turns the service's document records, in which many fields may be missing, into the store's
 * documents and groups them by type. Integration documents are dropped first, the rest are
 * converted with defaults, and the result is split into three lists. Nothing is fetched here:
 * content starts as null and only the URL for reading it is kept.
 */
import type { DocumentProblem, PublishState, SessionContent, SessionDocument } from '@/core/store'

/** A document as the session's details list it. */
export interface ServerDocument {
  document_id: string
  template_id?: string | null
  document_name?: string | null
  document_type: string
  type?: string | null
  status?: string | null
  errors?: ServerProblem[] | null
  warnings?: ServerProblem[] | null
  publish?: PublishState | null
  /** The URL for reading the content. */
  presigned_url?: string | null
  lang?: string | null
  vault_document_type?: string | null
  publish_document_type?: string | null
}

interface ServerProblem {
  code?: string
  msg?: string
}

type SessionDocumentLists = Pick<SessionContent, 'context' | 'transcript' | 'documents'>

/** Sorts a session's documents into its context, its transcripts and its notes, the newest note first. */
export function splitSessionDocuments(serverDocuments: ServerDocument[]): SessionDocumentLists {
  const all = serverDocuments
    .filter((document) => document.document_type !== 'integration')
    .map(toSessionDocument)
  const ofType = (type: string) => all.filter((document) => document.document_type === type)
  // Any type other than context or transcript counts as a note. Reversing puts the newest first
  // because the input is taken as oldest first: context, n1, n2 gives the notes n2, n1.
  return {
    context: ofType('context'),
    transcript: ofType('transcript'),
    documents: all
      .filter(({ document_type }) => document_type !== 'context' && document_type !== 'transcript')
      .toReversed(),
  }
}

function toSessionDocument(document: ServerDocument): SessionDocument {
  // Null and missing fields get the same default, but an empty string is kept.
  // publish_document_type has no default, so undefined and null stay distinct.
  return {
    document_id: document.document_id,
    template_id: document.template_id ?? '',
    document_name: document.document_name ?? '',
    document_type: document.document_type,
    type: document.type ?? 'markdown',
    status: document.status ?? '',
    errors: toProblems(document.errors),
    warnings: toProblems(document.warnings),
    publish: document.publish ?? {},
    get_url: document.presigned_url ?? null,
    edit_url: null,
    content: null,
    lang: document.lang ?? '',
    vault_document_type: document.vault_document_type ?? null,
    publish_document_type: document.publish_document_type,
  }
}

/**
 * A null or missing list becomes an empty one.
 */
const toProblems = (problems: ServerProblem[] | null | undefined): DocumentProblem[] =>
  (problems ?? []).map(({ code = '', msg = '' }) => ({ code, message: msg }))
