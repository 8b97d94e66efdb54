import type { RecordsDb } from '../db/records-db'
import { hasStatus } from '../errors'
import type { RecordsLogger } from '../logger'
import type { Method, RecordsNetwork } from '../network'
import { patientHeader } from '../paths'
import type { PatientScope } from '../types'

/** The shared context of the operations in this folder. Each takes it as its first argument. */
export class RecordsRepository {
  readonly network: RecordsNetwork
  /** Absent in a client without cache. */
  readonly db: RecordsDb | undefined
  readonly logger: RecordsLogger
  /** When the service last gathered the patient's sources, as the latest list page said. */
  sourceRefreshedAt: number | null = null
  private readonly onError: ((error: unknown) => void) | undefined
  private readonly reported = new WeakSet<Error>()

  constructor(parts: {
    network: RecordsNetwork
    db: RecordsDb | undefined
    logger: RecordsLogger
    onError: ((error: unknown) => void) | undefined
  }) {
    this.network = parts.network
    this.db = parts.db
    this.logger = parts.logger
    this.onError = parts.onError
  }

  /** Reports a failure to the owner once, however many layers it passes through. */
  report(error: unknown): void {
    if (error instanceof Error) {
      if (this.reported.has(error)) return
      this.reported.add(error)
    }
    try {
      this.onError?.(error)
    } catch (failure) {
      console.error('The records error callback failed:', failure)
    }
  }

  /** Reports a failure of `work` and rethrows it. */
  async reporting<T>(work: Promise<T>): Promise<T> {
    try {
      return await work
    } catch (error) {
      this.report(error)
      throw error
    }
  }

  /** A request about one patient. A failure is reported and thrown. */
  call<T>(method: Method, path: string, oid: string | undefined, body?: unknown): Promise<T | null> {
    return this.reporting(this.network.request<T>(method, path, body, patientHeader(oid)))
  }

  /** A 404 counts as success: if the response to a deletion was lost, its retry finds nothing. */
  async remove(path: string, oid: string): Promise<void> {
    try {
      await this.network.request('DELETE', path, undefined, patientHeader(oid))
    } catch (error) {
      if (!hasStatus(error, 404)) throw error
    }
  }

  /** A linked patient's record must be requested under that patient's oid. */
  async resolveRecordOid(documentId: string, patientId: string): Promise<string> {
    return (await this.db?.getRecord(documentId))?.oid ?? patientId
  }
}

export const oidsOf = ({ patientId, linkedPatientIds = [] }: PatientScope): string[] => [
  ...new Set([patientId, ...linkedPatientIds]),
]

export const withoutUndefined = <T extends object>(fields: T): Partial<T> =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as Partial<T>
