import { Popover as Primitive } from 'radix-ui'
import type { ComponentProps } from 'react'
import { cn } from './cn'
import { floatingPanel } from './overlay'

export const Popover = Primitive.Root
export const PopoverAnchor = Primitive.Anchor
export const PopoverClose = Primitive.Close
export const PopoverTrigger = Primitive.Trigger

export function PopoverContent({ className, onWheel, ...props }: ComponentProps<typeof Primitive.Content>) {
  return (
    <Primitive.Portal>
      <Primitive.Content
        sideOffset={4}
        collisionPadding={8}
        // A modal dialog blocks wheel scrolling outside itself, which includes popovers opened from it.
        onWheel={(event) => {
          event.stopPropagation()
          onWheel?.(event)
        }}
        // It still takes a second Enter while it fades out.
        onClickCapture={(event) => {
          if (event.currentTarget.dataset['state'] === 'closed') event.stopPropagation()
        }}
        className={cn(floatingPanel, 'p-3', className)}
        {...props}
      />
    </Primitive.Portal>
  )
}
