import type { ComponentProps } from 'react'
import { cn } from './cn'

/** A scroll container with no control in it. It takes the focus itself, so that the keyboard can scroll it. */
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
