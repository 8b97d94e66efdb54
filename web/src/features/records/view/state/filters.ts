/*
 * Tells whether the popover's filters restrict anything and turns them into the client's filter
 * and a comparable key.
 */
import type { CollectionFilter } from '../../client'
import type { PopoverFilters } from '../../kit'

export const hasDateFilter = ({ documentDateFrom, documentDateTo }: PopoverFilters): boolean =>
  documentDateFrom !== null || documentDateTo !== null

export const hasPopoverFilters = (filters: PopoverFilters): boolean =>
  filters.types.length > 0 || hasDateFilter(filters)

/**
 * Milliseconds become whole seconds, rounded down: 1999 gives 1. Bounds are compared with null, so
 * a bound of 0 still filters. Without a filter the result is undefined, not an empty object.
 */
export function toCollectionFilter(filters: PopoverFilters): CollectionFilter | undefined {
  if (!hasPopoverFilters(filters)) return undefined
  const { types, documentDateFrom: from, documentDateTo: to } = filters
  return {
    ...(types.length > 0 && { documentType: [...types] }),
    ...(from !== null && { dateFrom: Math.floor(from / 1000) }),
    ...(to !== null && { dateTo: Math.floor(to / 1000) }),
  }
}

/** Equal for filters that select the same records. */
export const filterKey = (filters: PopoverFilters): string =>
  JSON.stringify(toCollectionFilter(filters) ?? {})
