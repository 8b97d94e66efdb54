import { createRecordsClient, UPLOAD_LIMITS } from '@/features/records/client'
import type { ContextAttachment } from '../../context/context-links'

export const ACCEPTED_FILES = '.pdf,.jpg,.jpeg,.png,application/pdf,image/jpeg,image/png'
const MAX_BYTES = 10 * 1024 * 1024

/** Uploads the file to the patient's records. Resolves to the attachment, or to the error text to show. */
export async function uploadAttachment(
  file: File,
  owner: { bid: string; patientId: string },
): Promise<ContextAttachment | string> {
  if (!UPLOAD_LIMITS.validContentTypes.includes(file.type)) return 'Supported formats: PDF, JPG, PNG'
  if (file.size > MAX_BYTES) return 'File size must be under 10MB'
  const client = createRecordsClient()
  const id = crypto.randomUUID()
  const files = [{ contentType: file.type, file_size: file.size }]
  let failure = 'Upload failed'
  try {
    const { batch_response } = await client.addDocument({
      ...owner,
      batchRequests: [{ document_id: id, files, title: file.name }],
      files: [[file]],
    })
    const { document_id: documentId, error_details } = batch_response[0] ?? {}
    if (documentId && !error_details) return { documentId, name: file.name }
  } catch {
    failure = 'Failed to upload file'
  }
  // The client would send it at its next sync, and the doctor's own retry would then file it twice.
  await client.deleteDocument({ ...owner, documentId: id })
  return failure
}
