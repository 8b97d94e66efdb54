import type { ComponentProps } from 'react'
import { cn } from './cn'

/** Holds the place of what is still being loaded. Give it the size of what comes. */
export function Skeleton({ className, ...props }: ComponentProps<'div'>) {
  return <div aria-hidden className={cn('animate-pulse rounded-sm bg-hover', className)} {...props} />
}
