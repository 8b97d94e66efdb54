/*
 * Wraps the Radix tooltip with the app's look and delay. The trigger and the content must both sit
 * inside `TooltipRoot`, which carries the open state between them.
 */
import { Tooltip } from 'radix-ui'
import type { ComponentProps } from 'react'
import { cn } from './cn'
import { overlayMotion } from './overlay'

/**
 * Each tooltip brings its own provider, so none is needed higher up and the delay, in
 * milliseconds, can be set for each one.
 */
export function TooltipRoot({ delayDuration = 300, ...props }: ComponentProps<typeof Tooltip.Root>) {
  return (
    <Tooltip.Provider delayDuration={delayDuration}>
      <Tooltip.Root data-slot="tooltip" {...props} />
    </Tooltip.Provider>
  )
}

/** Wraps its one child, without an element of its own. */
export function TooltipTrigger(props: ComponentProps<typeof Tooltip.Trigger>) {
  // `asChild` merges the handlers and the ref into the child, so a component used there must pass
  // both on to its element.
  return <Tooltip.Trigger asChild data-slot="tooltip-trigger" {...props} />
}

export interface TooltipContentProps extends ComponentProps<typeof Tooltip.Content> {
  arrowClassName?: string
}

export function TooltipContent({
  sideOffset = 0,
  className,
  arrowClassName,
  children,
  ...props
}: TooltipContentProps) {
  // The portal moves the content out of its parent, so a container that hides its overflow doesn't
  // cut it off.
  return (
    <Tooltip.Portal>
      <Tooltip.Content
        data-slot="tooltip-content"
        sideOffset={sideOffset}
        collisionPadding={8}
        className={cn(
          'z-60 max-w-72 rounded-sm bg-ink px-2 py-1 text-xs text-pretty text-canvas select-none',
          overlayMotion,
          className,
        )}
        {...props}
      >
        {children}
        <Tooltip.Arrow className={cn('fill-ink', arrowClassName)} />
      </Tooltip.Content>
    </Tooltip.Portal>
  )
}
