/*
 * Gives the client's failures one base class, so that callers can tell them apart by status code
 * instead of by message. toApiError wraps whatever else was thrown and passes existing errors
 * through unchanged, keeping their status and subclass. The predicates and the log fields then
 * work on the result.
 */
import { errorText, messageOf } from '@common/error-text.ts'

export class NalvoCareApiError extends Error {
  override name = 'NalvoCareApiError'
  /** Absent when no response arrived, or when the client itself rejected the input. */
  readonly statusCode: number | undefined
  readonly responseBody: unknown

  constructor(message: string, statusCode?: number, responseBody?: unknown) {
    super(message)
    this.statusCode = statusCode
    this.responseBody = responseBody
  }
}

export interface UploadFailure {
  documentId: string
  error: unknown
}

export class UploadFailedError extends NalvoCareApiError {
  override name = 'UploadFailedError'
  readonly failures: UploadFailure[]

  constructor(failures: UploadFailure[]) {
    // A document with two failed files appears twice in failures but is named once in the message.
    const ids = new Set(failures.map(({ documentId }) => documentId))
    super(`File upload failed for document(s): ${[...ids].join(', ')}`)
    this.failures = failures
  }
}

export class StorageLimitExceededError extends NalvoCareApiError {
  override name = 'StorageLimitExceededError'

  constructor() {
    super('Storage limit exceeded — no more records can be uploaded', 403)
  }
}

export const toApiError = (error: unknown): NalvoCareApiError =>
  error instanceof NalvoCareApiError ? error : new NalvoCareApiError(messageOf(error))

export const hasStatus = (error: unknown, status: number): error is NalvoCareApiError =>
  error instanceof NalvoCareApiError && error.statusCode === status

/**
 * Status 0 counts as no response, and so does an error raised without a status, such as
 * UploadFailedError.
 */
export const hadNoResponse = (error: unknown): boolean =>
  error instanceof NalvoCareApiError && !error.statusCode

export const errorLogFields = (error: unknown) =>
  error instanceof NalvoCareApiError
    ? { statusCode: error.statusCode, errorMsg: error.message }
    : { errorMsg: errorText(error) }
