import { withAuthRetry } from '@/core/request'
import { scribeService } from '@/features/recording/engine'

/** Status 0 is a time-out or a lost network. */
export const isAccepted = ({ status_code }: { status_code: number }) =>
  status_code >= 200 && status_code < 400

/** The document's details, or null when they could not be read. */
export async function readDocumentDetails(documentId: string, label: string) {
  const response = await withAuthRetry(() => scribeService.getDocument({ documentId }), label).catch(
    () => null,
  )
  return (response && isAccepted(response) && response.data) || null
}

/** The response if it succeeded, or null. An exception is logged under `logPrefix`. */
export async function send<Result extends { status_code: number }>(
  call: () => Promise<Result>,
  label: string,
  logPrefix: string,
): Promise<Result | null> {
  try {
    const response = await withAuthRetry(call, label)
    return isAccepted(response) ? response : null
  } catch (error) {
    console.error(logPrefix, error)
    return null
  }
}
