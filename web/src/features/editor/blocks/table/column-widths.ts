/*
 * Turns stored column widths into whole pixels that fill a table, and builds the grid template
 * from such widths. Stored values are reduced to positive numbers before they are fitted to the
 * available room. Apart from that, a module-wide map remembers measured widths by section key
 * until they are cleared; the fitting doesn't read it.
 */
import { cellText, EMPTY_RECORD, recordOrEmpty } from '@/features/note/blocks'

/** Pixels by column key. */
export type ColumnWidths = Readonly<Record<string, number>>

export const MIN_COLUMN_WIDTH_PX = 60
export const NEW_COLUMN_WIDTH_PX = 180

/**
 * "99.6px" becomes 99.6, while -5, 0 and text without a leading number are dropped, so that such a
 * column counts as having no width.
 */
export function sanitizeColumnWidths(value: unknown): ColumnWidths {
  return Object.fromEntries(
    Object.entries(recordOrEmpty(value))
      .map(([key, width]) => [key, Number.parseFloat(cellText(width))] as const)
      .filter(([, width]) => Number.isFinite(width) && width > 0),
  )
}

/**
 * Checks own properties, so that a column key such as "constructor" doesn't find an inherited one.
 */
const widthOf = (widths: ColumnWidths, key: string) => (Object.hasOwn(widths, key) ? widths[key] : undefined)

const sum = (numbers: number[]) => numbers.reduce((total, number) => total + number, 0)

interface Fitting {
  keys: readonly string[]
  stored: ColumnWidths
  available: number
  /** The column being resized, which keeps its width. */
  protectedKey?: string
}

/** Widens the columns until they fill the available width. Columns that overflow it are left to scroll. */
export function fitColumnWidths({ keys, stored, available, protectedKey }: Fitting): ColumnWidths {
  const known = keys.flatMap((key) => widthOf(stored, key) ?? [])
  // With 500 available and one known width of 200, two other columns get 150 each. If all widths
  // are known this divides by zero, but then `share` isn't used.
  const share = (available - sum(known)) / (keys.length - known.length)
  const columns = keys.map((key) => ({
    key,
    width: Math.max(MIN_COLUMN_WIDTH_PX, widthOf(stored, key) ?? share),
  }))
  const adjustable = columns.filter(({ key }) => key !== protectedKey)
  const totalOf = (some: typeof columns) => sum(some.map(({ width }) => width))

  const slack = available - totalOf(columns)
  const fills = slack >= 0 && adjustable.length > 0
  // For two columns of 100 in 301 pixels the factor is 1.505. Both round to 151, and the loop
  // below takes the one pixel too many from the first.
  const growth = fills ? 1 + slack / totalOf(adjustable) : 1
  for (const column of columns)
    column.width = Math.round(column.width * (column.key === protectedKey ? 1 : growth))

  let remainder = fills ? Math.floor(available) - totalOf(columns) : 0
  // The second pass takes pixels that columns at the minimum width couldn't give up in the first.
  for (const column of [...adjustable, ...adjustable]) {
    const step = remainder < 0 && column.width <= MIN_COLUMN_WIDTH_PX ? 0 : Math.sign(remainder)
    column.width += step
    remainder -= step
  }
  return Object.fromEntries(columns.map(({ key, width }) => [key, width]))
}

/** The last track holds the row's actions. */
export function columnGridTemplate(keys: readonly string[], widths: ColumnWidths): string {
  return [...keys.map((key) => `${widthOf(widths, key) ?? MIN_COLUMN_WIDTH_PX}px`), 'max-content'].join(' ')
}

/** The widths that each table has on screen, by section key. */
const measuredWidthsRegistry = new Map<string, ColumnWidths>()

export const setMeasuredWidths = (sectionKey: string, widths: ColumnWidths) =>
  void measuredWidthsRegistry.set(sectionKey, widths)

export const getMeasuredWidths = (sectionKey: string): ColumnWidths =>
  measuredWidthsRegistry.get(sectionKey) ?? EMPTY_RECORD

export const clearMeasuredWidths = (sectionKey: string) => void measuredWidthsRegistry.delete(sectionKey)
