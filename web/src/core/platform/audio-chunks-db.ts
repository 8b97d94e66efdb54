/** Recorded audio in the page's own database: the fallback when the host has no blob store. */
import { TimeLimitError, withTimeLimit } from '@common/time-limit.ts'

const storeName = 'audio_chunks'
const indexName = 'by_txnID_and_filename'
const limitMs = 30_000

interface ChunkRecord {
  /** The session that the audio belongs to. */
  txnID: string
  fileName: string
  data: Uint8Array[]
}

interface SaveResult {
  message: string
  is_db_limit_exceeded: boolean
}

export function openAudioChunksDb(): Promise<IDBDatabase> {
  const open = (signal: AbortSignal) =>
    new Promise<IDBDatabase>((resolve, reject) => {
      const request = indexedDB.open('ScribeAudioChunksDB', 2)
      // An open request cannot be cancelled. After an abort or a block it may still succeed, and
      // this flag tells the success handler to close the late connection.
      let givenUp = false
      signal.addEventListener('abort', () => (givenUp = true))
      request.addEventListener('upgradeneeded', () => {
        // An upgrade from an earlier version may find the store in place, and creating it again
        // would throw.
        if (request.result.objectStoreNames.contains(storeName)) return
        const store = request.result.createObjectStore(storeName, { keyPath: 'id', autoIncrement: true })
        // Being unique, this index refuses a second chunk with the same session and file name. The
        // duplicate check when saving relies on that error.
        store.createIndex(indexName, ['txnID', 'fileName'], { unique: true })
      })
      request.addEventListener('blocked', () => {
        givenUp = true
        console.warn('IndexedDB open blocked: existing connections must be closed.')
        reject(new Error('IndexedDB open blocked'))
      })
      request.addEventListener('error', () => {
        console.error('IndexedDB error:', request.error)
        reject(request.error ?? new Error('Error in indexed db'))
      })
      request.addEventListener('success', () => {
        // The caller has given up, so nobody would close this connection, and it would block upgrades.
        if (givenUp) request.result.close()
        else resolve(request.result)
      })
    })
  return withTimeLimit(limitMs, open, { message: 'IndexedDB open timed out after 30 seconds' })
}

/** Runs one request in its own transaction, and resolves only once the transaction has committed. */
function inTransaction<T>(
  db: IDBDatabase,
  mode: IDBTransactionMode,
  ask: (store: IDBObjectStore) => IDBRequest<T>,
): Promise<T> {
  const run = () =>
    new Promise<T>((resolve, reject) => {
      // An exception thrown here or by the request rejects the promise, as both run inside its
      // executor.
      const transaction = db.transaction(storeName, mode)
      const request = ask(transaction.objectStore(storeName))
      // A successful request is not yet stored: the commit can still fail, for example on a full
      // disk. The result stays readable on the request until then.
      transaction.addEventListener('complete', () => resolve(request.result))
      // A failed request aborts its transaction and passes its error on, so this listener covers
      // both kinds of failure.
      transaction.addEventListener('abort', () =>
        reject(transaction.error ?? new Error('Transaction was aborted')),
      )
    })
  return withTimeLimit(limitMs, run, { message: 'IndexedDB operation timed out after 30 seconds' })
}

const allOf = (txnID: string) => IDBKeyRange.bound([txnID, ''], [txnID, '\u00ff'])

/** Rejects with a `SaveResult`, which distinguishes a full disk from other errors. */
export async function saveChunkToIndexedDB(chunk: {
  txnID: string
  fileName: string
  chunkData: Uint8Array[]
  indexedDB?: IDBDatabase | undefined
}): Promise<SaveResult> {
  const { txnID, fileName, chunkData: data } = chunk
  // A connection opened here is closed at the end. One that was passed in stays open, as it
  // belongs to the caller.
  const db = chunk.indexedDB ?? (await openAudioChunksDb())
  try {
    await inTransaction(db, 'readwrite', (store) =>
      store.add({ txnID, fileName, data } satisfies ChunkRecord),
    )
    return { message: 'Chunk added successfully', is_db_limit_exceeded: false }
  } catch (error) {
    // A duplicate counts as saved: the first chunk stays, and repeating a save is harmless.
    if ((error as Error).name !== 'ConstraintError') throw saveFailure(error as Error)
    console.warn(`Chunk ${fileName} of ${txnID} already exists, not adding a duplicate`)
    return { message: 'Chunk already exists, not adding duplicate', is_db_limit_exceeded: false }
  } finally {
    if (!chunk.indexedDB) db.close()
  }
}

function saveFailure(error: Error): SaveResult {
  if (error.name === 'QuotaExceededError')
    return { message: 'Storage limit reached. Please free up disk space.', is_db_limit_exceeded: true }
  // These two messages are passed on as they are. Other errors get a general text, so an
  // UnknownError becomes 'IndexedDB error'.
  const known = error instanceof TimeLimitError || error.message === 'Transaction was aborted'
  return { message: known ? error.message : 'IndexedDB error', is_db_limit_exceeded: false }
}

/** Returns the session's chunks, sorted by file number, and the connection that was used. */
export async function getChunksFromIndexedDB(
  txnID: string,
  connection?: IDBDatabase,
): Promise<{ chunks: Uint8Array<ArrayBuffer>[]; db: IDBDatabase }> {
  const db = connection ?? (await openAudioChunksDb())
  const records = await inTransaction<ChunkRecord[]>(db, 'readonly', (store) =>
    store.index(indexName).getAll(allOf(txnID)),
  )
  // The index sorts names as text, with '10.mp3' before '2.mp3'. Comparing the leading numbers
  // restores the recording order, 2 before 10. Records whose data is no array add nothing.
  const chunks = records
    .sort((a, b) => parseInt(a.fileName, 10) - parseInt(b.fileName, 10))
    .flatMap((record) => (Array.isArray(record.data) ? record.data : []))
    .map((piece) => new Uint8Array(piece))
  // The connection stays open, even if it was opened here, so the caller has to close it.
  return { chunks, db }
}

export async function checkAudioChunksExist(
  txnID: string,
  connection?: IDBDatabase,
): Promise<{ exists: boolean; db: IDBDatabase }> {
  const db = connection ?? (await openAudioChunksDb())
  // Counting in the index answers the question without loading the audio.
  const count = await inTransaction(db, 'readonly', (store) => store.index(indexName).count(allOf(txnID)))
  return { exists: count > 0, db }
}

/** Clears the audio of all sessions, and closes the connection. */
export async function deleteChunksFromIDB(connection: IDBDatabase | null | undefined): Promise<void> {
  if (!connection) return
  try {
    await inTransaction(connection, 'readwrite', (store) => store.clear())
  } finally {
    // Closes even after a failed clear, so the caller must not use this connection again.
    connection.close()
  }
}
