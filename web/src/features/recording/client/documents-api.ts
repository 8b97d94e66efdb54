/*
 * Turns calls about templates, template sections and session documents into HTTP requests to the
 * v1 voice host. Nearly all methods build a request with a relative path and pass it to one
 * private method, which adds the base URL and delegates to callApi with a failure prefix and, for
 * some calls, substitute fields for the failure case. Generating another note for a session is the
 * exception and goes through the SDK client. Small helpers at the end encode path parts and leave
 * empty values out of bodies.
 */
import type { ProcessTemplateResponse, ScribeResult, ZozivoZOV } from '../sdk'
import type { ScribeHosts } from './hosts'
import { callApi, type ScribeClientResponse } from './results'
import type { ScribeTransport, TransportRequest } from './transport/transport'

interface TemplateFields {
  title: string
  /** Markdown instructions that steer the note. */
  desc?: string
  section_ids: string[]
}

export interface TemplateListEntry extends TemplateFields {
  id: string
  /** True for a template that the service supplies to everyone. */
  default: boolean
}

interface TemplateSectionFields {
  title: string
  desc: string
  format: string
  example: string
}

interface CreateDocumentRequest {
  session_id: string
  /** Such as "markdown", or "context" for the session's context document. */
  type: string
  document_name?: string
  document_id?: string
  publish?: unknown
}

/**
 * Only the session id is required here. The other fields may be missing, which lets documentBody
 * serve both creating and updating.
 */
interface DocumentUpdate extends Partial<CreateDocumentRequest> {
  session_id: string
  tiptap_json?: unknown
  /** URL query string. */
  params?: string
}

interface DocumentDetails {
  document_id?: string
  template_id?: string
  presigned_url?: string
  status?: string
  publish_document_type?: string | null
  tiptap_json?: unknown
  tip_tap_data?: unknown
  /**
   * Lets further fields of the response through, typed as unknown, so they must be narrowed before
   * use.
   */
  [field: string]: unknown
}

/** The response to a document call: a write URL after a create or update, a read URL after a read. */
interface DocumentResponse {
  data: DocumentDetails
}

interface ConvertTranscriptionRequest {
  txn_id: string
  template_id?: string
  transcript?: string
  target_language?: string
}

interface Message {
  msg: string
}

/**
 * In milliseconds, the unit in which the request timeouts below are written.
 */
const minute = 60_000

/** Note templates, their sections, and the documents of a session. */
export class ScribeDocumentsApi {
  private readonly transport: ScribeTransport
  private readonly base: string
  private readonly quorvelClient: ZozivoZOV

  constructor(transport: ScribeTransport, hosts: ScribeHosts, quorvelClient: ZozivoZOV) {
    this.transport = transport
    this.base = hosts.voiceV1
    this.quorvelClient = quorvelClient
  }

  /**
   * Supplies an empty list as the failure field, so a caller that reads `items` after a failure
   * has something to iterate over.
   */
  getAllTemplates() {
    return this.call<{ items: TemplateListEntry[] }>(
      { method: 'GET', url: '/template' },
      'Failed to fetch templates,',
      () => ({ items: [] }),
    )
  }

  /**
   * Picking the fields by name keeps extra properties of the caller's object, such as an id, out
   * of the request body. The other template and section writes do the same.
   */
  createTemplate({ title, desc, section_ids }: TemplateFields) {
    return this.call<Message & { template_id: string }>(
      { method: 'POST', url: '/template', body: { title, desc, section_ids } },
      'Failed to create template,',
    )
  }

  /**
   * The id travels only in the path; the body holds just the editable fields.
   */
  updateTemplate({ template_id, title, desc, section_ids }: TemplateFields & { template_id: string }) {
    return this.call<Message>(
      { method: 'PATCH', url: `/template/${inPath(template_id)}`, body: { title, desc, section_ids } },
      'Failed to update template,',
      (msg) => ({ msg }),
    )
  }

  deleteTemplate(templateId: string) {
    return this.call<Message>(
      { method: 'DELETE', url: `/template/${inPath(templateId)}` },
      'Failed to delete template,',
      (msg) => ({ msg }),
    )
  }

  /** Generates a template from a sample note, an instruction, or both. */
  aiGenerateTemplate({
    file,
    instruction = '',
  }: {
    file?: File | undefined
    instruction?: string | undefined
  }) {
    // An instruction of only spaces becomes empty, and formOf then leaves it out of the form. With
    // a file the body is a multipart form, otherwise a plain object. The timeout comes to 90,000
    // ms.
    const trimmedInstruction = instruction.trim()
    return this.call<{ title: string; template_instructions: string }>(
      {
        method: 'POST',
        url: '/template/ai-create-template',
        body: file ? formOf(file, trimmedInstruction) : { instruction: trimmedInstruction },
        timeout: 1.5 * minute,
      },
      'Failed to AI generate template,',
    )
  }

  convertTranscriptionToTemplate(request: ConvertTranscriptionRequest) {
    // The transaction id goes into the path, and the other three go into the body only when they
    // are not empty.
    const { txn_id, transcript, template_id, target_language } = request
    return this.call(
      {
        method: 'POST',
        url: `/transaction/${inPath(txn_id)}/convert-to-template`,
        body: filled({ transcript, template_id, target_language }),
        timeout: minute,
      },
      'Failed to convert transcription to template,',
    )
  }

  getAllTemplateSections() {
    return this.call<{ items: (TemplateSectionFields & { id: string })[] }>(
      { method: 'GET', url: '/template/section' },
      'Failed to fetch template sections,',
      () => ({ items: [] }),
    )
  }

  /**
   * No section exists after a failed creation, so the failure fields carry an empty id.
   */
  createTemplateSection({ title, desc, format, example }: TemplateSectionFields) {
    return this.call<Message & { section_id: string }>(
      { method: 'POST', url: '/template/section', body: { title, desc, format, example } },
      'Failed to create template section,',
      (msg) => ({ msg, section_id: '' }),
    )
  }

  /**
   * Here the id is known beforehand, so the failure fields can repeat it and the caller can tell
   * which section the failure concerns.
   */
  updateTemplateSection(request: TemplateSectionFields & { section_id: string }) {
    const { section_id, title, desc, format, example } = request
    return this.call<Message & { section_id: string }>(
      {
        method: 'PATCH',
        url: `/template/section/${inPath(section_id)}`,
        body: { title, desc, format, example },
      },
      'Failed to update template section,',
      (msg) => ({ msg, section_id }),
    )
  }

  deleteTemplateSection(section_id: string) {
    return this.call<Message & { section_id: string }>(
      { method: 'DELETE', url: `/template/section/${inPath(section_id)}` },
      'Failed to delete template section,',
      (msg) => ({ msg, section_id }),
    )
  }

  /**
   * `params` is appended as it stands, so the caller must pass a query string that is already
   * encoded and has no leading "?".
   */
  getDocument({ documentId, params }: { documentId: string; params?: string }) {
    return this.call<DocumentResponse>(
      { method: 'GET', url: `/documents/${inPath(documentId)}${queryOf(params)}` },
      'Failed to fetch document,',
    )
  }

  createDocument({ session_id, type, document_name, document_id, publish }: CreateDocumentRequest) {
    // Lists the fields by name, so properties outside the request type do not reach the body.
    const body = documentBody({ session_id, type, document_name, document_id, publish })
    return this.call<DocumentResponse>(
      { method: 'POST', url: '/documents', body },
      'Failed to create document,',
    )
  }

  /** Called with only the ids, returns a fresh URL for writing the document's markdown. */
  updateDocument({ params, ...request }: DocumentUpdate) {
    // `params` has been split off already: it belongs in the URL and must not end up in the body.
    // Updates are posted to the same path as creations.
    const { session_id, type, document_name, document_id, publish, tiptap_json } = request
    const body = documentBody({ session_id, type, document_name, document_id, publish, tiptap_json })
    return this.call<DocumentResponse>(
      { method: 'POST', url: `/documents${queryOf(params)}`, body },
      'Failed to update document,',
    )
  }

  deleteDocument(documentId: string) {
    return this.call(
      { method: 'DELETE', url: `/documents/${inPath(documentId)}` },
      'Failed to delete document,',
    )
  }

  publishDocument({ session_id, document_id }: { session_id: string; document_id: string }) {
    // Both ids are in the path, so the body is just an empty object.
    const url = `/sessions/${inPath(session_id)}/documents/${inPath(document_id)}/publish`
    return this.call({ method: 'POST', url, body: {} }, 'Failed to publish document,')
  }

  /** Asks the service to generate another note for the session. */
  convertToTemplate(request: {
    txn_id: string
    template_id: string
  }): Promise<ScribeResult<ProcessTemplateResponse>> {
    // The template id comes first here. Both arguments are strings, so the type checker would not
    // notice them being swapped.
    return this.quorvelClient.processTemplate(request.template_id, request.txn_id)
  }

  private call<Fields = Record<string, unknown>>(
    request: TransportRequest,
    failurePrefix: string,
    failureFields?: (message: string) => Partial<Fields>,
  ): Promise<ScribeClientResponse<Fields>> {
    // Overrides the relative `url` when the request is spread below, so callers pass only the part
    // after the base.
    const url = this.base + request.url
    return callApi<Fields>(this.transport, { ...request, url }, failurePrefix, failureFields)
  }
}

/**
 * Keeps an id within one path segment: "a/b" becomes "a%2Fb" instead of adding a level to the
 * path.
 */
const inPath = encodeURIComponent
/**
 * Missing or empty parameters add nothing, not even a bare "?".
 */
const queryOf = (params: string | undefined) => (params ? `?${params}` : '')

function formOf(file: File, instruction: string): FormData {
  const form = new FormData()
  form.append('file', file)
  // The field is omitted rather than sent empty when only a file was given.
  if (instruction) form.append('instruction', instruction)
  return form
}

/**
 * An empty document name is dropped, and so is `publish` when it is exactly false. Other values of
 * `publish`, null included, stay in the body.
 */
function documentBody(fields: DocumentUpdate): Record<string, unknown> {
  const { document_name, publish, ...rest } = fields
  return { ...rest, ...filled({ document_name }), ...(publish !== false && { publish }) }
}

/**
 * Drops undefined and empty strings alike: a `transcript` of "" with a `template_id` of "t1"
 * leaves only the template id. The type guard tells the compiler that the remaining values are
 * strings.
 */
function filled(fields: Record<string, string | undefined>): Record<string, string> {
  return Object.fromEntries(
    Object.entries(fields).filter((field): field is [string, string] => Boolean(field[1])),
  )
}
