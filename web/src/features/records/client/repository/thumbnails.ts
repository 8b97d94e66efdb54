import { concurrencyLimit } from '@common/concurrency-limit.ts'
import { watchChanges } from '../db/changes'
import type { RecordsDb } from '../db/records-db'
import type { LocalRecord } from '../db/schema'
import { thumbnailUrlOf } from '../db/thumbnail-urls'
import { fetchRecordFile } from '../files'
import type { RecordsLogger } from '../logger'

const TIME_LIMIT_MS = 30_000
const downloads = concurrencyLimit(6)
/** The thumbnail URL that is being fetched, or waiting, for each record. */
const wanted = new Map<string, string>()

/** Stores the service's thumbnails. Failures are silent: the list then returns the link itself. */
export function fetchThumbnailsInBackground(db: RecordsDb, logger: RecordsLogger, rows: LocalRecord[]): void {
  const missing = rows.filter(
    (row) =>
      row.thumbnail &&
      (!row.thumbnailBlob || row.isLocalThumbnail) &&
      wanted.get(row.documentID) !== row.thumbnail,
  )
  if (missing.length === 0) return
  const log = logger.of('read', 'records')
  log.success('network', { count: missing.length })
  const changed = watchChanges()

  const store = async ({ documentID, bid }: LocalRecord, url: string) => {
    if (changed('workspace', bid) || wanted.get(documentID) !== url) return
    const stored = await db.upsertThumbnailBlob(documentID, url, await fetchRecordFile(url, TIME_LIMIT_MS))
    if (!stored) return
    // Create the URL now, one at a time, so that the next listing doesn't have to create hundreds at once.
    thumbnailUrlOf(stored)
    log.success('database', { documentId: documentID })
  }
  for (const row of missing) {
    const url = row.thumbnail!
    wanted.set(row.documentID, url)
    void downloads(() => store(row, url))
      .catch(() => {})
      .then(() => wanted.get(row.documentID) === url && wanted.delete(row.documentID))
  }
}
