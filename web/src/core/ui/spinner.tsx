import { LoaderCircle } from 'lucide-react'
import { cn } from './cn'

/** Shows that something runs. What runs is said by the text beside it. */
export function Spinner({ className }: { className?: string }) {
  return <LoaderCircle aria-hidden className={cn('size-4 animate-spin', className)} />
}
