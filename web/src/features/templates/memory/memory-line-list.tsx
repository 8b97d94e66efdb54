/*
 * Renders memory lines as rows that can be edited in place or removed after a confirmation. Each
 * row keeps its own editing, confirming and removed state, while the text comes from the `line`
 * prop and changes go out through `actions`. Nothing is written to the list here: the actions
 * update the cached lines, which then arrive as new props.
 */
import { Pencil, Trash2 } from 'lucide-react'
import { useState } from 'react'
import { Badge, Button, ConfirmDialog, formatRelativeTime } from '@/core/ui'
import type { MemoryLine } from './memory-api'
import { MemoryLineEditor, useLineEditor } from './memory-line-editor'
import type { MemoryLineActions } from './use-memory-lines'

export function MemoryLineList({ lines, actions }: { lines: MemoryLine[]; actions: MemoryLineActions }) {
  // Rows are keyed by line id, so an edit that returns a new id mounts a fresh row with its state
  // reset.
  return (
    <ul className="divide-y rounded-lg border">
      {lines.map((line) => (
        <MemoryLineItem key={line.id} line={line} actions={actions} />
      ))}
    </ul>
  )
}

function MemoryLineItem({ line, actions }: { line: MemoryLine; actions: MemoryLineActions }) {
  const { isOpen: isEditing, open, close, openerRef } = useLineEditor()
  const [isConfirming, setIsConfirming] = useState(false)
  const [isRemoved, setIsRemoved] = useState(false)
  const isOwn = line.source === 'doctor'

  /** Hides the line at once: if it went later, the lines below would move while the doctor goes for one of them. */
  async function remove(): Promise<void> {
    setIsRemoved(true)
    // On success the row stays hidden until the updated list drops it. On failure it comes back in
    // its old place, and the action has already shown the reason.
    if (!(await actions.handleDelete(line.id))) setIsRemoved(false)
  }

  // The editor replaces the whole row, Edit button included; after Cancel, `close` hands the focus
  // back to that button.
  if (isEditing)
    return (
      <li className="p-3">
        <MemoryLineEditor
          initialText={line.statement}
          onSave={(statement) => actions.handleEdit(line.id, statement)}
          onCancel={close}
        />
      </li>
    )
  // A removed row is hidden rather than unmounted, so its state is still there if the deletion
  // fails.
  return (
    <li hidden={isRemoved} className="group flex items-start gap-2 px-3 py-2.5">
      <div className="min-w-0 flex-1">
        <p>{line.statement}</p>
        <p className="mt-1 flex flex-wrap items-center gap-x-3 text-xs text-ink-soft">
          <Badge tone={isOwn ? 'primary' : 'neutral'}>{isOwn ? 'Added by you' : 'Learned'}</Badge>
          {line.times_seen > 0 && <span>Seen {line.times_seen} times</span>}
          <span>Last seen {formatRelativeTime(line.last_seen)}</span>
        </p>
      </div>
      <div className="flex group-focus-within:opacity-100 group-hover:opacity-100 md:opacity-0 pointer-coarse:opacity-100">
        <Button variant="quiet" size="icon-sm" aria-label="Edit memory" ref={openerRef} onClick={open}>
          <Pencil />
        </Button>
        <Button
          variant="quiet"
          size="icon-sm"
          aria-label="Delete memory"
          onClick={() => setIsConfirming(true)}
        >
          <Trash2 />
        </Button>
      </div>
      <ConfirmDialog
        title="Remove memory"
        subject={line.statement}
        description="Remove this memory? Scribe will stop using it and will not learn it again."
        confirmText="Remove"
        variant="destructive"
        open={isConfirming}
        onOpenChange={setIsConfirming}
        onConfirm={() => void remove()}
      />
    </li>
  )
}
