import { messageOf } from '@common/error-text.ts'
import { ScribeError } from './errors'

/** What every asynchronous call of the SDK returns instead of throwing. */
export type ScribeResult<T = undefined> =
  | { success: true; data: T; httpStatus?: number | undefined }
  | { success: false; error: ScribeError }

/** An internal result: the data, and the HTTP status if a request was made. */
export interface WithStatus<T> {
  data: T
  httpStatus?: number | undefined
}

export async function wrapResult<T>(operation: () => Promise<WithStatus<T>>): Promise<ScribeResult<T>> {
  try {
    const { data, httpStatus } = await operation()
    return { success: true, data, httpStatus }
  } catch (error) {
    return { success: false, error: toScribeError(error) }
  }
}

export function toScribeError(error: unknown): ScribeError {
  return error instanceof ScribeError ? error : new ScribeError(messageOf(error))
}
