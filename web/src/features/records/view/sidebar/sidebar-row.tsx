/*
 * Renders the two kinds of sidebar rows on one shared button. CaseRow and RecordRow choose the
 * leading picture, the line under the title and what a click does, and RowButton adds the
 * highlighting, the active state and the "Latest" badge. The arrow keys move the focus between
 * rows through the DOM, which needs the list element marked with data-record-list around them.
 */
import { Folder } from 'lucide-react'
import { memo, type KeyboardEvent, type ReactNode } from 'react'
import { counted } from '@common/counted.ts'
import { Badge, cn, SearchHighlight } from '@/core/ui'
import { DateTile, formatRecordDate, retryFailedLoads, TruncatedText, Typography } from '../../kit'
import { joinWithDots, smartRecordLabel, SmartStar, SourceChip } from '../labels'
import type { SidebarRow } from './rows'

interface RowState {
  isLatest: boolean
  isActive: boolean
  /** The search text. */
  highlight: string
}

type CaseRowProps = Extract<SidebarRow, { kind: 'case' }> & RowState & { onSelect: (id: string) => void }

/** Other visit types show their first two letters. */
const VISIT_TYPE_SHORT_LABELS = new Map([['EM', 'ER']])

/**
 * An empty context says so before anything else. During a search through records the match count
 * replaces the date; otherwise the date is left out when it is null.
 */
function caseSubLine({ recordCount, matchCount, date }: CaseRowProps): string {
  if (recordCount === 0) return 'No records available'
  const count = counted(recordCount, 'record')
  if (matchCount !== undefined) return `${matchCount} of ${count} match`
  return joinWithDots(date !== null && `Updated ${formatRecordDate(date)}`, count)
}

/**
 * The row's fields arrive as separate props, so memo compares their values and skips the render
 * even when the row objects have been rebuilt.
 */
export const CaseRow = memo(function CaseRow(props: CaseRowProps) {
  const code = props.typeCode.toUpperCase()
  // "em" gives "ER", and "abc" would give "AB". An empty code leaves an empty string, and the
  // folder icon takes its place.
  const shortLabel = VISIT_TYPE_SHORT_LABELS.get(code) ?? code.slice(0, 2)
  const avatar = (
    <span className="grid size-9 shrink-0 place-items-center rounded-full bg-info-soft text-xs font-semibold text-info-strong">
      {shortLabel || <Folder aria-hidden className="size-4" />}
    </span>
  )
  // A context without records cannot be clicked, and the arrow keys pass over it.
  return (
    <RowButton
      {...props}
      leading={avatar}
      disabled={props.recordCount === 0}
      onClick={() => props.onSelect(props.id)}
    >
      <Typography variant="caption" className="max-w-full truncate">
        {caseSubLine(props)}
      </Typography>
    </RowButton>
  )
})

type RecordRowProps = Extract<SidebarRow, { kind: 'record' }> &
  RowState & { onSelect: (id: string, isSmart: boolean) => void }

export const RecordRow = memo(function RecordRow(props: RecordRowProps) {
  const { id, date, typeCode, source, isSmart, isActive, onSelect } = props
  const smartLabel = smartRecordLabel(typeCode, isSmart)
  // Clicking the row that is already open retries the loads that failed instead of selecting it
  // again.
  return (
    <RowButton
      {...props}
      leading={<DateTile epoch={date ?? 0} sub="month" />}
      mark={smartLabel && <SmartStar label={smartLabel} />}
      onClick={() => (isActive ? retryFailedLoads() : onSelect(id, isSmart))}
    >
      <SourceChip typeCode={typeCode} source={source} />
    </RowButton>
  )
})

interface RowButtonProps extends RowState {
  title: string
  leading: ReactNode
  /** Shown after the title. */
  mark?: ReactNode
  disabled?: boolean
  onClick: () => void
  children: ReactNode
}

/**
 * Takes only the props it names. Callers spread their whole props into it, and the remaining
 * fields never reach the button element.
 */
function RowButton({
  title,
  leading,
  mark,
  isActive,
  isLatest,
  highlight,
  disabled,
  onClick,
  children,
}: RowButtonProps) {
  return (
    <button
      type="button"
      aria-current={isActive}
      disabled={disabled}
      onClick={onClick}
      onKeyDown={moveFocus}
      className={cn(
        'flex w-full items-center gap-3 rounded-md px-2 py-1.5 text-left focus-visible:-outline-offset-2 disabled:opacity-60',
        isActive ? 'bg-primary/10 shadow-[inset_2px_0_var(--color-primary)]' : 'not-disabled:hover:bg-hover',
      )}
    >
      {leading}
      <span className="flex min-w-0 flex-1 flex-col items-start">
        <span className="flex w-full items-center gap-1.5">
          <TruncatedText text={title} className="font-medium">
            <SearchHighlight text={title} query={highlight} className="rounded-xs bg-warning-line text-ink" />
          </TruncatedText>
          {mark}
          {isLatest && (
            <Badge tone="primary" className="ml-auto h-4 px-1 text-[10px]">
              Latest
            </Badge>
          )}
        </span>
        {children}
      </span>
    </button>
  )
}

function moveFocus(event: KeyboardEvent<HTMLElement>): void {
  if (event.key !== 'ArrowDown' && event.key !== 'ArrowUp') return
  // Throws if a row is rendered outside a data-record-list element, since there is then no list to
  // search.
  const list = event.currentTarget.closest('[data-record-list]')!
  // Queried on each key press, so it includes rows added by growing the list, and it follows the
  // screen order across months.
  const rows = [...list.querySelectorAll<HTMLElement>('button:not(:disabled)')]
  // Past either end the index finds nothing: ArrowUp on the first row reads index -1, which is
  // undefined.
  const next = rows[rows.indexOf(event.currentTarget) + (event.key === 'ArrowDown' ? 1 : -1)]
  if (!next) return
  // Stops the arrow key from also scrolling the list. At the ends this is not reached, so the key
  // keeps its normal effect.
  event.preventDefault()
  next.focus()
}
