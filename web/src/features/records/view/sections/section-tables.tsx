/*
 * Draws the rows of a record section as a table, or as a plain list when no more than one column
 * remains to show. SectionTable makes that choice from the columns left by visibleColumns, while
 * ReferralTable filters its own columns and goes straight to Grid. Grid asks displayCellValue for
 * the text of each cell, and restacks its rows in a narrow container when there are many columns.
 */
import { cn, ScrollRegion } from '@/core/ui'
import { displayCellValue, isFilled, visibleColumns, type TableKind, type TablePayload } from '../../fhir'
import { ItemList } from './section-lists'

export function SectionTable({ kind, payload }: { kind: TableKind; payload: TablePayload }) {
  const headers = visibleColumns(payload, kind)
  if (headers.length > 1) return <Grid kind={kind} headers={headers} rows={payload.rows} />
  // With no column left the key is an empty string, so the list still gets one item for each row.
  return <ItemList items={payload.rows.map((row) => displayCellValue(kind, row, headers[0]?.key ?? ''))} />
}

/**
 * These columns stay even when no row has a value for them; other referral columns need at least
 * one filled cell.
 */
const ALWAYS_SHOWN = new Set(['referred_to', 'notes'])

export const ReferralTable = ({ headers, rows }: TablePayload) => (
  <Grid
    kind="REFERRAL"
    headers={headers.filter((one) => ALWAYS_SHOWN.has(one.key) || isFilled(rows, one))}
    rows={rows}
  />
)

/**
 * Three columns keep the table layout at every width; a fourth turns on the stacked one.
 */
const MAX_NARROW_COLUMNS = 3

/** In a narrow card each row becomes its first cell, with the other cells as labelled values below it. */
const STACKED_WHEN_NARROW = cn(
  '@max-md:[&_thead]:sr-only @max-md:[&_td]:p-0 @max-md:[&_td:first-child]:w-full @max-md:[&_td[data-empty]]:hidden',
  '@max-md:[&_tr]:flex @max-md:[&_tr]:flex-wrap @max-md:[&_tr]:gap-x-3 @max-md:[&_tr]:py-1.5',
  '@max-md:[&_td+td]:before:mr-1 @max-md:[&_td+td]:before:text-ink-faint @max-md:[&_td+td]:before:content-[attr(data-label)]',
)

const Grid = ({ kind, headers, rows }: TablePayload & { kind: TableKind }) => (
  <ScrollRegion
    aria-label={headers.map(({ label }) => label).join(', ')}
    className="relative overflow-x-auto"
  >
    <table
      className={cn(
        'w-full text-left text-[13px]',
        headers.length > MAX_NARROW_COLUMNS && STACKED_WHEN_NARROW,
      )}
    >
      <thead>
        <tr>
          {headers.map(({ key, label }) => (
            <th
              key={key}
              className="min-w-15 pr-3 pb-1 align-bottom text-xs font-medium text-ink-faint last:pr-0"
            >
              {label}
            </th>
          ))}
        </tr>
      </thead>
      <tbody>
        {rows.map((row, index) => (
          <tr key={index} className="border-t align-top last:*:pb-0">
            {headers.map(({ key, label }) => {
              // An empty value sets data-empty, which hides the cell in the stacked layout; in the
              // table layout its dash keeps the column readable. React omits the attribute when it
              // is undefined.
              const value = displayCellValue(kind, row, key)
              return (
                <td
                  key={key}
                  data-label={label}
                  data-empty={value ? undefined : ''}
                  className="py-1.5 pr-3 whitespace-pre-line first:font-medium last:pr-0"
                >
                  {value || <span className="text-ink-faint">—</span>}
                </td>
              )
            })}
          </tr>
        ))}
      </tbody>
    </table>
  </ScrollRegion>
)
