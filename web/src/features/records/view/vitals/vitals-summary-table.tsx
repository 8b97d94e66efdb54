/*
 * Lists a record's vitals in a grid that can be narrowed by name or to out-of-range readings, and
 * lets the doctor tick rows to copy. The rows come in as props, while the filter and the ticks are
 * state here, and `shown` is derived from rows and filter. The footer's counts and the copy
 * buttons work from the ticked rows within `shown`, so a row that is filtered out is neither
 * counted nor copied. A filter change and a finished copy both clear the ticks.
 */
import { useCallback, useMemo, useState } from 'react'
import { Switch } from '@/core/ui'
import {
  isOutOfRange,
  PanelMessage,
  SearchInput,
  SelectionFooter,
  toggled,
  useSmartRecordsActions,
  type SmartTableRow,
} from '../../kit'
import { NO_TICKS, useTicks } from '../state/use-ticks'
import { CopyReadingsButtons } from './copy-readings-buttons'
import { useVitalTrends } from './vital-trends'
import { VitalsGrid } from './vitals-grid'

interface VitalsSummaryTableProps {
  recordId: string
  caseId?: string
  rows: readonly SmartTableRow[]
}

export function VitalsSummaryTable({ recordId, caseId, rows }: VitalsSummaryTableProps) {
  const { openHistory } = useSmartRecordsActions()
  const trends = useVitalTrends(recordId)
  const [filter, setFilter] = useState({ search: '', onlyOutOfRange: false })
  const [ticked, setTicked] = useTicks()
  const shown = useMemo(() => {
    const query = filter.search.toLowerCase()
    return rows.filter(
      ({ name, latestStatus: status }) =>
        (!filter.onlyOutOfRange || isOutOfRange({ status })) && name.toLowerCase().includes(query),
    )
  }, [rows, filter])
  // Looks at the unfiltered rows, so the value passed to the grid stays the same while the doctor
  // types a search.
  const hasTrends = useMemo(() => rows.some(({ nalvoId }) => nalvoId), [rows])
  const selected = shown.filter(({ key }) => ticked.has(key))
  // Also true when nothing is shown, as 0 === 0; toggling all then just sets NO_TICKS.
  const allSelected = selected.length === shown.length

  // Takes only the field that changed and keeps the other. The ticks go too, so that a row ticked
  // under one filter can't turn up selected again under a later one.
  function changeFilter(change: Partial<typeof filter>): void {
    setFilter({ ...filter, ...change })
    setTicked(NO_TICKS)
  }
  // The updater form reads the latest ticks, so the callback needn't depend on them and doesn't
  // change with each tick.
  const toggle = useCallback(
    (row: SmartTableRow) => setTicked((before) => toggled(before, row.key)),
    [setTicked],
  )
  const showHistory = useCallback(
    (row: SmartTableRow) => openHistory(row.anchorRecordId, row.anchorVitalId, 'smart', caseId),
    [openHistory, caseId],
  )

  return (
    <>
      <div className="flex shrink-0 flex-wrap items-center justify-between gap-x-4 gap-y-1.5 px-4 py-2">
        <SearchInput
          placeholder="Search by vital"
          className="max-w-60 min-w-36 flex-1"
          value={filter.search}
          onChange={(search) => changeFilter({ search })}
        />
        <label className="flex items-center gap-2 text-xs whitespace-nowrap">
          Out of range readings
          <Switch
            checked={filter.onlyOutOfRange}
            onCheckedChange={(onlyOutOfRange) => changeFilter({ onlyOutOfRange })}
          />
        </label>
      </div>
      {shown.length === 0 ? (
        <PanelMessage>No vitals match.</PanelMessage>
      ) : (
        <VitalsGrid
          rows={shown}
          selected={ticked}
          trends={trends}
          hasTrends={hasTrends}
          onToggle={toggle}
          onShowHistory={showHistory}
        />
      )}
      <SelectionFooter
        selectedCount={selected.length}
        total={shown.length}
        allSelected={allSelected}
        onToggleAll={() => setTicked(allSelected ? NO_TICKS : new Set(shown.map(({ key }) => key)))}
      >
        <CopyReadingsButtons rows={selected} trends={trends} onCopied={() => setTicked(NO_TICKS)} />
      </SelectionFooter>
    </>
  )
}
