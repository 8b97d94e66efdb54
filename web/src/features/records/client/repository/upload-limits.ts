/*
 * Checks a batch of upload requests against fixed limits. The check walks the items and then each
 * item's files, and the first broken rule ends it with a thrown error whose message gives the
 * item's zero-based index. It reads only the declared types and sizes, not the file contents.
 */
import { NalvoCareApiError } from '../errors'
import { MIB } from '../network'
import type { BatchRequestItem } from '../types'

const imageContentTypes: readonly string[] = ['image/jpeg', 'image/jpg', 'image/png']

export const UPLOAD_LIMITS = {
  /** Records in one call. */
  maxBatches: 5,
  maxFilesPerBatch: 10,
  pdfMaxSizeBytes: 25 * MIB,
  imageMaxSizeBytes: 10 * MIB,
  validContentTypes: [...imageContentTypes, 'application/pdf'] as readonly string[],
  imageContentTypes,
}

function refuse(message: string): never {
  throw new NalvoCareApiError(message)
}

/** Throws on the first invalid item. */
export function validateBatchRequests(items: readonly BatchRequestItem[]): void {
  const { maxBatches, maxFilesPerBatch, validContentTypes } = UPLOAD_LIMITS
  if (items.length === 0) refuse('batch_request must contain at least one item.')
  if (items.length > maxBatches)
    refuse(`Too many batch items: got ${items.length}, maximum is ${maxBatches}.`)

  for (const [i, { documentDate, files }] of items.entries()) {
    const item = `Batch[${i}]`
    if (documentDate !== undefined && !Number.isInteger(documentDate))
      refuse(`${item}: documentDate must be an integer (epoch seconds). Got ${documentDate}.`)
    // Undefined for an empty array, which the next check refuses, so the file loop has a real
    // first type to compare with.
    const firstType = files[0]?.contentType
    if (files.length === 0) refuse(`${item}: files array must not be empty.`)
    if (files.length > maxFilesPerBatch)
      refuse(`${item}: too many files: got ${files.length}, maximum is ${maxFilesPerBatch}.`)

    for (const [j, { contentType, file_size }] of files.entries()) {
      const file = `${item} File[${j}]`
      if (!validContentTypes.includes(contentType))
        refuse(
          `${file}: unsupported content type "${contentType}". Valid types: ${validContentTypes.join(', ')}.`,
        )
      if (contentType !== firstType)
        refuse(
          `${item}: all files must share the same content type. Expected "${firstType}" but File[${j}] has "${contentType}".`,
        )
      // By this point the type is an image or a PDF. A 12 MiB PNG breaks the 10 MiB limit, while a
      // PDF of that size passes the 25 MiB one. A file of exactly the limit passes.
      const limit = imageContentTypes.includes(contentType)
        ? UPLOAD_LIMITS.imageMaxSizeBytes
        : UPLOAD_LIMITS.pdfMaxSizeBytes
      if (file_size > limit)
        refuse(
          `${file}: file size ${(file_size / MIB).toFixed(2)} MB exceeds the ${limit / MIB} MB limit for "${contentType}".`,
        )
    }
  }
}
