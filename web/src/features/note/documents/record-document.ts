import type { JSONContent } from '@tiptap/core'
import { isRecord } from '@common/is-record.ts'
import { repeatAfterRefresh } from '@common/repeat-after-refresh.ts'
import { toEpochSeconds } from '@common/service-time.ts'
import { getTransport, refreshUserToken } from '@/core/request'
import type { PublishState } from '@/core/store'
import { scribeService } from '@/features/recording/engine'
import { editorJsonOf } from './document-json'
import { decodeMarkdown } from './document-markdown'

export class ScribeRecordDocumentError extends Error {
  override name = 'ScribeRecordDocumentError'
  readonly status: number

  constructor(status: number) {
    super(`Scribe record document fetch failed: ${status}`)
    this.status = status
  }
}

export interface RecordDocument {
  tiptapJson: JSONContent | null
  /** Empty when there is editor JSON. */
  markdown: string
  /** Published, and not changed since. */
  published: boolean
}

/** A note of an earlier session. A 403 here means another doctor's note, so it must not sign the user out. */
export async function fetchRecordDocument(documentId: string): Promise<RecordDocument> {
  const result = await repeatAfterRefresh({
    send: () => scribeService.getDocument({ documentId }),
    statusOf: ({ status_code }) => status_code,
    refresh: refreshUserToken,
  })
  const { data } = result
  if (!result.ok || !data) throw new ScribeRecordDocumentError(result.status_code)
  const published = isLatestTextPublished(data)
  const json = await editorJsonOf(data)
  if (isRecord(json)) return { tiptapJson: json, markdown: '', published }
  if (!data.presigned_url) return { tiptapJson: null, markdown: '', published }
  const response = await getTransport().request(data.presigned_url)
  if (!response.ok) throw new ScribeRecordDocumentError(response.status)
  return { tiptapJson: null, markdown: decodeMarkdown(await response.text()), published }
}

export function isLatestTextPublished(data: Record<string, unknown>): boolean {
  // A withdrawal keeps the publish time, which may come from a computer whose clock is fast
  if ((data.publish as PublishState | undefined)?.emr_webhook?.status === 'unpublished') return false
  const publishedAt = toEpochSeconds(data.published_at)
  const changedAt = toEpochSeconds(data.content_updated_at) ?? 0
  // The publish time may be in whole seconds
  return publishedAt !== undefined && publishedAt >= Math.floor(changedAt)
}
