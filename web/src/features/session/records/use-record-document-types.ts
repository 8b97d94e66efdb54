/*
 * Reads the workspace's configuration for record types and the upload permission, and keeps the
 * types in local storage for the next visit. Fetched types replace the cached ones as soon as
 * there are some, and an effect then writes them back under the workspace's key.
 */
import { useEffect, useMemo } from 'react'
import { isRecord } from '@common/is-record.ts'
import { parseJson } from '@common/parse-json.ts'
import { getStorage } from '@/core/platform'
import { useWorkspaceConfig, useWorkspaceId } from '@/features/queue'
import type { RecordDocumentType } from '@/features/records/kit'

const cacheKey = (bid: string) => `mr_document_types:${bid}`

/**
 * Anything but an array counts as an empty list, and archived types are left out, both from the
 * service and from the cache.
 */
const typesIn = (list: unknown) =>
  (Array.isArray(list) ? list : []).filter((type) => isRecord(type) && !type.archive) as RecordDocumentType[]

const readCache = (bid: string) => typesIn(parseJson(getStorage().local.get(cacheKey(bid)) ?? ''))

/**
 * Uploads are denied only by an explicit entry; a missing or null list allows them.
 */
const toRecordsConfig = (body: { mr_document_type?: unknown; denial_list?: string[] | null }) => ({
  types: typesIn(body.mr_document_type),
  allowUpload: !body.denial_list?.includes('UPLOAD_MEDICAL_RECORDS'),
})

/** The business's record types (cached ones until the service responds), and whether it allows uploads. */
export function useRecordDocumentTypes(): { documentTypes: RecordDocumentType[]; allowUpload: boolean } {
  const bid = useWorkspaceId()
  const { data } = useWorkspaceConfig(
    '/onboarding/5/configuration/',
    'mr_document_type,denial_list',
    toRecordsConfig,
  )
  const cached = useMemo(() => readCache(bid), [bid])
  // An empty list counts as not fetched, so it neither hides the cached types nor overwrites them.
  const fetched = data?.types.length ? data.types : undefined
  useEffect(() => {
    if (fetched) getStorage().local.set(cacheKey(bid), JSON.stringify(fetched))
  }, [bid, fetched])
  return { documentTypes: fetched ?? cached, allowUpload: data?.allowUpload ?? true }
}
