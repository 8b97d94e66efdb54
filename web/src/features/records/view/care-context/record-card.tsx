/*
 * Draws one record as a single wide button with its icon, title, badges, date and source. A click
 * goes through a handler that ignores the icon of a smart record and otherwise calls the parent's
 * callback, so the parent decides what opening means. The smart label, worked out once from the
 * type and the smart flag, drives both the mark on the icon and the badge that appears on hover or
 * focus.
 */
import { ChevronRight, FileText } from 'lucide-react'
import type { MouseEvent } from 'react'
import { Badge, dateFormat } from '@/core/ui'
import { SmartBadgeIcon, TruncatedText, type RecordView } from '../../kit'
import { smartRecordLabel, SourceChip } from '../labels'

/**
 * The locale is fixed because the function below relies on its order of month, day, year.
 */
const dateParts = dateFormat('en-US', { day: 'numeric', month: 'short', year: '2-digit' })

/** Such as "1 Sep 24". */
function cardDate(time: number): string {
  // "Sep 1, 24" splits at the space and at the comma with its space into Sep, 1 and 24, which are
  // put together again with the day first.
  const [month, day, year] = dateParts(time).split(/[\s,]+/)
  return `${day} ${month} ${year}`
}

export function RecordCard({ record, onOpen }: { record: RecordView; onOpen: () => void }) {
  const { title, typeCode, source, isSmart, totalVitals, createdAtEpoch, fileType } = record
  // A prescription type gets a label even when isSmart is false, so the mark on the icon doesn't
  // prove that isSmart is set.
  const smartLabel = smartRecordLabel(typeCode, isSmart)
  // The icon is part of the button, so its clicks arrive here too and are told apart by their
  // target. A key press has the button itself as target, so it opens the record in either case.
  const open = ({ target }: MouseEvent) => {
    if (!isSmart || !(target as Element).closest('[data-card-icon]')) onOpen()
  }
  return (
    <button
      type="button"
      onClick={open}
      className="group flex w-full items-center gap-3 rounded-lg border bg-surface p-3 text-left transition-colors hover:bg-sunken focus-visible:-outline-offset-2"
    >
      <span
        data-card-icon
        className="relative grid size-10 shrink-0 place-items-center rounded-md bg-hover text-ink-soft"
      >
        <FileText aria-hidden className="size-5" />
        {smartLabel && <SmartBadgeIcon aria-label={smartLabel} className="absolute -top-1 -right-1" />}
      </span>
      <span className="min-w-0 flex-1">
        <span className="flex min-h-5 items-center gap-2">
          <TruncatedText text={title} className="font-medium" />
          {fileType?.toUpperCase() === 'HTML' && <Badge>HTML</Badge>}
          {smartLabel && (
            <Badge
              tone="success"
              className="hidden group-hover:inline-flex group-focus-visible:inline-flex @max-2xl/records:hidden!"
            >
              <SmartBadgeIcon />
              {smartLabel}
            </Badge>
          )}
        </span>
        <span className="mt-0.5 flex flex-wrap items-center gap-x-1.5 text-xs text-ink-soft">
          {createdAtEpoch > 0 && <span>{cardDate(createdAtEpoch)}</span>}
          <SourceChip typeCode={typeCode} source={source} />
          {isSmart && totalVitals > 0 && <span>· {totalVitals} vitals</span>}
        </span>
      </span>
      <ChevronRight aria-hidden className="size-4 shrink-0 text-ink-faint" />
    </button>
  )
}
