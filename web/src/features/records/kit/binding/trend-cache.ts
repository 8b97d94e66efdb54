/*
 * Keeps the readings of vital trends in session storage, as one JSON text for all patients.
 * Nothing is held in memory: a read parses the whole text, and a write parses it, changes one
 * entry and stores it again. The number of vitals is limited across all patients together.
 */
import { isRecord } from '@common/is-record.ts'
import { getStorage } from '@/core/platform'
import type { TrendReading } from '../smart/types'

const KEY = 'mr-vital-trend-cache'
const MAX_VITALS = 200

type StoredReading = Pick<TrendReading, 'value' | 'unit' | 'date' | 'status'>
/** Readings by parameter id, by patient; both in the order of insertion. */
type Cache = Map<string, Map<string, unknown>>

const groupKey = (bid: string, patientId: string) => `${bid}:${patientId}`
/**
 * Anything that isn't an object counts as empty, so one damaged group doesn't cost the others.
 */
const entriesOf = (value: unknown) => (isRecord(value) ? Object.entries(value) : [])

function load(): Cache {
  try {
    const groups = entriesOf(JSON.parse(getStorage().session.get(KEY) ?? '{}'))
    return new Map(groups.map(([key, group]) => [key, new Map(entriesOf(group))]))
  } catch {
    // Unreadable text counts as an empty cache, and the next write replaces it.
    return new Map()
  }
}

function save(cache: Cache): void {
  const groups = [...cache].map(([key, group]) => [key, Object.fromEntries(group)])
  getStorage().session.set(KEY, JSON.stringify(Object.fromEntries(groups)))
}

/** Null when nothing is cached. Only value, unit, date and status survive the cache. */
export function readVitalTrend(bid: string, patientId: string, parameterId: string) {
  const stored = load().get(groupKey(bid, patientId))?.get(parameterId)
  if (!Array.isArray(stored)) return null
  // The defaults come first, so that stored fields win. A null reading stays null and keeps its
  // position.
  return (stored as (StoredReading | null)[]).map(
    (reading): TrendReading | null => reading && { dateEpoch: 0, refRange: '', recordId: '', ...reading },
  )
}

export function writeVitalTrend(
  bid: string,
  patientId: string,
  parameterId: string,
  readings: readonly (TrendReading | null)[],
): void {
  const cache = load()
  const group = cache.get(groupKey(bid, patientId)) ?? new Map<string, unknown>()
  cache.set(groupKey(bid, patientId), group)
  const groups = [...cache.values()]
  // Replacing a vital that is already cached evicts nothing. With 200 stored, a new one first
  // pushes out one other.
  if (!group.has(parameterId) && groups.reduce((count, { size }) => count + size, 0) >= MAX_VITALS) {
    // Skips empty groups, such as the one just added for a new patient. At the limit, at least one
    // group has an entry, so the search can't fail.
    const oldest = groups.find(({ size }) => size > 0)!
    oldest.delete(oldest.keys().next().value!)
  }
  group.set(
    parameterId,
    readings.map((one) => one && { value: one.value, unit: one.unit, date: one.date, status: one.status }),
  )
  save(cache)
}

export function clearVitalTrends(bid: string, patientId: string): void {
  const cache = load()
  if (cache.delete(groupKey(bid, patientId))) save(cache)
}

export const clearAllVitalTrends = () => getStorage().session.remove(KEY)
