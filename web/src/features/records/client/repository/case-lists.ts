/*
 * Lists a patient's care contexts, either from the cache alone or after a sync with the service.
 * With a database, listCases hands the cached rows to onStale, syncs each oid of the scope, and
 * reads the cache again, so fetched cases reach the caller only by way of the stored rows. Without
 * one, it returns the fetched cases directly.
 */
import { recordsOf } from '@common/outside-data.ts'
import { watchChanges } from '../db/changes'
import type { RecordsDb } from '../db/records-db'
import type { LocalCase } from '../db/schema'
import { CASES, withQuery } from '../paths'
import type { CaseRecord, PatientScope } from '../types'
import { listings } from './locks'
import { newestOfEach, pagesOf, watermarkOf } from './paging'
import { toCaseRecord } from './response-items'
import { oidsOf, type RecordsRepository } from './repository'

interface ListCasesOptions extends PatientScope {
  /** Receives the cached list before any request is made. */
  onStale?: (cases: CaseRecord[]) => void
}

const toCaseWire = (row: LocalCase): CaseRecord => ({
  id: row.caseID,
  oid: row.oid,
  status: row.status,
  updated_at: row.updatedAt,
  item: {
    display_name: row.caseName,
    type: row.caseType,
    created_at: row.createdAt,
    occurred_at: row.occurredAt,
  },
})

export async function listLocalCases({ db }: RecordsRepository, scope: PatientScope): Promise<CaseRecord[]> {
  return db ? (await db.getCasesForOids(scope.bid, oidsOf(scope))).map(toCaseWire) : []
}

/** With a cache, a failed request is only reported, and the cached list is returned. */
export async function listCases(repo: RecordsRepository, options: ListCasesOptions): Promise<CaseRecord[]> {
  const { db } = repo
  const { bid } = options
  if (!db) return repo.reporting(fetchCasesFromNetwork(repo, options.patientId))
  options.onStale?.(await listLocalCases(repo, options))
  // Each oid catches its own failure, so one failed sync neither rejects the whole list nor hides
  // what the others stored.
  await Promise.all(
    oidsOf(options).map((oid) =>
      listings
        .run([`cases:${bid}:${oid}`], () => syncOidCases(repo, db, bid, oid))
        .catch((error: unknown) => repo.report(error)),
    ),
  )
  return listLocalCases(repo, options)
}

async function syncOidCases(repo: RecordsRepository, db: RecordsDb, bid: string, oid: string): Promise<void> {
  // Must come before the cache read and the request, so that local changes made during either are
  // noticed below.
  const changed = watchChanges()
  const watermark = watermarkOf(await db.getCasesForOids(bid, [oid]))
  // A watermark of zero becomes undefined, which withQuery leaves out, so the full list is
  // requested.
  const cases = await fetchCasesFromNetwork(repo, oid, watermark || undefined)
  await db.upsertCases(cases, ({ id, status, updated_at, item }, cached) => {
    if (status === 'D') return cached ? 'delete' : null
    const wasChangedMeanwhile = changed('case', id)
    // A row that was changed during the request and is now gone must not be brought back by the
    // older response.
    if (changed('workspace', bid) || (wasChangedMeanwhile && !cached)) return null
    // An unsent or concurrent local edit keeps its name, type and date; the status and update time
    // still come from the service.
    const edited = cached?.isEdited || wasChangedMeanwhile ? cached : undefined
    return {
      caseID: id,
      bid,
      oid,
      status: status ?? '',
      caseName: edited ? edited.caseName : (item?.display_name ?? ''),
      caseType: edited ? edited.caseType : item?.type,
      occurredAt: edited ? edited.occurredAt : item?.occurred_at,
      createdAt: item?.created_at ?? 0,
      updatedAt: updated_at ?? undefined,
      isArchived: cached?.isArchived ?? false,
      isEdited: cached?.isEdited ?? false,
      isRemoteCreated: true,
    }
  })
}

async function fetchCasesFromNetwork(repo: RecordsRepository, oid: string, u_at__gt?: number) {
  type Page = { cases?: unknown; next_token?: string | null }
  const fetchPage = (offset?: string) => repo.call<Page>('GET', withQuery(CASES, { u_at__gt, offset }), oid)
  const cases: CaseRecord[] = []
  // Entries without an id are dropped, as the id is the key of the cached row.
  for await (const page of pagesOf(fetchPage))
    cases.push(
      ...recordsOf(page.cases)
        .map(toCaseRecord)
        .filter(({ id }) => id),
    )
  return newestOfEach(
    cases,
    (one) => one.id,
    (one) => one.updated_at,
  )
}
