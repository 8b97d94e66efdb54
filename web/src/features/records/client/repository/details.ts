/*
 * Opens a single record: its description, smart report and files, from the cache when that is
 * complete and otherwise from the service. describeFromService returns the response with all its
 * files and starts cacheFiles in the background; describeDocument and downloadFile narrow the
 * files to the preferred ones only afterwards, so that the cache receives the whole record. Work
 * on one record runs through withSharedDownloads under its document id. Local changes are watched
 * from before the request, so that an outdated response is not stored over them.
 */
import { watchChanges, type ChangedSince } from '../db/changes'
import type { CachedFile } from '../db/content-table'
import type { RecordsDb } from '../db/records-db'
import { NalvoCareApiError } from '../errors'
import type { OperationLog } from '../logger'
import { documentPath, withQuery } from '../paths'
import type { DescribeResponse, RecordFile, RecordFileType, SmartReport } from '../types'
import { resolveRecordSource } from './record-rows'
import type { RecordsRepository } from './repository'
import { withSharedDownloads } from './shared-downloads'

interface DescribeOptions {
  documentId: string
  patientId: string
  bid: string
  preferenceType?: RecordFileType
  /** For a viewer: returns all the photos of a photo record, not just the first. */
  allImages?: boolean
}

export interface DownloadedFile {
  blob: Blob
  fileType: string
  filename: string
  fromCache: boolean
}

type Bundle = NonNullable<DescribeResponse['fhir']>['bundle']
/**
 * The service may send a bundle under prescription. describeFromService moves it to bundle, where
 * it replaces one that was already there.
 */
type ServiceDescription = Omit<DescribeResponse, 'fhir'> & {
  fhir?: { prescription?: Bundle; bundle?: Bundle }
}

/** The files of the preferred type, else the PDFs, else the first file. */
export function pickPreferredFiles<T extends RecordFile>(
  files: T[],
  { preferenceType, allImages }: Pick<DescribeOptions, 'preferenceType' | 'allImages'>,
): T[] {
  // Suppose HTML is preferred but the files are IMG, PDF, IMG: the PDF is returned. Without the
  // PDF, allImages returns both images, and otherwise the first file alone is returned.
  for (const type of [preferenceType, 'PDF', allImages ? 'IMG' : undefined]) {
    const matching = files.filter((file) => type && file.file_type?.toUpperCase() === type.toUpperCase())
    if (matching.length > 0) return matching
  }
  return files.slice(0, 1)
}

/** When served from the cache, the files' links are object URLs, which the caller must revoke. */
export function describeDocument(
  repo: RecordsRepository,
  options: DescribeOptions,
): Promise<DescribeResponse> {
  return withSharedDownloads(options.documentId, async () => {
    const oid = await repo.resolveRecordOid(options.documentId, options.patientId)
    const log = repo.logger.of('read', 'records', { patientOid: oid })
    const cached = repo.db && (await buildDescribeResponseFromCache(repo.db, options, log))
    if (cached) return cached
    const response = await describeFromService(repo, options, oid)
    return response.files ? { ...response, files: pickPreferredFiles(response.files, options) } : response
  })
}

export async function getSmartReport(
  repo: RecordsRepository,
  options: DescribeOptions,
): Promise<SmartReport | null> {
  const { documentId } = options
  const log = repo.logger.of('read', 'records')
  const stored = await repo.db?.getSmartReport(documentId)
  if (stored) {
    log.success('database', { documentId })
    return stored
  }
  log.success('network', { documentId }, 'cache miss')
  const { smart_report, files } = await describeDocument(repo, options)
  // Only the report is wanted, and a description built from the cache creates object URLs that
  // would hold their blobs in memory until revoked.
  releaseFileUrls(files?.map((file) => file.asset_url))
  return smart_report ?? null
}

/** Revokes the object URLs among the links of a described record. */
export function releaseFileUrls(urls: readonly (string | undefined)[] = []): void {
  for (const url of urls) if (url?.startsWith('blob:')) URL.revokeObjectURL(url)
}

const extensions = new Map([
  ['IMG', 'jpg'],
  ['HTML', 'html'],
])

/** Stores nothing itself: the describe does, once it has all files and not just the preferred ones. */
export function downloadFile(repo: RecordsRepository, options: DescribeOptions): Promise<DownloadedFile[]> {
  const { documentId } = options
  // A document id starting with "a1b2c3d4", index 1 and type IMG give "a1b2c3d4_1.jpg". Types not
  // in the map get the pdf extension.
  const named = (blob: Blob, fileType: string, index: number, fromCache: boolean) => ({
    blob,
    fileType,
    filename: `${documentId.slice(0, 8)}_${index}.${extensions.get(fileType) ?? 'pdf'}`,
    fromCache,
  })
  return withSharedDownloads(documentId, async (download) => {
    const cached = (await repo.db?.getCachedFiles(documentId)) ?? []
    // Cached files are returned in full, without applying the preferred type.
    if (cached.length > 0)
      return cached.map((file, index) => named(typedBlob(file), file.fileType, index, true))
    const oid = await repo.resolveRecordOid(documentId, options.patientId)
    const { files = [] } = await describeFromService(repo, options, oid)
    const fetches = pickPreferredFiles(files, options).map(async (file, index) =>
      named(await download(file, files), file.file_type ?? '', index, false),
    )
    // A single failed download rejects the whole call, so the caller does not get a partial set.
    return repo.reporting(Promise.all(fetches))
  })
}

/** Null unless the cache holds everything. */
async function buildDescribeResponseFromCache(db: RecordsDb, options: DescribeOptions, log: OperationLog) {
  const { documentId } = options
  const [files, row, tags, report] = await Promise.all([
    db.getCachedFiles(documentId),
    db.getRecord(documentId),
    db.getTags(documentId),
    db.getSmartReport(documentId),
  ])
  // A cached row without files is not enough to show the record, so the service is asked.
  if (files.length === 0) return null
  // The files alone would hide that a report exists, so the service is asked for the complete
  // description.
  if (row?.isSmart && !report) {
    log.success('database', { documentId }, 'smart report missing — fetching')
    return null
  }
  log.success('database', { documentId })
  // Not awaited, and a failure is ignored: noting the visit must not delay or prevent showing the
  // record.
  db.stampLastVisit(documentId).catch(() => {})
  // The wrapper supplies the field name that the picker reads and keeps the cached file at hand.
  // Picking first means that object URLs are created only for files that are returned.
  const preferred = pickPreferredFiles(
    files.map((file) => ({ file, file_type: file.fileType })),
    options,
  )
  return {
    source: resolveRecordSource(row?.source, row?.documentType, tags),
    document_type: row?.documentType,
    document_date_epoch: row?.documentDate,
    tags,
    files: preferred.map(({ file, file_type }) => ({
      asset_url: URL.createObjectURL(typedBlob(file)),
      file_type,
    })),
    ...(report && { smart_report: report }),
  } satisfies DescribeResponse
}

/** The service's response with all its files. They are cached in the background. */
async function describeFromService(
  repo: RecordsRepository,
  { documentId, bid, preferenceType }: DescribeOptions,
  oid: string,
): Promise<DescribeResponse> {
  const log = repo.logger.of('read', 'records', { patientOid: oid })
  log.success('network', { documentId }, 'cache miss')
  // Has to start before the request, as the checks below ask what changed while it was under way.
  const changed = watchChanges()
  const path = withQuery(documentPath(documentId), { preference_type: preferenceType?.toLowerCase() })
  const sent = await repo.call<ServiceDescription>('GET', path, oid)
  if (!sent) {
    const error = new NalvoCareApiError('The records service answered without a record')
    repo.report(error)
    throw error
  }
  const response: DescribeResponse = {
    ...sent,
    files: sent.files ?? undefined,
    source: resolveRecordSource(sent.source, sent.document_type, sent.tags),
    ...(sent.fhir?.prescription && { fhir: { bundle: sent.fhir.prescription } }),
  }
  const { db } = repo
  // After a workspace change the caller still gets the response, but nothing from it is cached.
  if (!db || changed('workspace', bid)) return response

  const fhirEntries = response.fhir?.bundle?.entry?.length ?? 0
  // A full disk must not keep the record from being shown.
  await db
    .storeDescription(documentId, response, fhirEntries > 0, changed)
    .catch((error) => repo.report(error))
  if (fhirEntries > 0)
    log.success('network', { documentId, fhirEntries }, 'fhir present — files and smart report not cached')
  else if (response.files?.length) cacheFiles(db, bid, documentId, response.files, changed).catch(() => {})
  // Returned without waiting for cacheFiles. If that fails, the record is still shown and its
  // files can be fetched again later.
  return response
}

/** Caches all files or none: a subset would later be mistaken for the whole record. */
function cacheFiles(db: RecordsDb, bid: string, id: string, files: RecordFile[], changed: ChangedSince) {
  return withSharedDownloads(id, async (download) => {
    // One failed download rejects here, before anything is written, which is what prevents a
    // partial set.
    const stored = await Promise.all(
      files.map(async (file) => {
        const fileData = await download(file, files)
        const fileType = file.file_type ?? ''
        return {
          documentURI: file.asset_url!,
          fileType,
          contentType: contentTypeOf(fileData, fileType),
          fileData,
        }
      }),
    )
    // Passed as a function so that it can be evaluated at the time of writing, after the
    // downloads. Eviction follows only when this step has succeeded.
    await db.upsertRecordMeta(id, stored, () => changed('content', id) || changed('workspace', bid))
  }).then(() => db.evictIfNeeded(bid))
}

function contentTypeOf(blob: Blob, fileType: string): string {
  // An empty or generic type says nothing about the content, so the file type decides: a PDF sent
  // as application/octet-stream is stored as application/pdf. Types other than PDF and HTML are
  // taken as JPEG.
  if (blob.type && blob.type !== 'application/octet-stream') return blob.type
  if (fileType === 'PDF') return 'application/pdf'
  return fileType === 'HTML' ? 'text/html' : 'image/jpeg'
}

/**
 * An object URL is served with its blob's type, so a blob whose type differs from the stored one
 * is wrapped again.
 */
const typedBlob = ({ fileData, contentType }: CachedFile) =>
  fileData.type === contentType ? fileData : new Blob([fileData], { type: contentType })
