import { withAuthRetry } from '@/core/request'
import { scribeService } from '@/features/recording/engine'

/** The document's details, or null when they could not be read. */
export async function readDocumentDetails(documentId: string, label: string) {
  const response = await withAuthRetry(() => scribeService.getDocument({ documentId }), label).catch(
    () => null,
  )
  return (response?.ok && response.data) || null
}

/** The response if it succeeded, or null. An exception is logged under `logPrefix`. */
export async function send<Result extends { ok: boolean }>(
  call: () => Promise<Result>,
  label: string,
  logPrefix: string,
): Promise<Result | null> {
  try {
    const response = await withAuthRetry(call, label)
    return response.ok ? response : null
  } catch (error) {
    console.error(logPrefix, error)
    return null
  }
}
