/*
 * Holds the small pieces that lists of records are built from: filter chips, date tiles and
 * sidebar rows. They keep no state; the parent passes what is active or selected and gets the id
 * back through `onSelect`. Since the id is handed back, one callback can serve a whole list, and a
 * stable one lets the memoized items skip rendering.
 */
import { Check } from 'lucide-react'
import { memo } from 'react'
import { cn, dateFormat } from '@/core/ui'
import { Typography } from '../controls/typography'

interface FilterChipProps<Id extends string> {
  id: Id
  label: string
  /**
   * Left out, the chip shows the label alone; a zero is still shown. "All" with 12 reads "All
   * (12)", and with 0 "All (0)".
   */
  count?: number
  active: boolean
  onSelect: (id: Id) => void
}

function Chip<Id extends string>({ id, label, count, active, onSelect }: FilterChipProps<Id>) {
  return (
    <button
      type="button"
      aria-pressed={active}
      onClick={() => onSelect(id)}
      className={cn(
        'h-7 shrink-0 rounded-full border px-2.5 text-xs font-medium whitespace-nowrap transition-colors',
        active
          ? 'border-primary/30 bg-primary/10 text-foreground-primary-default'
          : 'bg-surface text-ink-soft hover:bg-hover',
      )}
    >
      {count === undefined ? label : `${label} (${count})`}
    </button>
  )
}

/**
 * `memo` would lose the type parameter, so the cast restores it and ties the type of `id` to what
 * `onSelect` accepts.
 */
export const FilterChip = memo(Chip) as typeof Chip

const DateColumn = ({ day, sub }: { day: string | number; sub: string }) => (
  <span className="flex size-9 shrink-0 flex-col items-center justify-center rounded-md bg-sunken">
    <span className="text-sm/4 font-semibold tabular-nums">{day}</span>
    <span className="text-[10px]/3 font-medium text-ink-soft">{sub}</span>
  </span>
)

/**
 * Created once for the module rather than for each tile.
 */
const subFormats = {
  weekday: dateFormat('en-US', { weekday: 'short' }),
  month: dateFormat('en-US', { month: 'short' }),
}

interface DateTileProps {
  /** Milliseconds; 0 for an undated record. */
  epoch: number
  /**
   * Chooses the small line under the day: the weekday by default, or the month.
   */
  sub?: keyof typeof subFormats
}

export const DateTile = memo(function DateTile({ epoch, sub = 'weekday' }: DateTileProps) {
  // Must come before any formatting, since 0 would otherwise appear as a date around 1 January
  // 1970.
  if (!epoch) return <DateColumn day="—" sub="" />
  // The day in the local time zone, padded to two digits, so 5 becomes "05".
  const day = String(new Date(epoch).getDate()).padStart(2, '0')
  return <DateColumn day={day} sub={subFormats[sub](epoch).toUpperCase()} />
})

interface SidebarItemProps {
  id: string
  dayNumber: string | number
  weekday: string
  countLabel: string
  summary: string
  selected: boolean
  onSelect: (id: string) => void
}

/**
 * `texts` gathers the four display fields, which are shown as given; nothing is formatted here.
 */
export const SidebarItem = memo(function SidebarItem({ id, selected, onSelect, ...texts }: SidebarItemProps) {
  return (
    <button
      type="button"
      aria-pressed={selected}
      onClick={() => onSelect(id)}
      className={cn(
        'flex w-full items-center gap-3 rounded-md p-2 text-left transition-colors',
        selected ? 'bg-primary/10' : 'hover:bg-hover',
      )}
    >
      <DateColumn day={texts.dayNumber} sub={texts.weekday} />
      <span className="flex min-w-0 flex-1 flex-col">
        <Typography variant="subheading" as="span" className="truncate">
          {texts.countLabel}
        </Typography>
        <Typography variant="caption" className="truncate">
          {texts.summary}
        </Typography>
      </span>
      {selected && <Check aria-hidden className="size-4 shrink-0 text-primary" />}
    </button>
  )
})
