import { getPlatform } from '@/core/platform'
import { useAppStore } from '@/core/store'
import { telemetry } from '@/core/telemetry'
import { isAccepted } from '../documents/api'
import type { NoteSection } from '../sections'
import { vaultTypeOf } from './document-types'
import {
  postPublishSections,
  requestVaultUploadForm,
  uploadPdfToVault,
  type VaultUploadForm,
} from './requests'

export type PublishFailure =
  | 'no_document'
  | 'no_sections'
  | 'publish_rejected'
  | 'pdf_generation_failed'
  | 'pdf_upload_rejected'
  | 'network_error'

export type PublishResult = { ok: true } | { ok: false; reason: PublishFailure }

interface PublishRequest {
  sessionId: string
  documentId: string
  sections: NoteSection[]
  /** The print document, from which the PDF is made. */
  pdfHtml?: string | undefined
  /** A form that was requested ahead of time for this document type. */
  vaultForm?: Promise<VaultUploadForm | null> | undefined
  documentType?: string | undefined
}

type Target = Pick<PublishRequest, 'sessionId' | 'documentId' | 'documentType'>

const idsOf = ({ sessionId, documentId }: Target) => ({ session_id: sessionId, doc_id: documentId })
const log = (name: string, target: Target, more: object = {}) =>
  telemetry.log({ name, properties: { ...idsOf(target), ...more } })
const report = (error: unknown, target: Target, extra: { action: string } & Record<string, unknown>) =>
  telemetry.error(error, { domain: 'api', component: 'voice_api', extra: { ...idsOf(target), ...extra } })

/**
 * Posts the note's sections to the medical record and, at the same time, stores its PDF in the patient's vault. The
 * note counts as published only when both succeeded. Never rejects.
 */
export async function publishNote(request: PublishRequest): Promise<PublishResult> {
  const { sessionId, documentId, sections, documentType } = request
  log('publish_requested', request, { document_type: documentType })
  if (sections.length === 0) {
    log('publish_blocked', request, { reason: 'no_sections' })
    return { ok: false, reason: 'no_sections' }
  }
  try {
    const [posted, pdf] = await Promise.all([
      postPublishSections(sessionId, documentId, sections.map(withoutSuggestions), documentType),
      uploadPublishPdf(request),
    ])
    if (!isAccepted(posted)) {
      const { status_code } = posted
      report(new Error(`Publish sections failed: ${status_code}`), request, {
        action: 'publish_sections_rejected',
        status_code,
        section_count: sections.length,
      })
      return { ok: false, reason: 'publish_rejected' }
    }
    const { setSessionV2Document } = useAppStore.getState()
    if (documentType) setSessionV2Document(sessionId, documentId, { publish_document_type: documentType })
    if (pdf.ok)
      setSessionV2Document(sessionId, documentId, {
        publish: { emr_webhook: { status: 'success', updated_at: Math.floor(Date.now() / 1000) } },
        ...(documentType && { vault_document_type: vaultTypeOf(documentType) ?? null }),
      })
    return pdf
  } catch (error) {
    console.error('publishDoc error:', error)
    return { ok: false, reason: 'network_error' }
  }
}

function withoutSuggestions(section: NoteSection): NoteSection {
  const { ai_suggestions: _suggestions, ...payload } = section.payload as Record<string, unknown>
  return { ...section, payload }
}

export async function fetchVaultUploadForm(target: Target): Promise<VaultUploadForm | null> {
  const response = await requestVaultUploadForm(target.sessionId, target.documentId, target.documentType)
  if (isAccepted(response) && response.upload) return response.upload
  const { status_code, error: vault_error } = response
  report(new Error(`Vault upload form failed: ${status_code}`), target, {
    action: 'vault_form_fetch_failed',
    status_code,
    vault_error,
  })
  return null
}

async function uploadPublishPdf(request: PublishRequest): Promise<PublishResult> {
  const getForm = async () => (await request.vaultForm) ?? fetchVaultUploadForm(request)
  const [pdf, form] = await Promise.all([buildPdf(request), getForm()])
  if (!pdf) {
    log('publish_pdf_failed', request, {
      reason: 'pdf_generation_failed',
      has_document_html: Boolean(request.pdfHtml),
    })
    return { ok: false, reason: 'pdf_generation_failed' }
  }
  if (!form) return { ok: false, reason: 'pdf_upload_rejected' }

  let outcome = await upload(form, pdf)
  if (outcome.status_code === 403) {
    log('vault_form_expired', request)
    const freshForm = await fetchVaultUploadForm(request)
    if (freshForm) outcome = await upload(freshForm, pdf)
  }
  if (isAccepted(outcome)) return { ok: true }
  const { status_code, error: vault_error } = outcome
  report(new Error(`Vault PDF upload failed: ${status_code}`), request, {
    action: 'publish_pdf_rejected',
    status_code,
    vault_error,
    pdf_size: pdf.size,
  })
  return { ok: false, reason: 'pdf_upload_rejected' }
}

async function buildPdf(request: PublishRequest): Promise<Blob | null> {
  if (!request.pdfHtml) return null
  try {
    const pdf = await getPlatform().printer.htmlToPdf(request.pdfHtml)
    return pdf.size > 0 ? pdf : null
  } catch (error) {
    report(error, request, { action: 'build_publish_pdf' })
    return null
  }
}

async function upload(form: VaultUploadForm, pdf: Blob) {
  // Don't log the query or the field values: they hold the signature.
  console.log('[publish] uploading pdf to s3', {
    size: pdf.size,
    type: pdf.type,
    firstBytes: await pdf.slice(0, 8).text(),
    url: form.url.split('?')[0],
    fields: Object.keys(form.fields),
  })
  return uploadPdfToVault(form, pdf)
}
