import { storeChanged, type ChangeKind } from './db/changes'
import { recordsDb } from './db/records-db'
import { RecordsLogger, type RecordsLogEvent } from './logger'
import { RecordsNetwork, type NetworkOptions } from './network'
import { createCase, deleteCase, updateCase } from './repository/case-edits'
import { listCases, listLocalCases } from './repository/case-lists'
import { listCollectionItems } from './repository/collections'
import { describeDocument, downloadFile, getSmartReport } from './repository/details'
import { groupCollectionItems, groupDocuments } from './repository/groups'
import { getAppointments, getParameterTrend } from './repository/lookups'
import { deleteDocument, editDocument } from './repository/record-edits'
import {
  getAllTags,
  listDocuments,
  listLocalDocuments,
  refreshDocumentSource,
} from './repository/record-lists'
import { RecordsRepository } from './repository/repository'
import { addDocument, obtainAuthorization, uploadFile } from './repository/uploads'
import { RecordsSyncManager } from './sync-manager'

export interface RecordsClientOptions extends NetworkOptions {
  /** Receives every failure once, including those that are not thrown. */
  onError?: (error: unknown) => void
  onLog?: (event: RecordsLogEvent) => void
  /** False for a client without local database and without sync. */
  cache?: boolean
  /** The business that requests go to, and the only one whose pending changes are sent. */
  signedInBid: () => string | undefined
}

const events = { 'documents:changed': storeChanged.records, 'cases:changed': storeChanged.cases }
export type RecordsEvent = keyof typeof events
type ChangeListener = (kind?: ChangeKind) => void

/**
 * A patient's medical records and care contexts, online or not. Lists come from a local database that is kept
 * in sync with the service; changes land there first and are sent when they can be. Creating a client starts
 * such a sync.
 */
export class MedicalRecordsClient {
  private readonly repo: RecordsRepository
  private readonly syncManager: RecordsSyncManager | undefined
  private readonly listeners = {
    'documents:changed': new Map<ChangeListener, () => void>(),
    'cases:changed': new Map<ChangeListener, () => void>(),
  }

  constructor(options: RecordsClientOptions) {
    const db = options.cache === false ? undefined : recordsDb
    this.repo = new RecordsRepository({
      network: new RecordsNetwork(options),
      db,
      logger: new RecordsLogger(options.onLog),
      onError: options.onError,
    })
    this.syncManager = db && new RecordsSyncManager(this.repo, db, options.signedInBid)
    this.sync().catch(() => {})
  }

  readonly listDocuments = this.operation(listDocuments)
  readonly listLocalDocuments = this.operation(listLocalDocuments)
  readonly refreshDocumentSource = this.operation(refreshDocumentSource)
  readonly getAllTags = this.operation(getAllTags)
  readonly groupDocuments = this.operation(groupDocuments)
  readonly listCollectionItems = this.operation(listCollectionItems)
  readonly groupCollectionItems = this.operation(groupCollectionItems)

  readonly describeDocument = this.operation(describeDocument)
  readonly getSmartReport = this.operation(getSmartReport)
  readonly downloadFile = this.operation(downloadFile)
  readonly getParameterTrend = this.operation(getParameterTrend)
  readonly getAppointments = this.operation(getAppointments)

  readonly addDocument = this.operation(addDocument)
  readonly obtainAuthorization = this.operation(obtainAuthorization)
  readonly uploadFile = this.operation(uploadFile)
  readonly editDocument = this.operation(editDocument)
  readonly deleteDocument = this.operation(deleteDocument)

  readonly listCases = this.operation(listCases)
  readonly listLocalCases = this.operation(listLocalCases)
  readonly createCase = this.operation(createCase)
  readonly updateCase = this.operation(updateCase)
  readonly deleteCase = this.operation(deleteCase)

  /** Epoch seconds; null until a list response has reported it. */
  get sourceRefreshedAt(): number | null {
    return this.repo.sourceRefreshedAt
  }

  setAuthToken(token: string | undefined): void {
    this.repo.network.setAuthToken(token)
  }

  /** Called after every write, which can mean once for each of a thousand thumbnails: coalesce before re-reading. */
  subscribe(event: RecordsEvent, callback: ChangeListener): () => void {
    const subscribed = this.listeners[event]
    if (this.repo.db && !subscribed.has(callback)) subscribed.set(callback, events[event].add(callback))
    return () => {
      subscribed.get(callback)?.()
      subscribed.delete(callback)
    }
  }

  /** Sends the pending changes. */
  async sync(): Promise<void> {
    await this.syncManager?.syncAll()
  }

  async getPendingCounts(): Promise<{ documents: number; cases: number }> {
    const { db } = this.repo
    const [documents = 0, cases = 0] = await Promise.all([
      db?.getPendingRecordsCount(),
      db?.getPendingCasesCount(),
    ])
    return { documents, cases }
  }

  async getDocumentTags({ documentId }: { documentId: string }): Promise<string[]> {
    return (await this.repo.db?.getTags(documentId)) ?? []
  }

  async clearDbForBid(bid: string): Promise<void> {
    await this.repo.db?.deleteAllForBid(bid)
  }

  private operation<Options, Result>(run: (repo: RecordsRepository, options: Options) => Promise<Result>) {
    return (options: Options) => run(this.repo, options)
  }
}
