import { cn } from './cn'

/** A four-pointed star in a 24 x 24 box. */
export const SPARKLE_PATH =
  'M12 1c.9 6.4 4.6 10.1 11 11-6.4.9-10.1 4.6-11 11-.9-6.4-4.6-10.1-11-11 6.4-.9 10.1-4.6 11-11Z'

/** Marks what comes from Ask AI. */
export function SparkleIcon({ className }: { className?: string }) {
  return (
    <svg viewBox="0 0 24 24" aria-hidden className={cn('size-3.5 shrink-0 fill-current', className)}>
      <path d={SPARKLE_PATH} />
    </svg>
  )
}
