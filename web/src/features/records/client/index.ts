/**
 * The medical-records client. `client.ts` is the facade, `repository/` holds the operations, `db/` the local
 * copy, and `sync-manager.ts` sends what was changed offline. Load it on demand.
 */
export { MedicalRecordsClient, type RecordsClientOptions, type RecordsEvent } from './client'
export { createRecordsClient, renewRecordsToken, signedInBid } from './create-records-client'
export { NalvoCareApiError, StorageLimitExceededError, UploadFailedError } from './errors'
export { fetchRecordFile, isInsecureLink } from './files'
export type { RecordsLogEvent } from './logger'
export { toEpochMs, type CollectionFilter, type CollectionItem } from './repository/collections'
export { releaseFileUrls, type DownloadedFile } from './repository/details'
export type { CollectionGroup, RecordGroup } from './repository/groups'
export { forgetRecord } from './repository/record-lists'
export { UPLOAD_LIMITS } from './repository/upload-limits'
export type * from './types'
