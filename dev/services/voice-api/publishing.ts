/*
 * Marks documents as published and takes in their PDFs. An upload has two steps: the vault-upload
 * route issues a form with a signature, and the storage route accepts the file for the document to
 * which that signature belongs. The vault connects the two and is shared by all doctors, while the
 * documents come from one doctor's collection.
 */
import { randomUUID } from 'node:crypto'
import { empty, json, problem, type Route } from '../service.ts'
import type { Documents } from './documents.ts'

/**
 * The keys are the types a client may publish with, and the values are the vault's codes for them.
 * A type added here is accepted by the publish route as well.
 */
const vaultTypes = new Map([
  ['prescription', 'NALVOPRESCRIPTION'],
  ['lab_report', 'lr'],
  ['discharge_summary', 'ds'],
  ['vaccine_certificate', 'vc'],
  ['insurance', 'in'],
  ['invoice', 'iv'],
  ['scan', 'sc'],
  ['other', 'ot'],
])

/**
 * Gives null both for a document without a type and for a type that the table lacks.
 */
export const vaultTypeOf = (publishDocumentType: string | null) =>
  vaultTypes.get(publishDocumentType ?? '') ?? null

/** The PDFs of published notes, and the presigned forms with which they are uploaded. */
export class Vault {
  /** Document ids by a form's signature. */
  readonly forms = new Map<string, string>()
  /** By document id. */
  readonly pdfs = new Map<string, Uint8Array>()

  reset(): void {
    this.forms.clear()
    this.pdfs.clear()
  }
}

export function publishRoutes(base: string, documents: Documents, vault: Vault): Route[] {
  const path = `${base}/sessions/:session/documents/:id`
  // The id alone would find the document, but the session in the path must match too.
  const find = (params: Record<string, string>) => {
    const document = documents.get(params['id']!)
    return document?.sessionId === params['session'] ? document : undefined
  }
  const missing = problem(404, 'document_not_found', 'The session has no such document.')
  return [
    {
      method: 'POST',
      path: `${path}/publish`,
      answer: (request) => {
        const document = find(request.params)
        if (!document) return missing
        const body = request.json() as { publish_document_type?: string }
        // The type is optional. Only one that is sent and unknown is refused, before the document
        // is changed.
        if (body.publish_document_type && !vaultTypes.has(body.publish_document_type))
          return problem(400, 'bad_request', `There is no document type '${body.publish_document_type}'.`)
        const now = Math.floor(Date.now() / 1000)
        // Replaces the whole publishing state, so publishing again renews both times, which are in
        // seconds.
        document.publish = { emr_webhook: { status: 'success', published_at: now, updated_at: now } }
        // Publishing again without a type keeps the earlier one.
        document.publishDocumentType = body.publish_document_type ?? document.publishDocumentType
        return json({ message: 'Document published', data: { document_id: document.id } })
      },
    },
    {
      method: 'GET',
      path: `${path}/vault-upload`,
      answer: ({ params, origin }) => {
        const document = find(params)
        if (!document) return missing
        const signature = randomUUID()
        // Each request issues another signature, and earlier ones keep working until the vault is
        // reset.
        vault.forms.set(signature, document.id)
        const fields = { key: `vault/${document.id}.pdf`, signature }
        // The client has to send these fields along with the file. The storage looks up the
        // signature and doesn't read the key.
        return json({ data: { upload: { url: `${origin}/vault-storage`, fields } } })
      },
    },
  ]
}

/** The storage checks only the form's signature. Tests can read the stored files back. */
export function vaultStorageRoutes(vault: Vault): Route[] {
  return [
    {
      method: 'POST',
      path: '/vault-storage',
      answer: async (request) => {
        // The signature takes the place of the token, so a request that carries both is turned
        // down.
        if (request.headers['authorization']) return problem(400, 'InvalidArgument', 'Leave out the token.')
        const form = await request.form()
        const documentId = vault.forms.get(form.get('signature') as string)
        if (!documentId) return problem(403, 'AccessDenied', 'The signature is unknown, or has expired.')
        // Form parts keep their order, so this is the last one sent. The form can't be empty here,
        // because the signature was found in it.
        const [name, file] = [...form].at(-1)!
        if (name !== 'file' || typeof file === 'string')
          return problem(400, 'InvalidArgument', 'The file must be the last part.')
        // Filed under the document id, so a second upload replaces the first PDF.
        vault.pdfs.set(documentId, new Uint8Array(await file.arrayBuffer()))
        return empty()
      },
    },
    {
      method: 'GET',
      path: '/vault-storage/:id',
      // Takes the bare document id, without the folder and ending that the form's key has.
      answer: ({ params }) => {
        const body = vault.pdfs.get(params['id']!)
        return body ? { body, headers: { 'content-type': 'application/pdf' } } : empty(404)
      },
    },
  ]
}
