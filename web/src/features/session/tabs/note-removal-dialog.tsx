/*
 * Confirmation dialog for deleting a note, where `isFavourite` alone chooses between two titles
 * and two warnings.
 */
import { ConfirmDialog } from '@/core/ui'

export interface NoteRemovalDialogProps {
  name: string
  isFavourite: boolean
  isOpen: boolean
  onOpenChange: (isOpen: boolean) => void
  onConfirm: () => void
}

/**
 * `actions` collects `onOpenChange` and `onConfirm` and is spread last, so a prop added to the
 * interface reaches `ConfirmDialog` unless it is destructured here.
 */
export function NoteRemovalDialog({ name, isFavourite, isOpen, ...actions }: NoteRemovalDialogProps) {
  return (
    <ConfirmDialog
      title={isFavourite ? 'Delete favourite note' : 'Delete published note'}
      description={
        isFavourite
          ? `“${name}” is one of your favourite notes. Once it is deleted, you can't insert it into other sessions.`
          : `Once “${name}” is deleted, you can't print, send or correct it.`
      }
      confirmText="Delete"
      variant="destructive"
      open={isOpen}
      {...actions}
    />
  )
}
