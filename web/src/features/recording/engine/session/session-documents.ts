import { fieldText, recordOf, recordsOf, type OutsideRecord } from '@common/outside-data.ts'
import type { DocumentProblem, SessionContent, SessionDocument } from '@/core/store'

type SessionDocumentLists = Pick<SessionContent, 'context' | 'transcript' | 'documents'>

/**
 * Documents that are deleted, or being deleted. Neither a late save nor a session that is opened again meanwhile must bring
 * one back.
 */
export const deletedDocuments = new Set<string>()

/** Sorts the documents of a session's details into its context, its transcripts and its notes, the newest note first. */
export function splitSessionDocuments(serverDocuments: unknown): SessionDocumentLists {
  const all = recordsOf(serverDocuments)
    .map(toSessionDocument)
    .filter(({ document_id, document_type }) => document_id && document_type !== 'integration')
    .filter(({ document_id }) => !deletedDocuments.has(document_id))
  const ofType = (type: string) => all.filter((document) => document.document_type === type)
  return {
    context: ofType('context'),
    transcript: ofType('transcript'),
    documents: all
      .filter(({ document_type }) => document_type !== 'context' && document_type !== 'transcript')
      .toReversed(),
  }
}

function toSessionDocument(document: OutsideRecord): SessionDocument {
  const { presigned_url, vault_document_type, publish_document_type } = document
  return {
    document_id: fieldText(document['document_id']),
    template_id: fieldText(document['template_id']),
    document_name: fieldText(document['document_name']),
    document_type: fieldText(document['document_type']),
    type: fieldText(document['type']) || 'markdown',
    status: fieldText(document['status']),
    errors: toProblems(document['errors']),
    warnings: toProblems(document['warnings']),
    publish: recordOf(document['publish']),
    get_url: fieldText(presigned_url) || null,
    edit_url: null,
    content: null,
    lang: fieldText(document['lang']),
    vault_document_type: fieldText(vault_document_type) || null,
    publish_document_type:
      publish_document_type === undefined ? undefined : fieldText(publish_document_type) || null,
  }
}

const toProblems = (problems: unknown): DocumentProblem[] =>
  recordsOf(problems).map(({ code, msg }) => ({ code: fieldText(code), message: fieldText(msg) }))
