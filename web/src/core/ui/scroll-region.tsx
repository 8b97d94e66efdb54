import type { ComponentProps } from 'react'
import { cn } from './cn'

/** A scroll container without focusable content. It is focusable itself, so that it can be scrolled by keyboard. */
export function ScrollRegion({ className, ...props }: ComponentProps<'div'> & { 'aria-label': string }) {
  return (
    <div
      role="group"
      // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- see above
      tabIndex={0}
      className={cn('-outline-offset-2', className)}
      {...props}
    />
  )
}
