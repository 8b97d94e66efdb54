/*
 * Draws grey placeholders with the layout of a session while it loads. The page version nests the
 * body version, which can also be used alone. The single bars are hidden from assistive
 * technology, so the body's status role and label are what announces the loading.
 */
import { Skeleton } from './skeleton'

/**
 * The widths double as React keys, so a row must not repeat a width and no two rows may be the
 * same. They are written as whole class names because Tailwind only generates classes that it
 * finds literally in the source.
 */
const paragraphs = [
  ['w-3/4', 'w-full', 'w-5/6'],
  ['w-full', 'w-2/3', 'w-11/12'],
  ['w-4/5', 'w-full', 'w-3/5'],
]

export function SessionBodySkeleton() {
  return (
    <div role="status" aria-label="Loading" data-no-print className="flex w-full flex-col gap-8 p-6">
      {paragraphs.map((widths) => (
        <div key={widths.join()} className="flex flex-col gap-3">
          {widths.map((width) => (
            <Skeleton key={width} className={`h-3.5 ${width}`} />
          ))}
        </div>
      ))}
    </div>
  )
}

/**
 * Has no status role of its own, since the nested body brings one.
 */
export function SessionPageSkeleton() {
  return (
    <div className="flex h-full min-h-0 flex-1 flex-col gap-4 bg-canvas p-4">
      <div className="flex items-start justify-between">
        <div className="flex flex-col gap-3">
          <div className="flex items-center gap-3">
            <Skeleton className="size-9 rounded-full" />
            <Skeleton className="h-5 w-48" />
          </div>
          <div className="flex gap-2">
            <Skeleton className="h-6 w-32" />
            <Skeleton className="h-6 w-32" />
            <Skeleton className="h-6 w-16" />
          </div>
        </div>
        <Skeleton className="h-9 w-56" />
      </div>
      <div className="relative min-h-0 flex-1 overflow-hidden rounded-xl border bg-surface">
        <SessionBodySkeleton />
        <div className="absolute bottom-4 left-1/2 flex -translate-x-1/2 gap-2 rounded-lg border bg-raised p-2 shadow-card">
          <Skeleton className="h-8 w-28" />
          <Skeleton className="h-8 w-28" />
        </div>
      </div>
    </div>
  )
}
