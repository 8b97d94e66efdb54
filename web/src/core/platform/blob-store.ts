import {
  checkAudioChunksExist,
  deleteChunksFromIDB,
  getChunksFromIndexedDB,
  openAudioChunksDb,
  saveChunkToIndexedDB,
} from './audio-chunks-db'
import { hostMember } from './bridge'

/** Local copies of recorded audio: a folder for each session, a name for each chunk. */
export interface BlobStore {
  put(folder: string, name: string, data: Blob | Uint8Array): Promise<void>
  /** With an empty name, returns the whole folder's audio as one blob. Null if there is none. */
  get(folder: string, name: string): Promise<Blob | null>
  list(folder: string): Promise<string[]>
  /** Clears the whole store; both arguments are ignored. The host keeps what was not sent. */
  delete(folder: string, name: string): Promise<void>
  has(folder: string): Promise<boolean>
}

const toBytes = async (data: Blob | Uint8Array) =>
  new Uint8Array(data instanceof Blob ? await data.arrayBuffer() : data)

let connection: Promise<IDBDatabase> | null = null

/** The connection that all calls of the page share. */
function connect(): Promise<IDBDatabase> {
  if (connection) return connection
  const opened = openAudioChunksDb()
  const forget = () => {
    if (connection === opened) connection = null
  }
  opened.then((db) => {
    db.addEventListener('close', forget)
    db.addEventListener('versionchange', () => {
      forget()
      db.close()
    })
  }, forget)
  connection = opened
  return opened
}

/** Here `get` ignores the name and returns the whole folder, and `list` returns chunk indexes. */
export const indexedDbBlobStore: BlobStore = {
  async put(folder, name, data) {
    const bytes = await toBytes(data)
    const db = await connect()
    await saveChunkToIndexedDB({ txnID: folder, fileName: name, chunkData: [bytes], indexedDB: db })
  },
  async get(folder) {
    const { chunks } = await getChunksFromIndexedDB(folder, await connect())
    return chunks.length ? new Blob(chunks, { type: 'application/octet-stream' }) : null
  },
  async list(folder) {
    const { chunks } = await getChunksFromIndexedDB(folder, await connect())
    return chunks.map((_, position) => String(position))
  },
  async delete() {
    const opened = connect()
    // Clearing closes the connection, so the next call opens a new one.
    connection = null
    await deleteChunksFromIDB(await opened)
  },
  async has(folder) {
    return (await checkAudioChunksExist(folder, await connect())).exists
  },
}

export const blobStore: BlobStore = {
  async put(folder, name, data) {
    const put = hostMember('blobApi', 'put')
    if (put) await put(folder, name, await toBytes(data))
    else await indexedDbBlobStore.put(folder, name, data)
  },
  async get(folder, name) {
    const get = hostMember('blobApi', 'get')
    if (!get) return indexedDbBlobStore.get(folder, name)
    const bytes = await get(folder, name)
    return bytes ? new Blob([new Uint8Array(bytes)]) : null
  },
  async list(folder) {
    return hostMember('blobApi', 'list')?.(folder) ?? indexedDbBlobStore.list(folder)
  },
  async delete(folder, name) {
    await (hostMember('blobApi', 'delete')?.(folder, name) ?? indexedDbBlobStore.delete(folder, name))
  },
  async has(folder) {
    const list = hostMember('blobApi', 'list')
    return list ? (await list(folder)).length > 0 : indexedDbBlobStore.has(folder)
  },
}
