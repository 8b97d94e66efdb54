/*
 * Lets the user act on one section of a note: delete it, add or show table columns, and settle
 * conflicting rows; a badge shows its state. The editing controls receive only a `NodePlace` and
 * look the section up on click, through `changeNode` or `deleteViewNode`, so they need no node
 * from an earlier render. Changes to tables and rows start from offsets inside the section, which
 * become document positions by adding `section.pos + 1`.
 */
import { Trash2 } from 'lucide-react'
import { memo, useRef, useState } from 'react'
import { counted } from '@common/counted.ts'
import { Button, cn, ConfirmDialog, Hint, Spinner } from '@/core/ui'
import { resolveConflict, type NodeAttrs, type TableColumn, type TableConfig } from '@/features/note/blocks'
import { setNodeAttributes } from '../../editing/transactions'
import { changeNode, deleteViewNode, type NodePlace } from '../shared/view-node'
import { addCustomColumn, showColumn } from '../table/column-operations'
import { headerButton, HeaderMenu } from './header-menu'
import { findAddColumnTable, findConflictRows } from './section-content'

export const SectionDeleteButton = memo(function SectionDeleteButton({ place }: { place: NodePlace }) {
  const buttonRef = useRef<HTMLButtonElement>(null)
  const [isAsking, setIsAsking] = useState(false)

  // Waits a frame before focusing, so that React can take the dialog away first. The button may be
  // gone by then, hence the `?.`.
  const closeDialog = () => {
    setIsAsking(false)
    requestAnimationFrame(() => buttonRef.current?.focus())
  }

  return (
    <>
      <Hint text="Delete section">
        <Button
          ref={buttonRef}
          variant="quiet"
          size="icon-sm"
          aria-label="Delete section"
          className="size-6 opacity-0 group-hover/section:opacity-100 pointer-coarse:opacity-100 not-disabled:hover:bg-danger-soft not-disabled:hover:text-danger focus-visible:opacity-100"
          onClick={() => setIsAsking(true)}
        >
          <Trash2 className="size-3.5" />
        </Button>
      </Hint>
      {isAsking && (
        <ConfirmDialog
          open
          title="Delete section?"
          description="This section will be permanently deleted from this note."
          confirmText="Delete"
          variant="destructive"
          cancelOnBackdrop
          onOpenChange={closeDialog}
          onConfirm={() => deleteViewNode(place)}
        />
      )}
    </>
  )
})

/**
 * Writes to the table that `findAddColumnTable` picks in the section. `patchOf` gets that table's
 * config and attributes as they are at the click, and without such a table nothing changes.
 */
function changeColumns(
  place: NodePlace,
  patchOf: (config: TableConfig, attrs: NodeAttrs) => NodeAttrs,
): void {
  changeNode(place, (tr, section) => {
    const table = findAddColumnTable(section.node)
    // `section.pos` lies before the section's opening, so 1 more leads to its content. With the
    // section at 10 and a table at offset 2, the table is at 13.
    if (table) setNodeAttributes(tr, section.pos + 1 + table.offset, patchOf(table.config, table.node.attrs))
  })
}

interface ColumnControlsProps {
  place: NodePlace
  hiddenColumns: TableColumn[]
}

/**
 * With hidden columns the user picks one from a menu, or a custom one. With none there is nothing
 * to choose, so the button adds a custom column directly.
 */
export function SectionColumnControls({ place, hiddenColumns }: ColumnControlsProps) {
  const addColumn = () => changeColumns(place, addCustomColumn)
  if (hiddenColumns.length)
    return <HiddenColumnMenu place={place} hiddenColumns={hiddenColumns} onAddCustom={addColumn} />
  return (
    <Button variant="quiet" size="sm" title="Add column" className={headerButton} onClick={addColumn}>
      Add column
    </Button>
  )
}

function HiddenColumnMenu({
  place,
  hiddenColumns,
  onAddCustom,
}: ColumnControlsProps & { onAddCustom: () => void }) {
  const entries = hiddenColumns.map(({ key, label, kind }) => ({
    label,
    note: kind,
    // Only the key is kept from the render. The config is read again on click.
    act: () => changeColumns(place, (config, attrs) => showColumn(config, attrs, key)),
  }))
  return (
    <HeaderMenu
      title="Add column"
      menuClassName="min-w-50"
      entries={[...entries, { label: 'Custom column', separated: true, act: onAddCustom }]}
    >
      Add column
    </HeaderMenu>
  )
}

export function SectionConflictMenu({ place, count }: { place: NodePlace; count: number }) {
  // Called during render with a choice, it returns the click handler. One `changeNode` call covers
  // all the rows.
  const resolveAll = (choice: 'keep' | 'replace') => () =>
    changeNode(place, (tr, section) => {
      // The offsets are collected before the first row changes. They stay right because new
      // attributes do not alter a node's size; a step that adds or removes content here would
      // shift the later rows.
      for (const { node, offset } of findConflictRows(section.node)) {
        setNodeAttributes(tr, section.pos + 1 + offset, resolveConflict(node.attrs, choice))
      }
    })
  return (
    <HeaderMenu
      className="text-danger not-disabled:hover:text-danger-strong"
      menuClassName="min-w-55"
      entries={[
        { label: 'Keep current values for all', act: resolveAll('keep') },
        { label: 'Replace with new values for all', act: resolveAll('replace') },
      ]}
    >
      {`Resolve ${counted(count, 'conflict')}`}
    </HeaderMenu>
  )
}

/**
 * The keys are section states, the labels what the user reads: `pending` shows as "waiting". A
 * state that is not listed gets no badge.
 */
const badges = new Map([
  ['extracting', { label: 'extracting', look: 'text-foreground-primary-default', spins: true }],
  ['pending', { label: 'waiting', look: 'text-foreground-primary-default', spins: true }],
  ['error', { label: 'error', look: 'text-danger-strong' }],
  ['awaiting_input', { label: 'needs input', look: 'text-warning-strong' }],
  ['saved', { label: 'saved', look: 'text-success-strong' }],
])

/**
 * The error text becomes the tooltip in the `error` state only. An empty text gives `undefined`,
 * which leaves the `title` attribute out.
 */
export function SectionStatusBadge({ state, error }: { state: string; error: string }) {
  const badge = badges.get(state)
  if (!badge) return null
  return (
    <span
      title={(state === 'error' && error) || undefined}
      className={cn(
        'flex items-center gap-1 pl-1 text-[10px] font-semibold tracking-wide uppercase',
        badge.look,
      )}
    >
      {badge.spins && <Spinner className="size-3" />}
      {badge.label}
    </span>
  )
}
