/*
 * Shows the star that adds a note to the favourites or removes it, depending on whether the note
 * is among them. Adding goes through the dialog: its name comes back to `add`, which first has the
 * host save the note, then stores the favourite and reports the outcome in a toast. Removing takes
 * a menu choice but no dialog. The intro state decides on the "New" chip and on whether the dialog
 * opens with the tutorial.
 */
import { Star } from 'lucide-react'
import { useState } from 'react'
import {
  Button,
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
  toast,
  TooltipContent,
  TooltipRoot,
  TooltipTrigger,
} from '@/core/ui'
import { useFavouriteNotes } from '@/features/templates'
import { stopPropagation } from '../node-views/react-node-view'
import { FavouriteNoteDialog } from './favourite-note-dialog'
import { useFavouriteIntro } from './use-favourite-intro'

export interface FavouriteNoteStarProps {
  documentId: string
  documentName: string
  /** The host's save. A favourite is read from the server, so the note has to be there first. */
  save?: () => Promise<boolean>
}

export function FavouriteNoteStar({ documentId, documentName, save }: FavouriteNoteStarProps) {
  const { notes, isNoteSaved, saveNote, removeNote } = useFavouriteNotes()
  const intro = useFavouriteIntro(notes.length > 0)
  // Both values are set together by the click that opens the dialog. `takeTutorial` counts a
  // showing whenever it returns true, so calling it while rendering would use up the showings.
  // Closing changes `open` alone.
  const [dialog, setDialog] = useState({ open: false, showTutorial: false })

  const add = async (name: string) => {
    // Without a `save`, the optional chain gives undefined and `??` turns it into true, so adding
    // goes on. A save that rejects counts as false, just like one that resolves to false, and
    // `saveNote` is then not called.
    const isStored = (await save?.().catch(() => false)) ?? true
    const isAdded = isStored && (await saveNote(documentId, name))
    if (isAdded) {
      // Stored for good, so the chip and the tutorial stay away even after the last favourite is
      // removed.
      intro.markUsed()
      toast.success('Added to favourite notes')
    } else toast.error('Failed to add to favourite notes')
    // The dialog closes on true and stays open on false.
    return isAdded
  }
  const remove = async () => {
    if (await removeNote(documentId)) toast.success('Removed from favourite notes')
    else toast.error('Failed to remove from favourite notes')
  }

  return (
    <div className="relative flex shrink-0">
      {isNoteSaved(documentId) ? (
        <DropdownMenu modal={false}>
          <DropdownMenuTrigger asChild>
            <Button variant="quiet" size="icon-sm" aria-label="Remove from favourite notes" aria-pressed>
              <Star className="fill-warning-line text-warning" />
            </Button>
          </DropdownMenuTrigger>
          <DropdownMenuContent align="end">
            <DropdownMenuItem variant="destructive" onSelect={() => void remove()}>
              Remove from favourite notes
            </DropdownMenuItem>
          </DropdownMenuContent>
        </DropdownMenu>
      ) : (
        <TooltipRoot>
          <TooltipTrigger>
            <Button
              variant="outline"
              size="icon-sm"
              aria-label="Add to favourite notes"
              onPointerDown={stopPropagation}
              onClick={() => setDialog({ open: true, showTutorial: intro.takeTutorial() })}
            >
              <Star className="text-ink-soft" />
            </Button>
          </TooltipTrigger>
          <TooltipContent side="bottom" sideOffset={10} align="end" alignOffset={-8} collisionPadding={16}>
            Add to favourite notes
          </TooltipContent>
        </TooltipRoot>
      )}
      {intro.showChip && (
        <span className="pointer-events-none absolute top-full left-1/2 -translate-x-1/2 -translate-y-1 rounded-full bg-success px-1.5 text-[10px] leading-3.5 font-semibold text-on-success">
          New
        </span>
      )}
      <FavouriteNoteDialog
        {...dialog}
        defaultName={documentName}
        onOpenChange={(open) => setDialog({ ...dialog, open })}
        onAdd={add}
      />
    </div>
  )
}
