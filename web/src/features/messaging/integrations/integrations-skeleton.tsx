/*
 * Provides grey placeholders for the integrations page, both for its list of cards and for the
 * page as a whole.
 */
import { PageHeader, Skeleton } from '@/core/ui'

/**
 * Shared with the real list, so cards keep their columns when they replace the placeholders.
 */
export const CARD_GRID = 'grid gap-3 @lg:grid-cols-2 @4xl:grid-cols-3'

export const IntegrationCardsSkeleton = () => (
  <div aria-busy className={CARD_GRID}>
    {Array.from({ length: 4 }, (_, index) => (
      <div key={index} className="space-y-3 rounded-lg border bg-surface p-4">
        <div className="flex justify-between">
          <Skeleton className="size-12" />
          <Skeleton className="h-5 w-20" />
        </div>
        <Skeleton className="h-5 w-1/2" />
        <Skeleton className="h-8" />
        <Skeleton className="h-9" />
      </div>
    ))}
  </div>
)

export const IntegrationsSkeleton = () => (
  <div className="@container">
    <PageHeader title="Integrations" />
    <div className="space-y-4 p-5">
      <Skeleton className="h-28 rounded-lg" />
      <Skeleton className="h-9 w-64" />
      <IntegrationCardsSkeleton />
    </div>
  </div>
)
