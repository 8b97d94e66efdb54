/*
 * The vitals of one record are listed with search, status tabs and ticks, and the ticked ones can
 * be copied to a note. Rows pass through the search, then the tab, then the ticks, and the footer
 * counts and copies what is left. This state lives in the panel, above the collapsed and expanded
 * layouts, so it outlasts a switch between them. Expanding a row mounts a small list that asks for
 * that vital's trend.
 */
import { ChevronDown, PanelRightClose } from 'lucide-react'
import { memo, useCallback, useState } from 'react'
import { cn, Spinner } from '@/core/ui'
import { useRecordPatientId } from '../binding/sdk-context'
import { IconButton } from '../controls/icon-button'
import { matchesQuery, SearchInput } from '../controls/search-input'
import { Typography } from '../controls/typography'
import { SmartBadgeIcon } from '../pieces/art'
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
import { gridRowsToCopiedVitals, hasValue, readingsOfTrend, singleReadingsText } from '../smart/readings'
import type { SmartTableRow } from '../smart/types'
import { useParameterTrend, useSmartTable } from '../smart/use-vitals'

/**
 * One shared empty set, so that clearing an already empty selection keeps the same reference and
 * changes no state. It must not be mutated, which its type enforces.
 */
const NOTHING: ReadonlySet<string> = new Set()
const statusOf = (row: SmartTableRow) => row.latestStatus

/** The vitals read from a record, beside its document. Collapsing keeps search, tab and selection. */
export function SmartReportPanel({ recordId }: { recordId: string }) {
  const { status, table } = useSmartTable(recordId)
  // Taken from the whole table, before search and tab, so the tabs on offer don't change while
  // typing.
  const statuses = table.rows.map(statusOf)
  // Null until it is toggled. From then on the new button takes the focus from the one that it replaces.
  const [choice, setExpanded] = useState<boolean | null>(null)
  // Expanded until the user chooses otherwise. `choice` itself stays null, so the collapse button
  // doesn't grab the focus when the panel first opens.
  const isExpanded = choice ?? true
  const [search, setSearch] = useState('')
  const [tab, setTab] = useStatusTab(statuses)
  const [ticked, setTicked] = useState(NOTHING)
  // A single key, so opening one row's readings closes those of another.
  const [openKey, setOpenKey] = useState<string | null>(null)
  // Both callbacks keep their identity between renders, and update from the previous state rather
  // than a captured one. A new function each time would defeat `memo` on the rows.
  const toggle = useCallback((key: string) => setTicked((before) => toggled(before, key)), [])
  const toggleExpand = useCallback((key: string) => setOpenKey((open) => (open === key ? null : key)), [])

  // Must stay below the hooks above, since React needs them to run in the same order on each
  // render.
  if (!isExpanded)
    return (
      <aside className="shrink-0 border-l p-2">
        <IconButton
          icon={<SmartBadgeIcon className="size-4" />}
          label="Expand smart report panel"
          tooltip="Show smart report"
          aria-expanded={false}
          autoFocus
          variant="ghost"
          size="sm"
          onClick={() => setExpanded(true)}
        />
      </aside>
    )

  const found = table.rows.filter(({ name }) => matchesQuery(name, search))
  // `found` is kept apart from `shown` because the tabs count what the search finds in each
  // status, not just in the open one.
  const shown = found.filter((row) => isInTab(tab, row.latestStatus))
  // Built from the shown rows, so it follows their order and can't include a hidden one.
  const selected = shown.filter(({ key }) => ticked.has(key))
  // The length check keeps an empty list from counting as fully selected, since 0 equals 0.
  const allSelected = shown.length > 0 && selected.length === shown.length
  // Wraps a setter so that changing the search or tab also drops the ticks. Otherwise a tick made
  // under one filter could return unseen under another. With Potassium ticked, searching for "HB"
  // leaves 0 of 1 selected.
  const clearing =
    <T,>(set: (value: T) => void) =>
    (value: T) => {
      set(value)
      setTicked(NOTHING)
    }

  return (
    <aside aria-label="Smart Report" className="flex w-85 max-w-1/2 shrink-0 flex-col border-l">
      <header className="space-y-2 border-b px-4 pt-1.5 pb-3">
        <div className="flex items-center gap-2">
          <SmartBadgeIcon className="size-4" />
          <Typography variant="subheading" as="h3" className="flex-1">
            Smart Report
          </Typography>
          <IconButton
            icon={<PanelRightClose />}
            label="Collapse smart report panel"
            aria-expanded
            autoFocus={choice !== null}
            variant="ghost"
            size="sm"
            onClick={() => setExpanded(false)}
          />
        </div>
        <SearchInput value={search} onChange={clearing(setSearch)} placeholder="Search vitals" />
        <StatusTabs statuses={statuses} counted={found.map(statusOf)} tab={tab} onSelect={clearing(setTab)} />
      </header>
      <div className="min-h-0 flex-1 overflow-y-auto">
        {status === 'loading' && <PanelMessage busy />}
        {status === 'error' && <PanelMessage>Couldn't load vitals summary.</PanelMessage>}
        {status === 'loaded' && shown.length === 0 && <PanelMessage>No vitals match.</PanelMessage>}
        <ul className="divide-y">
          {shown.map((row) => (
            <SmartReportVitalRow
              key={row.key}
              row={row}
              selected={ticked.has(row.key)}
              expanded={row.key === openKey}
              onToggle={toggle}
              onToggleExpand={toggleExpand}
            />
          ))}
        </ul>
      </div>
      <SelectionFooter
        selectedCount={selected.length}
        total={shown.length}
        allSelected={allSelected}
        onToggleAll={() => setTicked(allSelected ? NOTHING : new Set(shown.map(({ key }) => key)))}
      >
        <CopyVitalsButton
          text={singleReadingsText(selected)}
          rows={gridRowsToCopiedVitals(selected)}
          onCopied={() => setTicked(NOTHING)}
        />
      </SelectionFooter>
    </aside>
  )
}

interface VitalRowProps {
  row: SmartTableRow
  selected: boolean
  expanded: boolean
  onToggle: (key: string) => void
  onToggleExpand: (key: string) => void
}

/**
 * Memoised, so ticking one vital re-renders that row and not the others, provided that the row
 * objects stay the same. The callbacks take the key, which lets all rows share them. The chevron
 * appears only for a vital with an id to look up its trend, but its column keeps its width so that
 * values line up.
 */
const SmartReportVitalRow = memo(function SmartReportVitalRow(props: VitalRowProps) {
  const { row, selected, expanded, onToggle, onToggleExpand } = props
  // The first cell is the one shown. It is undefined for a row without cells, and then the value
  // column is left out.
  const [latest] = row.cells
  return (
    <li className={selected ? 'bg-primary/5' : 'hover:bg-sunken'}>
      <div className="flex items-center gap-1 pr-2">
        <TickLabel checked={selected} onToggle={() => onToggle(row.key)} className="flex-1 py-2 pl-4">
          <span className="flex min-w-0 flex-1 flex-col">
            {row.name}
            {row.refRange && <Typography variant="hint">Ref {row.refRange}</Typography>}
          </span>
          {latest && (
            <span className="flex max-w-1/2 flex-col text-right">
              <ReadingValue value={latest.value} unit={latest.unit} status={row.latestStatus} />
              {hasValue(latest) && <Typography variant="hint">{latest.date}</Typography>}
            </span>
          )}
        </TickLabel>
        <span className="w-7 shrink-0">
          {row.nalvoId && (
            <IconButton
              icon={<ChevronDown className={cn('transition-transform', expanded && 'rotate-180')} />}
              label={expanded ? 'Collapse readings' : 'Show latest readings'}
              aria-expanded={expanded}
              tooltip={false}
              variant="ghost"
              size="sm"
              onClick={() => onToggleExpand(row.key)}
            />
          )}
        </span>
      </div>
      {expanded && (
        <div className="mx-4 mb-3 rounded-md border bg-sunken px-3 py-2">
          <LatestReadings row={row} />
        </div>
      )}
    </li>
  )
})

/**
 * Mounted only while its row is expanded, so a trend isn't asked for until someone wants it. The
 * patient comes from the record that the row is anchored to, who may be a linked one.
 */
function LatestReadings({ row }: { row: SmartTableRow }) {
  const { status, data } = useParameterTrend(row.nalvoId, useRecordPatientId(row.anchorRecordId))
  // Readings come newest first, so this keeps the latest three. One without a value takes a place
  // too, and shows no date.
  const readings = readingsOfTrend(data).slice(0, 3)
  if (status === 'loading') return <Spinner className="mx-auto text-ink-soft" />
  if (readings.length === 0) return <Typography variant="hint">No readings available</Typography>
  return (
    <>
      <Typography variant="eyebrow">LATEST READINGS FOR {row.name.toUpperCase()}</Typography>
      <ul className="mt-1 grid grid-cols-3 gap-2">
        {readings.map(({ value, unit, status, date }, place) => (
          <li key={place} className="flex flex-col">
            {/* Bare numbers would be read in the report's unit. */}
            <ReadingValue value={value} unit={unit === row.unit ? undefined : unit} status={status} />
            {value && <Typography variant="hint">{date}</Typography>}
          </li>
        ))}
      </ul>
    </>
  )
}
