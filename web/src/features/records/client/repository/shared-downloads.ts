import { NalvoCareApiError } from '../errors'
import { fetchRecordFile } from '../files'
import type { RecordFile } from '../types'

/**
 * Links are signed again in every response, so a file is identified by its type and its position in `all`.
 */
type Download = (file: RecordFile, all: readonly RecordFile[]) => Promise<Blob>

const byRecord = new Map<string, { users: number; fetches: Map<string, Promise<Blob>> }>()

/**
 * Lets concurrent describes and downloads of one record share one fetch per file. The files are kept until
 * the last caller has finished.
 */
export async function withSharedDownloads<T>(documentId: string, work: (download: Download) => Promise<T>) {
  const shared = byRecord.get(documentId) ?? { users: 0, fetches: new Map<string, Promise<Blob>>() }
  byRecord.set(documentId, shared)
  const { fetches } = shared

  const download: Download = async (file, all) => {
    if (!file.asset_url) throw new NalvoCareApiError('Failed to fetch file: it has no link')
    const place = all.filter((other) => other.file_type === file.file_type).indexOf(file)
    const key = `${file.file_type}:${place}`
    if (!fetches.has(key)) {
      const fetching = fetchRecordFile(file.asset_url)
      fetches.set(key, fetching)
      fetching.catch(() => fetches.delete(key))
    }
    return fetches.get(key)!
  }

  shared.users++
  try {
    return await work(download)
  } finally {
    if (--shared.users === 0) byRecord.delete(documentId)
  }
}
