/*
 * Writes part of the user's configuration through the SDK and reports the outcome as a value. A
 * refused write and a thrown error both end in one helper, which shows the toast unless the caller
 * turned it off, so callers test `success` instead of catching.
 */
import { GENERIC_ERROR } from '@/core/app-constants'
import { withAuthRetry } from '@/core/request'
import { toast } from '@/core/ui'
import { getSDK } from '@/features/recording/engine'

interface SaveUserConfigOptions {
  /** The part of the user's configuration to write. */
  data: Record<string, unknown>
  request_type?: string
  /** Labels the write in console messages. */
  description?: string
  showErrorToast?: boolean
  query_params?: string
}

type SaveResult =
  | { success: true; statusCode: number }
  | { success: false; error: string; statusCode?: number }

/** Never rejects. */
export async function saveUserConfig({
  description = 'update config',
  showErrorToast = true,
  request_type = 'user',
  ...request
}: SaveUserConfigOptions): Promise<SaveResult> {
  const fail = (error: string, statusCode?: number): SaveResult => {
    if (showErrorToast) toast.error(error)
    return { success: false, error, statusCode }
  }
  try {
    // Wrapped in a function so that `withAuthRetry` can start the request itself.
    const update = () => getSDK().sessions.updateConfig({ ...request, request_type })
    const { ok, status_code } = await withAuthRetry(update, description)
    if (!ok) return fail(GENERIC_ERROR, status_code)
    return { success: true, statusCode: status_code }
  } catch (error) {
    console.error(`Error in ${description}:`, error)
    // An exception brings no response, so `statusCode` stays undefined here.
    return fail('An unexpected error occurred. Please try again.')
  }
}
