import { sampleCases, sampleRecords, type SampleCase, type SampleRecord } from '../sample/records/index.ts'
import { doctorOf, isExpired, tokenOf } from '../sign-in/tokens.ts'
import { json, type Route, type ServiceResponse, type ServiceRequest } from '../service.ts'

export interface StoredRecord extends SampleRecord {
  uploadedAt: number
  updatedAt: number
  isAbhaLinked?: boolean
}

export interface StoredCase extends SampleCase {
  createdAt: number
  updatedAt: number
  isDeleted?: boolean
}

/** Whose records a request is about. */
export interface Owner {
  workspaceId: string
  patientId: string
}

export class RecordStore {
  readonly records = new Map<string, StoredRecord>()
  readonly cases = new Map<string, StoredCase>()
  /** Authorised uploads. A record is listed once all its files have arrived. */
  readonly uploads = new Map<string, { record: SampleRecord; sizes: number[] }>()
  pageSize = 100
  refreshedAt: number | null = null
  private lastChange = 0

  constructor() {
    this.reset()
  }

  reset(): void {
    for (const table of [this.records, this.cases, this.uploads]) table.clear()
    this.refreshedAt = null
    for (const record of sampleRecords()) {
      const at = record.date ?? this.now()
      this.records.set(record.id, { ...record, uploadedAt: at, updatedAt: at })
    }
    for (const one of sampleCases()) {
      const at = one.occurred_at ?? this.now()
      this.cases.set(one.id, { ...one, createdAt: at, updatedAt: at })
    }
  }

  /** Epoch seconds, strictly increasing, because clients query for changes after a given time. */
  now(): number {
    this.lastChange = Math.max(this.lastChange + 1, Math.floor(Date.now() / 1000))
    return this.lastChange
  }

  add(record: SampleRecord): void {
    this.records.set(record.id, {
      ...record,
      uploadedAt: Math.floor(Date.now() / 1000),
      updatedAt: this.now(),
    })
  }

  /** One page of an owner's rows that changed after the query's "u_at__gt", the newest first. */
  page<Row extends Owner & { updatedAt: number }>(rows: Map<string, Row>, owner: Owner, url: URL) {
    const after = Number(url.searchParams.get('u_at__gt'))
    const start = Number(url.searchParams.get('offset'))
    const end = start + this.pageSize
    const all = [...rows.values()]
      .filter((row) => belongsTo(row, owner) && row.updatedAt > after)
      .sort((a, b) => b.updatedAt - a.updatedAt)
    return { rows: all.slice(start, end), next_token: end < all.length ? String(end) : '' }
  }
}

export const belongsTo = (row: Owner, owner: Owner) =>
  row.workspaceId === owner.workspaceId && row.patientId === owner.patientId

/** These services put their message at the top level of the body. */
export const refusal = (status: number, code: string, message: string) => json({ code, message }, status)

/** A route that needs a valid token. The patient is the one in "x-pt-id", or none. */
export const guarded = (
  method: Route['method'],
  path: string,
  answer: (request: ServiceRequest, owner: Owner) => ServiceResponse,
): Route => ({
  method,
  path,
  answer(request) {
    const token = tokenOf(request)
    if (!token || isExpired(token)) return refusal(401, 'TOKEN_EXPIRED', 'Send a valid access token.')
    return answer(request, {
      workspaceId: doctorOf(token).workspaceId,
      patientId: request.headers['x-pt-id'] ?? '',
    })
  },
})

/** A route for the row with the given ":id". Another patient's row is reported as not found. */
export const guardedRow = <Row extends Owner>(
  method: Route['method'],
  path: string,
  rows: Map<string, Row>,
  answer: (row: Row, request: ServiceRequest) => ServiceResponse,
): Route =>
  guarded(method, path, (request, owner) => {
    const row = rows.get(request.params['id']!)
    return row && belongsTo(row, owner)
      ? answer(row, request)
      : refusal(404, 'NOT_FOUND', `This patient has no '${request.params['id']}'.`)
  })
