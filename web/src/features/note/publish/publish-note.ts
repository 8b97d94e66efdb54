// "Published" means that the medical record and the vault's PDF hold the text on screen. After a lost answer, or if an old
// version could not be withdrawn, a note is not published yet, also after a restart.
import { getPlatform } from '@/core/platform'
import { LOCAL_PUBLISH_STATUS, useAppStore } from '@/core/store'
import { telemetry } from '@/core/telemetry'
import { finishWithdrawal, inSaveOrder } from '../documents/saving/save-queue'
import { publishStateOf, setPublishStatus } from '../documents/withdrawal/unpublish'
import type { NoteSection } from '../sections'
import { vaultTypeOf } from './document-types'
import {
  isAccepted,
  postPublishSections,
  requestVaultUploadForm,
  uploadPdfToVault,
  type VaultUploadForm,
} from './requests'

export type PublishFailure =
  | 'no_document'
  | 'no_sections'
  | 'unsaved'
  | 'changed'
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
 * Stores the note's PDF in the patient's vault, and then posts its sections to the medical record. In this order no
 * note is published without its PDF, whatever fails. Never rejects.
 */
export async function publishNote(request: PublishRequest): Promise<PublishResult> {
  const { sessionId, documentId, sections, documentType } = request
  log('publish_requested', request, { document_type: documentType })
  if (sections.length === 0) {
    log('publish_blocked', request, { reason: 'no_sections' })
    return { ok: false, reason: 'no_sections' }
  }
  const { unconfirmed } = LOCAL_PUBLISH_STATUS
  const status = () => publishStateOf(sessionId, documentId)?.emr_webhook?.status
  const before = publishStateOf(sessionId, documentId) ?? {}
  const restore = () => {
    if (status() !== unconfirmed) return
    useAppStore.getState().setSessionV2Document(sessionId, documentId, { publish: before })
    // The retries of a pending withdrawal end while a publish is under way
    void finishWithdrawal(sessionId, documentId)
  }
  // From now on every save of the note withdraws it, which shows here as another status
  setPublishStatus(sessionId, documentId, { status: unconfirmed })
  try {
    const pdf = await uploadPublishPdf(request)
    if (!pdf.ok) {
      restore()
      return pdf
    }
    return await inSaveOrder(documentId, async () => {
      if (status() !== unconfirmed && status() !== 'success') return { ok: false, reason: 'changed' }
      const { status_code } = await postSections(request)
      if (isAccepted({ status_code })) {
        recordPublish(request)
        return { ok: true }
      }
      if (isRefusal(status_code)) restore()
      return { ok: false, reason: status_code ? 'publish_rejected' : 'network_error' }
    })
  } catch (error) {
    console.error('publishDoc error:', error)
    return { ok: false, reason: 'network_error' }
  }
}

/** Anything else may come from a server in between, after the service has accepted the request. */
const isRefusal = (status: number) => status >= 400 && status < 500 && status !== 408

async function postSections(request: PublishRequest) {
  const { sessionId, documentId, sections, documentType } = request
  const posted = await postPublishSections(
    sessionId,
    documentId,
    sections.map(withoutSuggestions),
    documentType,
  )
  const { status_code } = posted
  if (!isAccepted(posted))
    report(new Error(`Publish sections failed: ${status_code}`), request, {
      action: 'publish_sections_rejected',
      status_code,
      section_count: sections.length,
    })
  return posted
}

function recordPublish({ sessionId, documentId, documentType }: Target): void {
  setPublishStatus(sessionId, documentId, { status: 'success', updated_at: Math.floor(Date.now() / 1000) })
  if (!documentType) return
  useAppStore.getState().setSessionV2Document(sessionId, documentId, {
    publish_document_type: documentType,
    vault_document_type: vaultTypeOf(documentType) ?? null,
  })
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
