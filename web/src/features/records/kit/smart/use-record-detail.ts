import { useEffect, useMemo } from 'react'
import { releaseFileUrls, type DescribeResponse, type MedicalRecordsClient } from '../../client'
import { currentRecordsClient, getRecordsClient } from '../binding/kit-client'
import { useRecord, useSdk } from '../binding/sdk-context'
import { parseSmartReport } from './smart-report'
import type { PreviewFile, SmartVital } from './types'
import { useLoad } from './use-load'

export interface RecordDetail {
  status: 'loading' | 'loaded' | 'error'
  files: PreviewFile[]
  vitals: SmartVital[]
  hasSmartReport: boolean
  isHtml: boolean
  /** Null unless it has entries. */
  fhirBundle: { entry?: unknown[] } | null
  source: string | null
}

function kindOf(fileType = ''): PreviewFile['kind'] {
  if (/pdf/i.test(fileType)) return 'pdf'
  return /^img$|image|png|jpe?g|gif|webp|heic/i.test(fileType) ? 'image' : 'text'
}

const toDetail = ({ files = [], smart_report, fhir, source }: DescribeResponse): RecordDetail => ({
  status: 'loaded',
  files: files.flatMap(({ asset_url, file_type }) =>
    asset_url ? { url: asset_url, kind: kindOf(file_type) } : [],
  ),
  vitals: parseSmartReport(smart_report),
  hasSmartReport: Boolean(smart_report),
  isHtml: files[0]?.file_type?.toUpperCase() === 'HTML',
  fhirBundle: fhir?.bundle?.entry?.length ? fhir.bundle : null,
  source: source ?? null,
})

const LOADING: RecordDetail = { ...toDetail({}), status: 'loading' }
const FAILED: RecordDetail = { ...LOADING, status: 'error' }

const FRESH_MS = 60_000

interface Entry {
  client: MedicalRecordsClient
  /** Of the record and its revision. */
  key: string
  detail: RecordDetail
  storedAt: number
  /** Mounted panels that show its files. */
  users: number
}

const entries = new Set<Entry>()

const isFresh = ({ client, storedAt }: Entry) =>
  client === currentRecordsClient() && Date.now() - storedAt < FRESH_MS

/** An entry's object URLs hold whole files in memory, so they are revoked with it. */
function dropUnusedEntries(): void {
  for (const entry of entries) {
    if (entry.users > 0 || isFresh(entry)) continue
    entries.delete(entry)
    releaseFileUrls(entry.detail.files.map(({ url }) => url))
  }
}

/** A record's files, readings and FHIR bundle. Moving between the panels of one record loads it once. */
export function useRecordDetail(documentId: string | null): RecordDetail {
  const { bid, patientId } = useSdk()
  const revision = useRecord(documentId)?.revision
  const key = documentId && `${documentId}:${revision}`
  const cached = useMemo(() => [...entries].findLast((entry) => entry.key === key && isFresh(entry)), [key])
  const { status, data } = useLoad(cached ? null : key, async () => {
    const client = getRecordsClient()
    const options = { documentId: documentId!, bid, patientId }
    const response = await client.describeDocument({ ...options, preferenceType: 'HTML', allImages: true })
    const entry = { client, key: key!, detail: toDetail(response), storedAt: Date.now(), users: 0 }
    entries.add(entry)
    return entry
  })

  const entry = cached ?? data
  useEffect(() => (entry ? hold(entry) : undefined), [entry])
  return entry?.detail ?? (status === 'error' ? FAILED : LOADING)
}

function hold(entry: Entry): () => void {
  entry.users++
  dropUnusedEntries()
  return () => {
    entry.users--
    // Deferred, so that the next panel of the same record can reuse it.
    setTimeout(dropUnusedEntries, FRESH_MS)
  }
}
