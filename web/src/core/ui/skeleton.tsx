import type { ComponentProps } from 'react'
import { cn } from './cn'

/** A loading placeholder. Give it the size of the content that it stands in for. */
export function Skeleton({ className, ...props }: ComponentProps<'div'>) {
  return <div aria-hidden className={cn('animate-pulse rounded-sm bg-hover', className)} {...props} />
}
