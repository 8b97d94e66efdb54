const DATABASE = 'nalvo-medical-records'
/** Keyed by the record's id, like the records themselves. */
const DETAIL_STORES = ['record_meta', 'smart_reports', 'tags']
const VITAL_TRENDS = 'mr-vital-trend-cache'

/** Removes a workspace's medical records from this page's cache; those of other workspaces stay. */
export async function clearCachedRecords(workspaceId: string | undefined): Promise<void> {
  sessionStorage.removeItem(VITAL_TRENDS)
  // Opening the database would create it.
  const known = await indexedDB.databases()
  if (!workspaceId || !known.some(({ name }) => name === DATABASE)) return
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

/** In one transaction, since the page may be gone soon. */
function deleteWorkspace(database: IDBDatabase, workspaceId: string): Promise<void> {
  return new Promise((resolve, reject) => {
    const work = database.transaction(['records', 'cases', ...DETAIL_STORES], 'readwrite')
    work.addEventListener('complete', () => resolve())
    work.addEventListener('abort', () => reject(work.error!))
    // Every key of the index begins with the workspace; an empty list sorts after any text.
    const ofWorkspace = IDBKeyRange.bound([workspaceId], [workspaceId, []])
    for (const name of ['records', 'cases']) {
      const rows = work.objectStore(name).index('by-bid-oid').openCursor(ofWorkspace)
      rows.addEventListener('success', () => {
        const row = rows.result
        if (!row) return
        if (name === 'records')
          for (const details of DETAIL_STORES) work.objectStore(details).delete(row.primaryKey)
        row.delete()
        row.continue()
      })
    }
  })
}
