/*
 * Fills the sidebar when it has no rows to list. The checks run in a fixed order: loading first,
 * then an active search, then the popover filters, and last a collection that is simply empty. The
 * search and filter cases each offer a button that removes the cause through the store.
 */
import { Button } from '@/core/ui'
import { PanelMessage, Skeleton, Typography, useRecordsStore } from '../../kit'
import { hasPopoverFilters } from '../state/filters'

const SKELETON_ROWS = [0, 1, 2]

/** Says why the list is empty, and offers the way back. */
export function NoRows({ search }: { search: string }) {
  // "idle" counts as loading, or "No records yet." would flash before the first load has started.
  const isLoading = useRecordsStore(({ collection: { status } }) => status === 'idle' || status === 'loading')
  const filters = useRecordsStore((state) => state.filters)
  if (isLoading)
    return SKELETON_ROWS.map((row) => (
      <div key={row} className="flex items-center gap-3 px-4 py-2 text-xs">
        <Skeleton variant="card" width={36} height={36} />
        <div className="space-y-2">
          <Skeleton variant="text" width={110} />
          <Skeleton variant="text" width={74} />
        </div>
      </div>
    ))
  // With both a search and filters set, the search is offered for clearing first. If the list is
  // still empty afterwards, the filter message follows.
  if (search)
    return (
      <NothingFound
        title={`No results for “${search}”`}
        advice="Check the spelling, or search by care context name."
        action="Clear search"
        onAction={() => filters.setSearch('')}
      />
    )
  if (!hasPopoverFilters(filters)) return <PanelMessage>No records yet.</PanelMessage>
  return (
    <NothingFound
      title="No records match"
      advice="Try another date range or record type."
      action="Clear filters"
      onAction={filters.clearPopoverFilters}
    />
  )
}

/**
 * The title can hold the user's search text, so it may wrap anywhere; a long word would otherwise
 * overflow the narrow sidebar.
 */
const NothingFound = (props: { title: string; advice: string; action: string; onAction: () => void }) => (
  <div className="px-6 py-10 text-center">
    <Typography variant="subheading" className="wrap-anywhere">
      {props.title}
    </Typography>
    <Typography variant="caption" as="p" className="mt-1 text-balance">
      {props.advice}
    </Typography>
    <Button variant="outline" size="sm" className="mt-3" onClick={props.onAction}>
      {props.action}
    </Button>
  </div>
)
