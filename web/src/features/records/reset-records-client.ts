import { getStorage } from '@/core/platform'

const DATABASE = 'nalvo-medical-records'
/** Keyed by the record's id, like the records themselves. */
const DETAIL_STORES = ['record_meta', 'smart_reports', 'tags']
const VITAL_TRENDS = 'mr-vital-trend-cache'

/** Removes a workspace's medical records from this page's cache; those of other workspaces stay. Never fails. */
export async function resetRecordsClient(workspaceId?: string): Promise<void> {
  try {
    getStorage().session.remove(VITAL_TRENDS)
    if (workspaceId) await clearCachedRecords(workspaceId)
  } catch (error) {
    console.error('Clearing the cached medical records failed:', error)
  }
}

async function clearCachedRecords(workspaceId: string): Promise<void> {
  // Opening the database would create it.
  const known = await indexedDB.databases()
  if (!known.some(({ name }) => name === DATABASE)) return
  const database = await open()
  try {
    await deleteWorkspace(database, workspaceId)
  } finally {
    database.close()
  }
}

function open(): Promise<IDBDatabase> {
  return new Promise((resolve, reject) => {
    const request = indexedDB.open(DATABASE)
    request.addEventListener('success', () => resolve(request.result))
    request.addEventListener('error', () => reject(request.error!))
  })
}

/** Asks for all keys at once: a cursor goes back and forth for every row, while the doctor waits to be signed out. */
function deleteWorkspace(database: IDBDatabase, workspaceId: string): Promise<void> {
  return new Promise((resolve, reject) => {
    const work = database.transaction(['records', 'cases', ...DETAIL_STORES], 'readwrite')
    work.addEventListener('complete', () => resolve())
    work.addEventListener('abort', () => reject(work.error!))
    // Every key of the index begins with the workspace; an empty list sorts after any text.
    const ofWorkspace = IDBKeyRange.bound([workspaceId], [workspaceId, []])
    for (const name of ['records', 'cases']) {
      const keys = work.objectStore(name).index('by-bid-oid').getAllKeys(ofWorkspace)
      keys.addEventListener('success', () => {
        for (const store of name === 'records' ? [name, ...DETAIL_STORES] : [name])
          for (const key of keys.result) work.objectStore(store).delete(key)
      })
    }
  })
}
