import { useEffect, useMemo, useSyncExternalStore } from 'react'
import { concurrencyLimit } from '@common/concurrency-limit.ts'
import { Listeners } from '@common/listeners.ts'
import {
  currentRecordsClient,
  onRecordsChanged,
  readVitalTrend,
  trendToCells,
  useRecordPatientId,
  useRetry,
  useSdk,
  writeVitalTrend,
  type SmartTableRow,
  type TrendReading,
} from '../../kit'

export const RECENT_COUNT = 3
const TREND_FETCH_CONCURRENCY = 6
/** A row must stay rendered this long before its trend is fetched, so that a fast scroll fetches nothing. */
const SETTLE_MS = 200

export type Trend = readonly (TrendReading | null)[]
type TrendState = Trend | 'waiting' | 'failed'

// Shared by every panel of the page.
const withLimit = concurrencyLimit(TREND_FETCH_CONCURRENCY)
const inFlight = new Map<string, Promise<Trend>>()

function fetchVitalTrend(parameterId: string, bid: string, patientId: string, unit: string): Promise<Trend> {
  const key = [bid, patientId, parameterId].join(':')
  const client = currentRecordsClient()
  const clientUnlessReset = () => {
    if (!client || client !== currentRecordsClient()) throw new Error('The records client was reset')
    return client
  }
  const fetching =
    inFlight.get(key) ??
    withLimit(async () => {
      const response = await clientUnlessReset().getParameterTrend({ parameterId, bid, patientId })
      const trend = trendToCells(response, unit, RECENT_COUNT)
      // After a sign-out no patient data may be written back to the cache.
      clientUnlessReset()
      writeVitalTrend(bid, patientId, parameterId, trend)
      return trend
    }).finally(() => inFlight.delete(key))
  inFlight.set(key, fetching)
  return fetching
}

/** The trends of one panel's rows, by the vital's medical-database id. */
export class VitalTrends {
  private readonly bid: string
  private readonly patientId: string
  private readonly states = new Map<string, TrendState>()
  private readonly timers = new Map<string, ReturnType<typeof setTimeout>>()
  private readonly changed = new Listeners()
  private followed: readonly SmartTableRow[] = []

  constructor(bid: string, patientId: string) {
    this.bid = bid
    this.patientId = patientId
  }

  readonly subscribe = (listener: () => void) => this.changed.add(listener)

  stateOf({ nalvoId = '' }: SmartTableRow): TrendState | undefined {
    return this.states.get(nalvoId)
  }

  /** Requests the trends of the rows that are rendered now, and drops the other rows' queued requests. */
  follow(rows: readonly SmartTableRow[]): void {
    this.followed = rows
    for (const [id, timer] of this.timers) {
      if (rows.some(({ nalvoId }) => nalvoId === id)) continue
      clearTimeout(timer)
      this.timers.delete(id)
      this.states.delete(id)
    }
    for (const { nalvoId: id, unit } of rows) {
      if (!id || (this.states.get(id) ?? 'failed') !== 'failed') continue
      const cached = readVitalTrend(this.bid, this.patientId, id)
      this.states.set(id, cached ?? 'waiting')
      if (!cached)
        this.timers.set(
          id,
          setTimeout(() => void this.fetch(id, unit), SETTLE_MS),
        )
    }
    this.changed.emit()
  }

  retryFailed(): void {
    this.follow(this.followed)
  }

  /** Another report may have arrived. The readings on screen stay until theirs have. */
  reload(): void {
    const shown = this.followed.filter((row) => (this.stateOf(row) ?? 'waiting') !== 'waiting')
    for (const [id, state] of this.states)
      if (state !== 'waiting' && !shown.some(({ nalvoId }) => nalvoId === id)) this.states.delete(id)
    for (const { nalvoId = '', unit } of shown) void this.fetch(nalvoId, unit)
  }

  /**
   * The rows with their recent readings after the latest, including rows that were never scrolled into view. Null if
   * some could not be loaded.
   */
  async complete(rows: readonly SmartTableRow[]): Promise<SmartTableRow[] | null> {
    const complete = await Promise.all(
      rows.map(async (row) => {
        const known = this.stateOf(row)
        if (!row.nalvoId) return row
        const trend = typeof known === 'object' ? known : await this.fetch(row.nalvoId, row.unit)
        return trend && { ...row, cells: [row.cells[0] ?? null, ...trend] }
      }),
    )
    return complete.every((row) => row !== null) ? complete : null
  }

  /** After a failure the row is retried when the rendered rows change. */
  private async fetch(id: string, unit: string): Promise<Trend | null> {
    clearTimeout(this.timers.get(id))
    this.timers.delete(id)
    const trend = await fetchVitalTrend(id, this.bid, this.patientId, unit).catch(() => null)
    this.states.set(id, trend ?? 'failed')
    this.changed.emit()
    return trend
  }
}

/** Requested under the record's own patient, who may be a linked one. */
export function useVitalTrends(recordId: string): VitalTrends {
  const { bid } = useSdk()
  const patientId = useRecordPatientId(recordId)
  const trends = useMemo(() => new VitalTrends(bid, patientId), [bid, patientId])
  useRetry(() => trends.retryFailed())
  useEffect(() => {
    const unsubscribe = onRecordsChanged('documents:changed', async () => trends.reload())
    return () => {
      unsubscribe()
      trends.follow([])
    }
  }, [trends])
  return trends
}

/** Each row subscribes to its own trend, so that a response re-renders one row. */
export const useTrendOf = (trends: VitalTrends, row: SmartTableRow) =>
  useSyncExternalStore(trends.subscribe, () => trends.stateOf(row))
