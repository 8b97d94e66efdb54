/*
 * Asks for confirmation before a record is deleted. The dialog keeps no open state: the parent
 * mounts it, starts the deletion in `onConfirm`, passes `deleting` meanwhile, and unmounts it to
 * close it.
 */
import { Dialog } from 'radix-ui'
import { useReturnFocus } from '@/core/input'
import { backdrop, Button, cn, modalPanel } from '@/core/ui'

interface DeleteConfirmModalProps {
  recordLabel: string
  /**
   * Without a name the sentence speaks of "these records" instead.
   */
  patientName?: string
  /**
   * Disables both buttons, so the deletion can't be confirmed a second time while it runs.
   */
  deleting?: boolean
  /** A positioned element to cover, in place of the whole window. */
  container?: HTMLElement | null
  onConfirm: () => void
  /**
   * Called by the Cancel button and also when the dialog itself asks to close, as on Escape.
   */
  onCancel: () => void
}

/** Open while it is mounted. Unlike ConfirmDialog it stays until the deletion has ended. */
export function DeleteConfirmModal(props: DeleteConfirmModalProps) {
  // With a `container` the dialog is rendered inside it, and the overlay and panel are placed
  // absolutely. That is why the element must be positioned: they would otherwise align to some
  // ancestor further out.
  const { recordLabel, patientName, deleting = false, container, onConfirm, onCancel } = props
  const returnFocus = useReturnFocus()
  const bold = 'font-semibold text-ink'
  return (
    <Dialog.Root open onOpenChange={onCancel}>
      <Dialog.Portal container={container}>
        <Dialog.Overlay className={cn(backdrop, container && 'absolute')} />
        <Dialog.Content
          role="alertdialog"
          aria-modal
          {...returnFocus}
          className={cn(modalPanel, 'max-w-md p-5', container && 'absolute w-[calc(100%-2rem)]')}
        >
          <Dialog.Title className="text-base font-semibold">Delete this record?</Dialog.Title>
          <Dialog.Description className="mt-1.5 text-ink-soft">
            <b className={bold}>{recordLabel}</b> will be permanently removed from{' '}
            {patientName ? <b className={bold}>{patientName}’s</b> : 'these'} records. This action cannot be
            undone.
          </Dialog.Description>
          <div className="mt-5 flex justify-end gap-2">
            <Button variant="outline" disabled={deleting} onClick={onCancel}>
              Cancel
            </Button>
            <Button variant="destructive" disabled={deleting} onClick={onConfirm}>
              {deleting ? 'Deleting…' : 'Delete'}
            </Button>
          </div>
        </Dialog.Content>
      </Dialog.Portal>
    </Dialog.Root>
  )
}
