import { isRecord } from '@common/is-record.ts'
import { listOrEmpty } from '@/features/note/blocks'
import type { SmartReport } from '../../client'
import { statusFromFlag, statusFromRange } from './status'
import type { SmartTable, SmartVital } from './types'

/** The possible names of each field of a reading, in order of preference. */
const FIELDS = {
  name: ['name', 'label', 'parameter', 'key', 'title', 'test'],
  value: ['value', 'result', 'val', 'reading'],
  range: ['range', 'ref_range', 'reference', 'refRange', 'normal_range'],
  flag: ['status', 'flag', 'interpretation', 'severity'],
  id: ['id', 'code'],
  vitalId: ['vital_id', 'nalvo_id'],
  nalvoId: ['nalvo_id'],
  unit: ['unit', 'units'],
  history: ['history', 'previous', 'trend', 'historical'],
  historyLabel: ['date', 'label', 'when', 'at'],
}

function pick(entry: Record<string, unknown>, names: string[]): string {
  for (const name of names) {
    const value = entry[name]
    if (typeof value === 'number') return String(value)
    if (typeof value === 'string' && value.trim()) return value.trim()
  }
  return ''
}

function historyOf(entry: Record<string, unknown>): SmartVital['history'] {
  return listOrEmpty(
    FIELDS.history.map((name) => entry[name]).find((field) => field !== undefined && field !== null),
  )
    .filter(isRecord)
    .map((earlier) => ({ value: pick(earlier, FIELDS.value), label: pick(earlier, FIELDS.historyLabel) }))
    .filter(({ value }) => value)
}

/** The readings of a report, the verified ones first. Without a usable flag, a reading's range decides. */
export function parseSmartReport(report: SmartReport | null | undefined): SmartVital[] {
  const usedIds = new Set<string>()
  return [...listOrEmpty(report?.verified), ...listOrEmpty(report?.unverified)].flatMap((entry, position) => {
    if (!isRecord(entry)) return []
    const [name, value, refRange] = [
      pick(entry, FIELDS.name),
      pick(entry, FIELDS.value),
      pick(entry, FIELDS.range),
    ]
    if (!name && !value) return []
    const flagged = statusFromFlag(pick(entry, FIELDS.flag))
    // Selection and history are keyed by id, so two readings must not share one.
    const ownId = pick(entry, FIELDS.id)
    const id = ownId && !usedIds.has(ownId) ? ownId : `${name || 'vital'}-${position}`
    usedIds.add(id)
    return {
      id,
      vitalId: pick(entry, FIELDS.vitalId) || undefined,
      nalvoId: pick(entry, FIELDS.nalvoId) || undefined,
      name: name || 'Unknown',
      value,
      unit: pick(entry, FIELDS.unit),
      refRange,
      status: flagged === 'unknown' ? statusFromRange(value, refRange) : flagged,
      history: historyOf(entry),
    }
  })
}

/** One row for each reading, without those that a report repeats. Different readings may share an id, and even a value. */
export function toSmartTable(
  vitals: SmartVital[],
  origin: { recordId: string; date: string; dateEpoch: number },
): SmartTable {
  const rows = new Map<string, SmartTable['rows'][number]>()
  for (const { id, nalvoId, name, value, unit, refRange, status } of vitals) {
    const identity = [nalvoId, name.toLowerCase(), value, unit].join('\n')
    if (rows.has(identity)) continue
    rows.set(identity, {
      key: `${origin.recordId}:${id}`,
      nalvoId,
      name,
      unit,
      refRange,
      cells: [{ value, unit, status, refRange, ...origin }],
      latestStatus: status,
      anchorRecordId: origin.recordId,
      anchorVitalId: id,
    })
  }
  return { columns: ['Latest'], rows: [...rows.values()] }
}
