import { withAuthRetry } from '@/core/request'
import { scribeService } from '@/features/recording/engine'

/** Status 0 is a time-out or a lost network. */
export const isAccepted = ({ status_code }: { status_code: number }) =>
  status_code >= 200 && status_code < 400

/** The document's details, or null when they could not be read. */
export async function readDocumentDetails(documentId: string, label: string) {
  const answer = await withAuthRetry(() => scribeService.getDocument({ documentId }), label).catch(() => null)
  return (answer && isAccepted(answer) && answer.data) || null
}

/** The response if it succeeded, or null. An exception is logged under `logPrefix`. */
export async function send<Answer extends { status_code: number }>(
  call: () => Promise<Answer>,
  label: string,
  logPrefix: string,
): Promise<Answer | null> {
  try {
    const answer = await withAuthRetry(call, label)
    return isAccepted(answer) ? answer : null
  } catch (error) {
    console.error(logPrefix, error)
    return null
  }
}
