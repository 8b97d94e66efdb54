import type { SessionDocument } from './session-types'

type Identity = Pick<SessionDocument, 'document_id' | 'document_name' | 'document_type'>

/** A document that was just created: no errors, not published, and empty unless `fields` says otherwise. */
export const newSessionDocument = (fields: Identity & Partial<SessionDocument>): SessionDocument => ({
  template_id: '',
  type: 'markdown',
  status: 'success',
  errors: [],
  warnings: [],
  publish: {},
  vault_document_type: null,
  get_url: null,
  edit_url: null,
  content: null,
  lang: '',
  ...fields,
})
