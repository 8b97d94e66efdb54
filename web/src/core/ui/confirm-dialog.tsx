/*
 * Asks the user to confirm an action in a Radix alert dialog. The parent owns `open`: the dialog
 * only asks for a change through `onOpenChange`, whether it is cancelled or confirmed. The one
 * state kept here is the subject, for the time in which the dialog closes.
 */
import { AlertDialog } from 'radix-ui'
import { useState, type ReactNode } from 'react'
import { Button } from './button'
import { cn } from './cn'
import { backdrop, modalPanel } from './overlay'
import { useReturnFocus } from '../input/use-return-focus'

interface ConfirmDialogProps {
  title: ReactNode
  /** What it is about, such as the patient whose session would be deleted. */
  subject?: string | undefined
  description: ReactNode
  open: boolean
  /**
   * Called with false on cancelling and also after confirming, so it does not tell the two apart.
   */
  onOpenChange: (open: boolean) => void
  onConfirm: () => void
  confirmText?: string
  cancelText?: string
  variant?: 'default' | 'destructive'
  /** Whether a click on the backdrop cancels the dialog. */
  cancelOnBackdrop?: boolean
  titleClassName?: string
  descriptionClassName?: string
}

export function ConfirmDialog({
  title,
  subject,
  description,
  open,
  onOpenChange,
  onConfirm,
  confirmText = 'Continue',
  cancelText = 'Cancel',
  variant = 'default',
  cancelOnBackdrop,
  titleClassName,
  descriptionClassName,
}: ConfirmDialogProps) {
  // A parent may clear the subject as it closes the dialog. The copy is updated only while open,
  // so the old name stays visible. Setting it during rendering does not loop, as the two are equal
  // in the next pass.
  const [lastSubject, setLastSubject] = useState(subject)
  // It stays while the dialog fades out
  if (open && subject !== lastSubject) setLastSubject(subject)
  const confirm = () => {
    // The button stays on screen while the dialog fades out; a second press must not confirm again.
    if (!open) return
    // Confirming comes first, so the parent can still use what it clears on closing. If
    // `onConfirm` throws, the dialog stays open.
    onConfirm()
    onOpenChange(false)
  }
  // An alert dialog does not close on a press outside it, so the backdrop needs its own handler
  // for that.
  return (
    <AlertDialog.Root open={open} onOpenChange={onOpenChange}>
      <AlertDialog.Portal>
        <AlertDialog.Overlay
          className={backdrop}
          onMouseDown={cancelOnBackdrop ? () => onOpenChange(false) : undefined}
        />
        <AlertDialog.Content {...useReturnFocus()} className={cn(modalPanel, 'max-w-md p-5')}>
          <AlertDialog.Title className={cn('text-base font-semibold', titleClassName)}>
            {title}
          </AlertDialog.Title>
          <AlertDialog.Description asChild>
            <div className={cn('mt-1.5 text-ink-soft', descriptionClassName)}>
              {lastSubject && <strong className="mb-1 block font-medium text-ink">{lastSubject}</strong>}
              {description}
            </div>
          </AlertDialog.Description>
          <div className="mt-5 flex justify-end gap-2">
            <AlertDialog.Cancel asChild>
              <Button variant="outline">{cancelText}</Button>
            </AlertDialog.Cancel>
            <Button variant={variant === 'destructive' ? 'destructive' : 'primary'} onClick={confirm}>
              {confirmText}
            </Button>
          </div>
        </AlertDialog.Content>
      </AlertDialog.Portal>
    </AlertDialog.Root>
  )
}
