import { comparableDay } from '@common/local-day.ts'
import type { ParameterTrend, TrendEntry } from '../../client'
import { statusFromBounds, statusFromFlag, statusFromRange } from './status'
import type { CopiedVitalRow, SmartTableRow, TrendReading } from './types'

export const dashIfBlank = (text: string | null | undefined): string => text?.trim() || '—'

const newestFirst = (trend: ParameterTrend | null | undefined) =>
  (trend?.vitals_info ?? []).toSorted((a, b) => (b.date ?? 0) - (a.date ?? 0))

/** "<0.01" may come as the number 0.01 beside its text. */
function valueOf({ val, val_string }: TrendEntry): string {
  const value = String(val ?? val_string ?? '').trim()
  const [sign = ''] = /^[<>≤≥]=?/.exec(val_string?.trim() ?? '') ?? []
  return value.startsWith(sign) ? value : sign + value
}

const toReading = (entry: TrendEntry, unit: string): TrendReading => ({
  value: valueOf(entry),
  unit,
  date: entry.display_time?.replace(/['‘’]/g, ' ') ?? '',
  dateEpoch: entry.date ?? 0,
  status: statusFromFlag(entry.display_result),
  refRange: entry.range?.display_text ?? '',
  recordId: entry.document_id ?? '',
})

/** All readings of a trend, the newest first, classified by their flags alone. */
export const readingsOfTrend = (trend: ParameterTrend | null | undefined): TrendReading[] =>
  newestFirst(trend).map((entry) => toReading(entry, trend?.unit ?? ''))

/** The newest `count` readings, padded with null. Without a usable flag, the range decides. */
export function trendToCells(
  trend: ParameterTrend | null | undefined,
  fallbackUnit: string,
  count: number,
): (TrendReading | null)[] {
  const entries = newestFirst(trend)
  return Array.from({ length: count }, (_, index) => {
    const entry = entries[index]
    if (!entry) return null
    const reading = toReading(entry, trend?.unit || fallbackUnit)
    if (reading.status !== 'unknown') return reading
    const status =
      typeof entry.val === 'number'
        ? statusFromBounds(entry.val, entry.range?.low, entry.range?.high)
        : statusFromRange(reading.value, reading.refRange)
    return { ...reading, status }
  })
}

export const hasValue = (reading: TrendReading | null | undefined): reading is TrendReading =>
  Boolean(reading?.value.trim())

/** Empty when no reading has a value. Of readings with the same value and date, the first is kept. */
export function toCopiedVitals(
  vital: Pick<CopiedVitalRow, 'name' | 'unit' | 'refRange' | 'vitalId' | 'nalvoId' | 'source'>,
  readings: readonly (TrendReading | null | undefined)[],
): CopiedVitalRow[] {
  const distinct = new Map<string, TrendReading>()
  for (const reading of readings.filter(hasValue)) {
    const key = `${reading.value}\n${comparableDay(reading.date)}`
    if (!distinct.has(key)) distinct.set(key, reading)
  }
  const [first, ...further] = distinct.values()
  if (!first) return []
  return [
    {
      ...vital,
      value: first.value,
      // A trend may be in another unit than the report, and then its ranges are too.
      unit: first.unit || vital.unit,
      refRange: first.refRange || vital.refRange,
      status: first.status,
      date: first.date || undefined,
      readings: further.length
        ? further.map(({ value, unit, date }) => ({ value, unit: unit || vital.unit, date }))
        : undefined,
    },
  ]
}

const gridVital = ({ name, unit, refRange, anchorVitalId, nalvoId }: SmartTableRow) =>
  ({ name, unit, refRange, vitalId: anchorVitalId, nalvoId, source: 'grid' }) as const

/** The latest reading of each row. */
export const gridRowsToCopiedVitals = (rows: readonly SmartTableRow[]): CopiedVitalRow[] =>
  rows.flatMap((row) => toCopiedVitals(gridVital(row), [row.cells[0]]))

export const gridRowsToCopiedVitalsWithReadings = (rows: readonly SmartTableRow[]): CopiedVitalRow[] =>
  rows.flatMap((row) => toCopiedVitals(gridVital(row), row.cells))

/** One line for each row whose latest reading has a value: "Hb: 10.5 g/dL (05 Mar 24) (Ref: 12-16)". */
export const singleReadingsText = (rows: readonly SmartTableRow[]): string =>
  rows
    .flatMap(({ name, unit, cells: [cell] }) => {
      if (!hasValue(cell)) return []
      const date = cell.date && ` (${cell.date})`
      const range = cell.refRange && ` (Ref: ${cell.refRange})`
      return `${name}: ${cell.value} ${cell.unit || unit}${date}${range}`
    })
    .join('\n')
