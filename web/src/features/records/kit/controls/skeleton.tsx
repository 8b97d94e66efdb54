/*
 * Draws a core/ui placeholder in one of four preset shapes.
 */
import { cn, Skeleton as Placeholder } from '@/core/ui'

const sizes = {
  card: 'h-30 w-full rounded-lg',
  'list-item': 'h-14 w-full rounded-md',
  text: 'h-[1em] w-full',
  circle: 'size-8 rounded-full',
}

interface SkeletonProps {
  variant: keyof typeof sizes
  width?: number | string
  height?: number | string
  className?: string
}

export function Skeleton({ variant, width, height, className }: SkeletonProps) {
  // Inline sizes win over those of the shape's classes; an undefined one leaves the class in
  // force.
  return <Placeholder className={cn('shrink-0', sizes[variant], className)} style={{ width, height }} />
}
