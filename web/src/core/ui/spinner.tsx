import { LoaderCircle } from 'lucide-react'
import { cn } from './cn'

/** A decorative spinner. The text next to it should say what is loading. */
export function Spinner({ className }: { className?: string }) {
  return <LoaderCircle aria-hidden className={cn('size-4 animate-spin', className)} />
}
