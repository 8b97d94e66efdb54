/*
 * Sets up tests of the medical records client against local services and an in-memory IndexedDB.
 * `setUpRecords` starts the services, loads the client module afresh and returns the client
 * together with helpers that inspect requests, cut the connection or delay a single exchange. A
 * test can reload to drop the module's state while the database and the services' data remain.
 * What the client reports is collected in `errors` and `events`.
 */
import 'fake-indexeddb/auto'
import { medicalRecords, RecordStore } from '@services/records/index.ts'
import { sampleDoctor, samplePatients } from '@services/sample/people.ts'
import { pdfFile } from '@services/sample/records/files.ts'
import type { SampleRecord } from '@services/sample/records/index.ts'
import { startServices, type Fault } from '@services/server.ts'
import { IDBFactory } from 'fake-indexeddb'
import { onTestFinished, vi } from 'vitest'
import type { MedicalRecordsClient, RecordsClientOptions } from './client'
import type { RecordsLogEvent } from './logger'
import type { BatchRequestItem } from './types'

export { sampleRecordIds as ids } from '@services/sample/records/index.ts'

const bid = sampleDoctor.workspaceId
export const ravi = { bid, patientId: samplePatients.ravi.oid }
export const meera = { bid, patientId: samplePatients.meera.oid }
/** Has no records. */
export const john = { bid, patientId: samplePatients.john.oid }

export const DOCS = '/mr/api/v1/docs'
export const STORAGE = '/storage/records'

/** A record of PDFs, in the form that `addDocument` accepts. */
export const upload = (fields: Partial<BatchRequestItem> = {}, fileCount = 1) => {
  // Two files would hold "%PDF 0" and "%PDF 1", 6 bytes each, and so be declared with a
  // `file_size` of 6.
  const files = Array.from(
    { length: fileCount },
    (_, i) => new Blob([`%PDF ${i}`], { type: 'application/pdf' }),
  )
  const declared = files.map(({ type, size }) => ({ contentType: type, file_size: size }))
  // The blobs are nested because `files` runs parallel to `batchRequests`, one list for each
  // request. `fields` come last and can replace the declared files, but not the blobs.
  return { ...john, batchRequests: [{ document_id: 'new', files: declared, ...fields }], files: [files] }
}

/** The stand-in services, an empty database and a page with one client, for one test. */
export async function setUpRecords(options: Partial<RecordsClientOptions> = {}) {
  globalThis.indexedDB = new IDBFactory()
  const store = new RecordStore()
  const services = await startServices({ services: medicalRecords(store), port: 0 })
  onTestFinished(() => services.close())
  const errors: unknown[] = []
  const events: RecordsLogEvent[] = []

  /** A client of the current page, once its first sync has ended. */
  async function newClient(overrides: Partial<RecordsClientOptions> = {}): Promise<MedicalRecordsClient> {
    // Imported here and not at the top, so that after `vi.resetModules` a new copy of the module
    // is evaluated, with none of the earlier state.
    const { MedicalRecordsClient } = await import('./client')
    let synced = () => {}
    const firstSync = new Promise<void>((resolve) => (synced = resolve))
    const all = { baseUrl: services.url, vaultBaseUrl: services.url, ...options, ...overrides }
    // The options are spread last and may replace these callbacks. The wait for the first sync
    // hangs on this `onLog`, so a client with its own needs `cache: false` or the wait does not
    // end.
    const client = new MedicalRecordsClient({
      signedInBid: () => bid,
      onError: (error) => errors.push(error),
      // The timeout lets the client finish the code that logged this before the test goes on.
      // These messages are left out of `events`.
      onLog: (event) => (event.message === 'sync completed' ? setTimeout(synced) : events.push(event)),
      ...all,
    })
    client.setAuthToken('token')
    if (all.cache !== false) await firstSync
    return client
  }

  /** Clears the page's in-memory state. The database is kept. */
  function reload(): Promise<MedicalRecordsClient> {
    vi.resetModules()
    return newClient()
  }

  const requests = (method: string, path: string) =>
    services.log.filter((entry) => entry.method === method && entry.path.includes(path))

  return {
    client: await reload(),
    newClient,
    reload,
    store,
    services,
    errors,
    events,
    requests,
    bodies: (method: string, path: string) =>
      requests(method, path).map(({ body }) => JSON.parse(body) as unknown),
    goOffline: () => services.fail({ path: '/', drop: true }),
    goOnline: () => services.clearFaults(),

    /** Stalls the next matching request before the service sees it. */
    hold: (fault: Required<Pick<Fault, 'method' | 'path'>>) => {
      // Counted beforehand, so that `arrived` waits for a new request: after 3 matching ones, it
      // resolves at the fourth.
      const before = requests(fault.method, fault.path).length
      let release = () => {}
      services.fail({ ...fault, times: 1, heldUntil: new Promise<void>((resolve) => (release = resolve)) })
      const arrived = () => vi.waitUntil(() => requests(fault.method, fault.path).length > before, 10_000)
      return { arrived, release }
    },

    /** Lets the service handle the next GET of this path, but holds its response back from the client. */
    holdResponse: (path: string) => {
      const realFetch = globalThis.fetch
      let [release, arrive] = [() => {}, () => {}]
      const released = new Promise<void>((resolve) => (release = resolve))
      const arrived = new Promise<void>((resolve) => (arrive = resolve))
      const spy = vi.spyOn(globalThis, 'fetch').mockImplementation(async (url, init) => {
        if (init?.method !== 'GET' || !(url as string).includes(path)) return realFetch(url, init)
        // Restored before the request is made, so that just this one response is held and later
        // calls use the real `fetch`.
        spy.mockRestore()
        // By the time `arrive` is called the service has answered, so a test can change its data
        // and then release a response that is out of date.
        const response = await realFetch(url, init)
        arrive()
        await released
        return response
      })
      return { arrived, release }
    },

    /** Puts a record of John's on the service. */
    addToService: (id: string, fields: Partial<SampleRecord> = {}) => {
      const owner = { workspaceId: bid, patientId: john.patientId }
      // `fields` come last, so a test can replace any default, even the owner.
      store.add({ id, ...owner, type: 'op', tags: [], cases: [], files: [pdfFile([[id]])], ...fields })
    },
  }
}

export const idsOf = (records: { document_id: string }[]) => records.map((record) => record.document_id)
