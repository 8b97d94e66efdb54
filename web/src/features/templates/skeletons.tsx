/*
 * Draws grey placeholders in the layout of the templates page and the template editor while their
 * content loads. Both share one header, which differs only in its number of buttons.
 */
import { Skeleton } from '@/core/ui'

export const CARD_GRID = 'grid grid-cols-1 gap-3 @lg:grid-cols-2 @4xl:grid-cols-3'

function HeaderSkeleton({ buttons }: { buttons: number }) {
  return (
    <div className="flex h-14 shrink-0 items-center gap-2 border-b bg-surface px-5">
      <Skeleton className="mr-auto h-5 w-28" />
      {Array.from({ length: buttons }, (_, index) => (
        <Skeleton key={index} className="h-9 w-40" />
      ))}
    </div>
  )
}

export function TemplatesPageSkeleton() {
  return (
    <div aria-busy className="@container">
      <HeaderSkeleton buttons={2} />
      <div className="p-5">
        <div className="mb-4 flex justify-between">
          <Skeleton className="h-9 w-48" />
          <Skeleton className="h-9 w-64" />
        </div>
        <div className={CARD_GRID}>
          {Array.from({ length: 6 }, (_, index) => (
            <Skeleton key={index} className="h-44 rounded-lg" />
          ))}
        </div>
      </div>
    </div>
  )
}

export function TemplateEditorSkeleton() {
  return (
    <div aria-busy className="@container">
      <HeaderSkeleton buttons={1} />
      <div className="grid gap-5 p-5 @2xl:grid-cols-3">
        <Skeleton className="h-96 rounded-lg @2xl:col-span-2" />
        <Skeleton className="h-96 rounded-lg @max-2xl:hidden" />
      </div>
    </div>
  )
}
