/*
 * Draws one vital: its tick box and name, the latest reading, the recent ones and a button to its
 * history. The latest reading comes with the row, while the recent ones come from the panel's
 * `VitalTrends` through a subscription and may arrive later. The row requests nothing itself; it
 * shows whatever state its trend is in.
 */
import { ChevronRight } from 'lucide-react'
import { memo } from 'react'
import { Button, cn, Spinner } from '@/core/ui'
import {
  hasValue,
  ReadingValue,
  TickLabel,
  Typography,
  type SmartTableRow,
  type TrendReading,
} from '../../kit'
import { isClickOnControl } from '../clicks'
import { RECENT_COUNT, useTrendOf, type VitalTrends } from './vital-trends'

export interface SharedRowProps {
  trends: VitalTrends
  /** Whether the table has columns for the recent readings. */
  hasTrends: boolean
  /**
   * Takes the row, so one function can serve the whole table. A closure for each row would be new
   * at each render and defeat the memo.
   */
  onToggle: (row: SmartTableRow) => void
  onShowHistory: (row: SmartTableRow) => void
}

/**
 * [0, 1, 2], the places in a trend. Being fixed, they keep the columns filled before a trend
 * exists.
 */
const RECENT_PLACES = Array.from({ length: RECENT_COUNT }, (_, place) => place)

export const VitalsSummaryRow = memo(function VitalsSummaryRow(
  props: SharedRowProps & { row: SmartTableRow; selected: boolean },
) {
  const { row, selected, trends, hasTrends, onToggle, onShowHistory } = props
  // Undefined until requested, and for a row without an id: the cells are then empty. 'waiting'
  // shows spinners, and 'failed' one message across the three columns.
  const trend = useTrendOf(trends, row)
  // May be null or undefined, in which case the cell is drawn without a value.
  const latest = row.cells[0]
  // The whole row is a click target, but a click on a control is skipped: the tick box calls
  // `onToggle` itself, and a second call would undo the first.
  return (
    // oxlint-disable-next-line jsx-a11y/click-events-have-key-events, jsx-a11y/interactive-supports-focus -- its checkbox takes the keyboard
    <div
      role="row"
      onClick={(event) => !isClickOnControl(event) && onToggle(row)}
      className={cn(
        'grid min-h-13 cursor-pointer grid-cols-(--columns) items-center border-b',
        selected
          ? 'bg-[color-mix(in_srgb,var(--color-primary)_6%,var(--color-surface))]'
          : 'bg-surface hover:bg-sunken',
      )}
    >
      <div role="cell" className="sticky left-0 flex self-stretch bg-inherit">
        <TickLabel
          label={row.name}
          checked={selected}
          onToggle={() => onToggle(row)}
          className="flex-1 py-1.5 pr-2 pl-4"
        >
          <span className="flex min-w-0 flex-col">
            <span className="font-medium wrap-break-word">{row.name}</span>
            {row.refRange && <Typography variant="hint">Ref {row.refRange}</Typography>}
          </span>
        </TickLabel>
      </div>
      <ReadingCell reading={latest} unit={latest?.unit} />
      {hasTrends && trend === 'failed' && <FailedCells />}
      {hasTrends &&
        trend !== 'failed' &&
        RECENT_PLACES.map((place) => {
          const reading = trend === 'waiting' ? null : trend?.[place]
          // Without its unit it would be read in the row's.
          const unit = reading?.unit === row.unit ? undefined : reading?.unit
          // In a row measured in g/dL, a reading in g/L shows its unit and one in g/dL doesn't.
          return (
            <ReadingCell key={place} reading={reading} unit={unit} isRecent isLoading={trend === 'waiting'} />
          )
        })}
      <div role="cell">
        {row.nalvoId && (
          <Button
            variant="quiet"
            size="icon-sm"
            aria-label={`View ${row.name} history`}
            onClick={() => onShowHistory(row)}
          >
            <ChevronRight />
          </Button>
        )}
      </div>
    </div>
  )
})

/** Dashes would say that it was never measured before. */
const FailedCells = () => (
  <div role="cell" aria-colspan={RECENT_COUNT} className="col-span-3 @max-md/vitals:hidden">
    <Typography variant="hint">Couldn't load</Typography>
  </div>
)

interface ReadingCellProps {
  reading: TrendReading | null | undefined
  /**
   * Separate from the reading, because the caller decides whether a unit is shown.
   */
  unit: string | undefined
  /** One of the recent readings, which have a date and need a wide pane. */
  isRecent?: boolean
  /**
   * Takes precedence over the reading.
   */
  isLoading?: boolean
}

/**
 * The date appears under recent readings that have a value, so an empty place stays without one.
 */
const ReadingCell = ({ reading, unit, isRecent, isLoading }: ReadingCellProps) => (
  <div
    role="cell"
    className={cn('flex min-w-0 flex-col py-1.5 pr-2 wrap-break-word', isRecent && '@max-md/vitals:hidden')}
  >
    {isLoading ? (
      <span role="img" aria-label="Loading">
        <Spinner className="size-3 text-ink-faint" />
      </span>
    ) : (
      <ReadingValue value={reading?.value ?? ''} unit={unit} status={reading?.status ?? 'unknown'} />
    )}
    {isRecent && hasValue(reading) && <Typography variant="hint">{reading.date}</Typography>}
  </div>
)
