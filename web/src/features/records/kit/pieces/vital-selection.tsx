/** Shared by the lists of vitals: their filter tabs, checkboxes and footer. */
import { useState, type ReactNode } from 'react'
import { ButtonWrapper, Checkbox, cn } from '@/core/ui'
import type { CopiedVitalRow, VitalStatus } from '../smart/types'
import { isOutOfRange } from '../smart/status'
import { anchorBelow, useCopyToNote } from '../smart/use-copy-to-note'
import { FilterChip } from './list-items'

type StatusTab = 'all' | 'oor' | 'none'

export function isInTab(tab: StatusTab, status: VitalStatus): boolean {
  if (tab === 'all') return true
  return tab === 'oor' ? isOutOfRange({ status }) : status === 'unknown'
}

const TABS = [
  { id: 'all', label: 'All' },
  { id: 'oor', label: 'Out of range' },
  { id: 'none', label: 'No interpretation' },
] as const

/** The chosen tab, or "all" once nothing is left under it. */
export function useStatusTab(statuses: readonly VitalStatus[]) {
  const [tab, setTab] = useState<StatusTab>('all')
  if (tab !== 'all' && !statuses.some((status) => isInTab(tab, status))) setTab('all')
  return [tab, setTab] as const
}

interface StatusTabsProps {
  /** Determines which tabs are shown. */
  statuses: readonly VitalStatus[]
  /** The statuses to count, when a search has narrowed the list. */
  counted?: readonly VitalStatus[]
  tab: StatusTab
  onSelect: (tab: StatusTab) => void
}

export function StatusTabs({ statuses, counted = statuses, tab, onSelect }: StatusTabsProps) {
  const tabs = TABS.filter(({ id }) => statuses.some((status) => isInTab(id, status)))
  if (tabs.length < 2) return null
  return (
    <div role="group" aria-label="Filter readings" className="flex flex-wrap gap-1.5">
      {tabs.map(({ id, label }) => {
        const count = counted.filter((status) => isInTab(id, status)).length
        return (
          <FilterChip key={id} id={id} label={label} count={count} active={id === tab} onSelect={onSelect} />
        )
      })}
    </div>
  )
}

export function toggled<T>(set: ReadonlySet<T>, member: T): ReadonlySet<T> {
  const next = new Set(set)
  if (!next.delete(member)) next.add(member)
  return next
}

interface TickLabelProps {
  checked: boolean
  onToggle: () => void
  /** The checkbox's name, where the content doesn't say enough. */
  label?: string
  className?: string
  children: ReactNode
}

/** A checkbox with content that toggles it too. Enter works as well as Space. */
export function TickLabel({ checked, onToggle, label, className, children }: TickLabelProps) {
  return (
    <label className={cn('flex min-w-0 cursor-pointer items-center gap-3', className)}>
      <Checkbox
        aria-label={label}
        checked={checked}
        onCheckedChange={onToggle}
        onKeyDown={(event) => event.key === 'Enter' && onToggle()}
      />
      {children}
    </label>
  )
}

/** Out of range it is coloured, and marked with an arrow for those who can't distinguish the colour. */
export function ReadingValue({ value, unit, status }: { value: string; unit?: string; status: VitalStatus }) {
  if (!value.trim()) return <span className="text-ink-faint">—</span>
  const isFlagged = isOutOfRange({ status })
  return (
    <span>
      <span className={cn('font-medium tabular-nums', isFlagged && 'text-danger')}>
        {value}
        {isFlagged && (
          <span role="img" aria-label={status} className="ml-0.5 text-xs">
            {status === 'high' ? '↑' : '↓'}
          </span>
        )}
      </span>
      {unit && <span className="text-xs text-ink-soft"> {unit}</span>}
    </span>
  )
}

interface SelectionFooterProps {
  selectedCount: number
  total: number
  allSelected: boolean
  onToggleAll: () => void
  /** The copy buttons. */
  children: ReactNode
}

export function SelectionFooter({
  selectedCount,
  total,
  allSelected,
  onToggleAll,
  children,
}: SelectionFooterProps) {
  return (
    <footer className="flex shrink-0 flex-wrap items-center justify-end gap-x-2 gap-y-1 border-t px-4 py-2 text-xs whitespace-nowrap">
      {selectedCount > 0 && (
        <TickLabel checked={allSelected} onToggle={onToggleAll} className="gap-2">
          Select all
        </TickLabel>
      )}
      <span className="ml-auto text-ink-soft tabular-nums">
        {selectedCount} of {total} selected
      </span>
      <div className="flex flex-wrap justify-end gap-x-2 gap-y-1">{children}</div>
    </footer>
  )
}

interface CopyVitalsButtonProps {
  text: string
  /** The button is disabled while there are none. */
  rows: CopiedVitalRow[]
  onCopied: () => void
}

export function CopyVitalsButton({ text, rows, onCopied }: CopyVitalsButtonProps) {
  const { copy, isCopying, canCopy } = useCopyToNote()
  async function copyFrom(button: Element) {
    if (await copy(text, anchorBelow(button), rows)) onCopied()
  }
  return (
    <ButtonWrapper
      size="sm"
      isLoading={isCopying}
      disabled={!canCopy || rows.length === 0}
      onClick={(event) => void copyFrom(event.currentTarget).catch(console.error)}
    >
      Copy to note
    </ButtonWrapper>
  )
}
