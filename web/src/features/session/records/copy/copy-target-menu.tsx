import {
  ArrowDownToLine,
  ArrowLeft,
  ArrowUpToLine,
  FileText,
  Layers,
  Plus,
  type LucideIcon,
} from 'lucide-react'
import { useEffect, useState } from 'react'
import type { SessionDocument } from '@/core/store'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
  Spinner,
} from '@/core/ui'
import type { CopyAnchor } from '@/features/records/kit'
import type { CopyPosition } from '../merge/merge-copy'

interface CopyTargetMenuProps {
  notes: SessionDocument[]
  /** Under the button that started the copy. Without it, the menu opens in the window's lower right corner. */
  anchor: CopyAnchor | undefined
  askPosition: boolean
  onPick: (note: SessionDocument, position: CopyPosition) => Promise<void>
  onCreateNote: () => Promise<void>
  onAddToContext?: () => Promise<void>
  onClose: () => void
}

const nameOf = (note: SessionDocument) => note.document_name || 'Untitled note'

/** The button's height: opening upwards, the menu must not cover it. */
const ANCHOR_HEIGHT = 28

/** Asks where a copy should go. Its owner closes it once the choice has been carried out. */
export function CopyTargetMenu(props: CopyTargetMenuProps) {
  const { notes, anchor, askPosition, onPick, onCreateNote, onAddToContext, onClose } = props
  const [chosenNote, setChosenNote] = useState<SessionDocument | null>(null)
  const [busyItem, setBusyItem] = useState<string | null>(null)
  useFocusReturn()

  function item(id: string, Icon: LucideIcon, label: string, choose: () => Promise<void> | void) {
    function select(event: Event): void {
      event.preventDefault()
      const work = choose()
      if (!work) return
      setBusyItem(id)
      void work.finally(() => setBusyItem(null))
    }
    return (
      <DropdownMenuItem key={id} disabled={busyItem !== null} onSelect={select}>
        {busyItem === id ? <Spinner /> : <Icon />}
        <span className="truncate">{label}</span>
      </DropdownMenuItem>
    )
  }

  const noteChoices = (
    <>
      <DropdownMenuLabel>Select note to copy to</DropdownMenuLabel>
      <div className="max-h-56 overflow-y-auto">
        {notes.map((note) =>
          item(note.document_id, FileText, nameOf(note), () =>
            askPosition ? setChosenNote(note) : onPick(note, 'bottom'),
          ),
        )}
      </div>
      <DropdownMenuSeparator />
      {item('__create__', Plus, 'Create new note and copy', onCreateNote)}
      {onAddToContext && item('__context__', Layers, 'Add to context', onAddToContext)}
    </>
  )
  const positionChoices = chosenNote && (
    <>
      <div className="flex items-center">
        <DropdownMenuItem
          aria-label="Back to note list"
          disabled={busyItem !== null}
          onSelect={(event) => {
            event.preventDefault()
            setChosenNote(null)
          }}
        >
          <ArrowLeft />
        </DropdownMenuItem>
        <DropdownMenuLabel className="truncate">Paste into {nameOf(chosenNote)}</DropdownMenuLabel>
      </div>
      {item('top', ArrowUpToLine, 'At the top', () => onPick(chosenNote, 'top'))}
      {item('bottom', ArrowDownToLine, 'At the bottom', () => onPick(chosenNote, 'bottom'))}
    </>
  )

  const { x, y } = anchor ?? { x: window.innerWidth, y: window.innerHeight }
  return (
    <DropdownMenu open modal={false} onOpenChange={() => busyItem === null && onClose()}>
      <DropdownMenuTrigger asChild>
        <span
          aria-hidden
          className="pointer-events-none fixed"
          style={{ left: x, top: y - ANCHOR_HEIGHT, height: ANCHOR_HEIGHT }}
        />
      </DropdownMenuTrigger>
      <DropdownMenuContent
        // Remounted for each step, so that it takes the focus that the removed item had.
        key={chosenNote?.document_id}
        aria-labelledby={undefined}
        aria-label={chosenNote ? 'Choose where to paste' : 'Choose a note'}
        sideOffset={8}
        className="w-60"
        onCloseAutoFocus={(event) => event.preventDefault()}
      >
        {positionChoices ?? noteChoices}
      </DropdownMenuContent>
    </DropdownMenu>
  )
}

/** The menu has no trigger of its own, so the focus goes back to the button that started the copy. */
function useFocusReturn(): void {
  const [opener] = useState(() => document.activeElement as HTMLElement | null)
  // Deferred, because that button is disabled until the copy has settled.
  useEffect(
    () => () => void setTimeout(() => document.activeElement === document.body && opener?.focus(), 50),
    [opener],
  )
}
