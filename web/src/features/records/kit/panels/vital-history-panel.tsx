/*
 * Shows the stored readings of one vital as a scrolling table with tabs, ticks and a copy footer.
 * The record's detail is loaded first and the vital looked up in it; only then does `History` ask
 * for the trend, using the vital's `nalvoId` and the patient of the record. The trend becomes
 * `readings`, the tab narrows those to `shown`, and the ticked ones among them become `selected`,
 * which is what the footer counts and copies. Ticks are kept in `History`, above the table, so
 * they survive both scrolling and a change of tab. A failed trend leaves the panel and reports the
 * failure in a toast.
 */
import { useVirtualizer } from '@tanstack/react-virtual'
import { memo, useCallback, useEffect, useEffectEvent, useMemo, useRef, useState } from 'react'
import { counted } from '@common/counted.ts'
import { Badge, Button, cn } from '@/core/ui'
import { useRecordPatientId } from '../binding/sdk-context'
import { Typography } from '../controls/typography'
import { BackButton } from '../pieces/back-button'
import { PanelMessage } from '../pieces/states'
import {
  CopyVitalsButton,
  isInTab,
  ReadingValue,
  SelectionFooter,
  StatusTabs,
  TickLabel,
  toggled,
  useStatusTab,
} from '../pieces/vital-selection'
import { useSmartRecordsActions } from '../smart/actions'
import { hasValue, readingsOfTrend, toCopiedVitals } from '../smart/readings'
import { isOutOfRange } from '../smart/status'
import type { SmartVital, TrendReading } from '../smart/types'
import { useRecordDetail } from '../smart/use-record-detail'
import { forgetSmartTable, useParameterTrend } from '../smart/use-vitals'

interface VitalHistoryPanelProps {
  /** The record whose smart report holds the vital. */
  recordId: string
  /**
   * Matched against the `id` of the record's vitals, not against the separate `vitalId` field that
   * a vital also has.
   */
  vitalId: string
  /**
   * When given, an original record opens as 'careContext' instead of 'history', and this id goes
   * along with it.
   */
  caseId?: string
}

/** Every reading of one vital over time, the newest first. */
export function VitalHistoryPanel({ recordId, vitalId, caseId }: VitalHistoryPanelProps) {
  const { back } = useSmartRecordsActions()
  const { status, vitals } = useRecordDetail(recordId)
  const vital = vitals.find(({ id }) => id === vitalId)
  // Has to come before the lookup result is used, or a vital that is still loading would be
  // reported as not found. The `History` below is keyed by record and vital, so another vital
  // starts with fresh ticks and tab.
  if (status === 'loading') return <PanelMessage busy />
  return (
    <section className="flex size-full min-h-0 min-w-0 flex-1 flex-col">
      <div className="px-4 pt-2">
        <BackButton onClick={back} />
      </div>
      {vital ? (
        <History key={`${recordId}:${vitalId}`} recordId={recordId} vital={vital} caseId={caseId} />
      ) : (
        <PanelMessage>Vital not found.</PanelMessage>
      )}
    </section>
  )
}

/**
 * Builds the text to copy, a bold heading followed by a line for each reading that has a value.
 * Name "Pulse", value "72", unit "bpm" and date "3 May" give "Pulse: 72 bpm (3 May)"; with an
 * empty date the brackets are left out too.
 */
function historyText(name: string, readings: readonly TrendReading[]): string {
  const lines = readings
    .filter(hasValue)
    .map(({ value, unit, date }) => `${name}: ${value} ${unit}${date && ` (${date})`}`)
  return [`**${name} — Historical data:**`, ...lines].join('\n')
}

/**
 * One shared empty set, so clearing ticks that are already clear keeps the same reference and
 * React sees no change of state.
 */
const NOTHING: ReadonlySet<TrendReading> = new Set()

function History({ recordId, vital, caseId }: { recordId: string; vital: SmartVital; caseId?: string }) {
  const { back, onToast, openOriginal } = useSmartRecordsActions()
  const trend = useParameterTrend(vital.nalvoId, useRecordPatientId(recordId))
  // Ticks are matched by object identity, so the list must not be rebuilt on every render; it
  // changes only with the trend's data.
  const readings = useMemo(() => readingsOfTrend(trend.data), [trend.data])
  // Taken from all readings rather than the shown ones, so the choice of a tab doesn't alter which
  // tabs are offered or their counts.
  const statuses = useMemo(() => readings.map(({ status }) => status), [readings])
  const [tab, setTab] = useStatusTab(statuses)
  const shown = useMemo(() => readings.filter(({ status }) => isInTab(tab, status)), [readings, tab])
  // Holds the reading objects themselves. "Select all" replaces the whole set with the shown
  // readings, and unticking it or copying empties the set, so these also drop ticks made under
  // other tabs.
  const [ticked, setTicked] = useState(NOTHING)
  // Selections under another tab are kept, but neither counted nor copied.
  const selected = shown.filter((reading) => ticked.has(reading))
  // The length check matters for an empty list, where 0 === 0 would otherwise count as everything
  // selected.
  const allSelected = shown.length > 0 && selected.length === shown.length

  // An effect event sees the latest `back` and `onToast` without being a dependency, so new
  // versions of these callbacks can't run the effect again and go back twice.
  const leave = useEffectEvent(() => {
    back()
    onToast('Failed to load vital history', 'error')
  })
  const hasFailed = trend.status === 'error'
  useEffect(() => {
    if (hasFailed) leave()
  }, [hasFailed])

  // Needs no dependencies because it works from the previous set. Its fixed identity lets the
  // memoized rows skip rendering when another row is ticked.
  const toggle = useCallback((reading: TrendReading) => setTicked((before) => toggled(before, reading)), [])
  // The `id` is the one carried by the clicked reading, not the `recordId` of this panel.
  const viewRecord = useCallback(
    (id: string) => {
      forgetSmartTable(id)
      openOriginal(id, caseId ? 'careContext' : 'history', vital.id, caseId)
    },
    [openOriginal, caseId, vital.id],
  )

  const { name, refRange, vitalId, nalvoId } = vital
  // Counts over all tabs, like the total beside it.
  const outOfRange = readings.filter(isOutOfRange).length
  return (
    <>
      <header className="space-y-2 px-4 pt-1 pb-3">
        <div className="@container flex flex-wrap items-center gap-x-2">
          <Typography variant="heading" as="h2" className="min-w-0">
            {name}
          </Typography>
          {refRange && <Badge>Ref: {refRange}</Badge>}
          <Typography variant="hint" className="ml-auto shrink-0 @max-sm:hidden">
            Viewing vital history
          </Typography>
        </div>
        {trend.status === 'loaded' && (
          <Typography variant="caption" as="p" className="-mt-1.5">
            {counted(readings.length, 'reading')}
            {outOfRange > 0 && (
              <>
                {' · '}
                <span className="font-medium text-danger">{outOfRange} out of range</span>
              </>
            )}
          </Typography>
        )}
        <StatusTabs statuses={statuses} tab={tab} onSelect={setTab} />
      </header>
      <div className="flex min-h-0 flex-1 flex-col border-t">
        {trend.status === 'loading' && <PanelMessage busy>Loading vital history…</PanelMessage>}
        {trend.status === 'loaded' && readings.length === 0 && (
          <PanelMessage>No historical data available for this vital.</PanelMessage>
        )}
        {readings.length > 0 && (
          <ReadingsTable
            key={tab}
            readings={shown}
            ticked={ticked}
            onToggle={toggle}
            onViewRecord={viewRecord}
          />
        )}
      </div>
      <SelectionFooter
        selectedCount={selected.length}
        total={readings.length}
        allSelected={allSelected}
        onToggleAll={() => setTicked(allSelected ? NOTHING : new Set(shown))}
      >
        <CopyVitalsButton
          text={historyText(name, selected)}
          rows={toCopiedVitals({ name, refRange, vitalId, nalvoId, unit: '', source: 'history' }, selected)}
          onCopied={() => setTicked(NOTHING)}
        />
      </SelectionFooter>
    </>
  )
}

interface RowActions {
  onToggle: (reading: TrendReading) => void
  onViewRecord: (recordId: string) => void
}

/**
 * The table is keyed by the tab, so a change of tab mounts it anew and the list starts at the top.
 */
interface ReadingsTableProps extends RowActions {
  readings: readonly TrendReading[]
  ticked: ReadonlySet<TrendReading>
}

/**
 * The row's minimum of 49px plus its 1px bottom border. It is the estimate until a row is rendered
 * and measured, so 200 readings start out as a list 10,000px high.
 */
const ROW_HEIGHT = 50

/** Only the rows in view are rendered. */
function ReadingsTable({ readings, ticked, ...actions }: ReadingsTableProps) {
  // The scrolling element. The virtualizer reads it through a function because it is still null
  // during the first render.
  const body = useRef<HTMLDivElement>(null)
  // oxlint-disable-next-line react/incompatible-library -- only matters to the React Compiler, which is not used
  const rows = useVirtualizer({
    count: readings.length,
    getScrollElement: () => body.current,
    estimateSize: () => ROW_HEIGHT,
    overscan: 5,
  })
  // The header and the body both reserve the scrollbar's gutter, and the 88px column equals the
  // `w-22` of the rows, which keeps the headings above their columns.
  return (
    <>
      <div className="grid shrink-0 grid-cols-[1fr_1fr_88px] overflow-hidden border-b bg-sunken px-4 py-1.5 [scrollbar-gutter:stable]">
        <Typography variant="eyebrow" className="pl-7">
          READING
        </Typography>
        <Typography variant="eyebrow" className="pl-3.5">
          DATE
        </Typography>
      </div>
      <div ref={body} className="min-h-0 flex-1 overflow-y-auto [scrollbar-gutter:stable]">
        <ul className="relative" style={{ height: rows.getTotalSize() }}>
          {rows.getVirtualItems().map(({ index, start }) => (
            <li
              key={index}
              data-index={index}
              ref={rows.measureElement}
              className="absolute w-full"
              style={{ top: start }}
            >
              <VitalHistoryRow
                reading={readings[index]!}
                selected={ticked.has(readings[index]!)}
                {...actions}
              />
            </li>
          ))}
        </ul>
      </div>
    </>
  )
}

/**
 * The "View record" button sits outside the label, so clicking it doesn't tick the row. Its span
 * keeps its width when there is no button, which holds the columns in place.
 */
const VitalHistoryRow = memo(function VitalHistoryRow({
  reading,
  selected,
  onToggle,
  onViewRecord,
}: RowActions & { reading: TrendReading; selected: boolean }) {
  // An empty value hides the date as well, so both columns then show a dash.
  const { value, unit, status, date, recordId } = reading
  return (
    <div className={cn('flex items-center border-b pr-4', selected ? 'bg-primary/5' : 'hover:bg-sunken')}>
      <TickLabel checked={selected} onToggle={() => onToggle(reading)} className="min-h-[49px] flex-1 pl-4">
        <span className="grid flex-1 grid-cols-2">
          <ReadingValue value={value} unit={unit} status={status} />
          <span className="text-ink-soft">{(value && date) || '—'}</span>
        </span>
      </TickLabel>
      <span className="w-22 shrink-0 text-right">
        {recordId && (
          <Button variant="link" size="sm" onClick={() => onViewRecord(recordId)}>
            View record
          </Button>
        )}
      </span>
    </div>
  )
})
