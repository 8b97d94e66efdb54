import { ScrollRegion } from '@/core/ui'
import { displayCellValue, isFilled, visibleColumns, type TableKind, type TablePayload } from '../../fhir'
import { ItemList } from './section-lists'

export function SectionTable({ kind, payload }: { kind: TableKind; payload: TablePayload }) {
  const headers = visibleColumns(payload, kind)
  if (headers.length > 1) return <Grid kind={kind} headers={headers} rows={payload.rows} />
  return <ItemList items={payload.rows.map((row) => displayCellValue(kind, row, headers[0]?.key ?? ''))} />
}

const ALWAYS_SHOWN = new Set(['referred_to', 'notes'])

export const ReferralTable = ({ headers, rows }: TablePayload) => (
  <Grid
    kind="REFERRAL"
    headers={headers.filter((one) => ALWAYS_SHOWN.has(one.key) || isFilled(rows, one))}
    rows={rows}
  />
)

const Grid = ({ kind, headers, rows }: TablePayload & { kind: TableKind }) => (
  <ScrollRegion aria-label={headers.map(({ label }) => label).join(', ')} className="overflow-x-auto">
    <table className="w-full text-left text-[13px]">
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
            {headers.map(({ key }) => (
              <td key={key} className="py-1.5 pr-3 whitespace-pre-line first:font-medium last:pr-0">
                {displayCellValue(kind, row, key) || <span className="text-ink-faint">—</span>}
              </td>
            ))}
          </tr>
        ))}
      </tbody>
    </table>
  </ScrollRegion>
)
