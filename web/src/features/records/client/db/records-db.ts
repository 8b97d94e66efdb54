import { caseTable } from './case-table'
import { deleteAllForBid, evictIfNeeded } from './clearing'
import { contentTable } from './content-table'
import { recordTable } from './record-table'

/** The local database, shared by every client of the page. Nothing outside this folder touches IndexedDB. */
export const recordsDb = { ...recordTable, ...contentTable, ...caseTable, deleteAllForBid, evictIfNeeded }

export type RecordsDb = typeof recordsDb
