/*
 * Wraps the Radix dialog in the shared modal look: a backdrop, a centred panel, a header, a
 * scrolling body, an optional footer and a close button. Root, trigger and close are passed on
 * unchanged, so the open state stays with Radix or the caller. DialogContent leaves focus on
 * opening and closing to useReturnFocus.
 */
import { X } from 'lucide-react'
import { Dialog as Primitive } from 'radix-ui'
import { type ComponentProps, type ReactNode } from 'react'
import { Button } from './button'
import { cn } from './cn'
import { backdrop, modalPanel } from './overlay'
import { useReturnFocus } from '../input/use-return-focus'

export const Dialog = Primitive.Root
export const DialogTrigger = Primitive.Trigger
export const DialogClose = Primitive.Close

/**
 * Upper limits only: modalPanel sets the width to the viewport less 2rem, so on a narrow screen
 * the sizes look alike.
 */
const widths = { sm: 'max-w-md', md: 'max-w-xl', lg: 'max-w-3xl', xl: 'max-w-5xl' }

/**
 * The HTML title attribute takes only a string, so it is dropped to let the heading be any node.
 */
interface DialogContentProps extends Omit<ComponentProps<typeof Primitive.Content>, 'title'> {
  title: ReactNode
  description?: ReactNode
  size?: keyof typeof widths
  /** Footer buttons, which stay in view while the content scrolls. */
  footer?: ReactNode
  /** Keeps the title for screen readers only. */
  hideTitle?: boolean
}

/** Dismissing a toast must not close the dialog and lose what was typed into it. */
export const isToast = (target: EventTarget | null) =>
  target instanceof Element && target.closest('[data-sonner-toaster]') !== null

/**
 * The remaining props are spread last, so a caller's onInteractOutside or onCloseAutoFocus
 * replaces the one set here.
 */
export function DialogContent({
  title,
  description,
  size = 'md',
  footer,
  hideTitle = false,
  className,
  children,
  onOpenAutoFocus,
  ...props
}: DialogContentProps) {
  const returnFocus = useReturnFocus()
  return (
    <Primitive.Portal>
      <Primitive.Overlay className={backdrop} />
      <Primitive.Content
        data-size={size}
        className={cn(modalPanel, widths[size])}
        onOpenAutoFocus={(event) => {
          // onOpenAutoFocus is taken out of the props so that the caller's handler runs after this
          // one instead of replacing it.
          returnFocus.onOpenAutoFocus()
          onOpenAutoFocus?.(event)
        }}
        onCloseAutoFocus={returnFocus.onCloseAutoFocus}
        {...(!description && { 'aria-describedby': undefined })}
        onInteractOutside={(event) => isToast(event.target) && event.preventDefault()}
        {...props}
      >
        <header className={hideTitle ? 'sr-only' : 'px-5 pt-4 pr-14 pb-3'}>
          <Primitive.Title className="text-base font-semibold">{title}</Primitive.Title>
          {description && (
            <Primitive.Description className="mt-1 text-ink-soft">{description}</Primitive.Description>
          )}
        </header>
        <div className={cn('min-h-0 flex-1 overflow-y-auto px-5 pt-1 pb-5', className)}>{children}</div>
        {footer && <footer className="flex justify-end gap-2 border-t px-5 py-3">{footer}</footer>}
        <Primitive.Close asChild>
          <Button variant="quiet" size="icon-sm" aria-label="Close" className="absolute top-3.5 right-3.5">
            <X />
          </Button>
        </Primitive.Close>
      </Primitive.Content>
    </Primitive.Portal>
  )
}
