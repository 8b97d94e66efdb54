/*
 * Builds the parts of a patient's view state, each a plain object of starting values and the
 * actions that change them. A slice doesn't know the store: it gets an `update` function and
 * passes it a change, which computes new fields from the slice's current state. Maps, sets and
 * lists are replaced and not mutated, because readers detect a change by identity. Records and
 * cases share one table builder, and everything that is loaded shares the same status and error
 * fields.
 */
import type { CollectionGroup } from '../../client'
import type { DatePreset } from '../model/tables'
import type { CaseView, RecordView, UploadQueueItem } from '../model/view-models'

/**
 * 'stale' is for a list that is already shown while its newer version is still awaited.
 */
export type LoadStatus = 'idle' | 'loading' | 'stale' | 'fresh' | 'error'

/** Merges changes into one slice. Null leaves the store untouched, so that nobody is notified. */
export type Update<State> = (change: (state: State) => Partial<State> | null) => void

interface Load {
  status: LoadStatus
  error: string | null
}

const loadSlice = (update: Update<Load>) => ({
  status: 'idle' as LoadStatus,
  error: null as string | null,
  // The last error message stays when the status moves on, so `error` has a meaning only while the
  // status is 'error'.
  setStatus: (status: LoadStatus) => update(() => ({ status })),
  setError: (error: string) => update(() => ({ error, status: 'error' })),
})

interface Table<Item> extends Load {
  byId: ReadonlyMap<string, Item>
  /** The newest first. */
  ids: readonly string[]
}

/**
 * Compares by identity and position: the same two items in another order are not the same.
 */
const sameItems = <T>(a: readonly T[], b: readonly T[]) =>
  a.length === b.length && a.every((item, index) => item === b[index])

const sameFields = <T extends object>(a: T, b: T) =>
  (Object.keys(a) as (keyof T)[]).every((key) => {
    // Arrays are compared entry by entry, because a newly built view has new arrays even when
    // their entries are equal. Other objects must be identical to count as the same.
    const [left, right] = [a[key], b[key]]
    return Array.isArray(left) && Array.isArray(right) ? sameItems(left, right) : left === right
  })

type Dated = Pick<RecordView, 'id' | 'createdAtEpoch' | 'updatedAtEpoch'>

/**
 * The map serves lookups and `ids` holds the order, so both must change together. Only `setAll`
 * sorts.
 */
function tableSlice<Item extends Dated>(update: Update<Table<Item>>) {
  return {
    ...loadSlice(update),
    byId: new Map() as Table<Item>['byId'],
    ids: [] as Table<Item>['ids'],
    /** Unchanged items and an unchanged order keep their identity, so that only changes re-render. */
    setAll: (incoming: readonly Item[]) =>
      update((state) => {
        const items = incoming
          .map((item) => {
            // An equal item is swapped for the stored object, so a component that selected it sees
            // the same identity after a re-read.
            const stored = state.byId.get(item.id)
            return stored && sameFields(stored, item) ? stored : item
          })
          // Reports often have a day only, and the first of two may be the last that was corrected.
          .sort((a, b) => b.createdAtEpoch - a.createdAtEpoch || b.updatedAtEpoch - a.updatedAtEpoch)
        const ids = items.map(({ id }) => id)
        const isSameOrder = sameItems(ids, state.ids)
        // When nothing differs, nobody is notified. Re-reads after a change event often bring back
        // the list that is already shown.
        if (isSameOrder && items.every((item) => state.byId.get(item.id) === item)) return null
        // If one of three items has a new name but the order is the same, the map is new and `ids`
        // is not: a list that reads only `ids` stays as it is, and just the one row re-renders.
        return { byId: new Map(items.map((item) => [item.id, item])), ids: isSameOrder ? state.ids : ids }
      }),
    // A known item keeps its place, even if its date has changed. A new one goes to the front,
    // whatever its date, until the next `setAll` sorts the table.
    upsert: (item: Item) =>
      update(({ byId, ids }) => ({
        byId: new Map(byId).set(item.id, item),
        ids: byId.has(item.id) ? ids : [item.id, ...ids],
      })),
    remove: (id: string) =>
      update(({ byId, ids }) => ({
        byId: new Map([...byId].filter(([other]) => other !== id)),
        ids: ids.filter((other) => other !== id),
      })),
  }
}

/**
 * Returns a new set, because the one in the state must not be changed in place.
 */
const without = (set: ReadonlySet<string>, id: string) => new Set([...set].filter((other) => other !== id))

export const recordsSlice = (update: Update<Table<RecordView> & { pendingIds: ReadonlySet<string> }>) => ({
  ...tableSlice<RecordView>(update),
  /** The records that are being deleted. */
  pendingIds: new Set() as ReadonlySet<string>,
  // This is a set and not a count: two marks for one record are undone by a single unmark.
  markPending: (id: string) => update(({ pendingIds }) => ({ pendingIds: new Set(pendingIds).add(id) })),
  unmarkPending: (id: string) => update(({ pendingIds }) => ({ pendingIds: without(pendingIds, id) })),
})

export const casesSlice = (update: Update<Table<CaseView>>) => tableSlice(update)

export const collectionSlice = (update: Update<Load & { groups: readonly CollectionGroup[] }>) => ({
  ...loadSlice(update),
  groups: [] as readonly CollectionGroup[],
  // Leaves the load status alone; the caller sets it separately.
  setGroups: (groups: readonly CollectionGroup[]) => update(() => ({ groups })),
})

export interface RecordDetailState {
  status: 'loading' | 'loaded' | 'error'
  isSmart: boolean
  smartText: string
}

export function detailsSlice(update: Update<{ byId: ReadonlyMap<string, RecordDetailState> }>) {
  // A record that is already loading is not marked again, so repeated requests cause no re-render.
  // Any other call replaces the whole entry: loading a record again after it was loaded or failed
  // clears its old text.
  const put = (id: string, detail: RecordDetailState) =>
    update(({ byId }) =>
      detail.status === 'loading' && byId.get(id)?.status === 'loading'
        ? null
        : { byId: new Map(byId).set(id, detail) },
    )
  const blank = { isSmart: false, smartText: '' }
  return {
    byId: new Map() as ReadonlyMap<string, RecordDetailState>,
    setDetailLoading: (id: string) => put(id, { ...blank, status: 'loading' }),
    setDetail: (id: string, detail: typeof blank) => put(id, { ...detail, status: 'loaded' }),
    setDetailError: (id: string) => put(id, { ...blank, status: 'error' }),
  }
}

export function uploadQueueSlice(update: Update<{ queue: readonly UploadQueueItem[] }>) {
  // An id that has left the queue matches nothing, so late progress can't bring a removed upload
  // back.
  const patch = (id: string, fields: Partial<UploadQueueItem>) =>
    update(({ queue }) => ({ queue: queue.map((item) => (item.id === id ? { ...item, ...fields } : item)) }))
  return {
    queue: [] as readonly UploadQueueItem[],
    add: (item: UploadQueueItem) => update(({ queue }) => ({ queue: [...queue, item] })),
    // Also sets the status to 'uploading', so it must not follow `markCompleted` or `markFailed`,
    // whose status it would overwrite.
    updateProgress: (id: string, progress: number) => patch(id, { progress, status: 'uploading' }),
    markCompleted: (id: string, documentId: string) =>
      patch(id, { status: 'completed', progress: 100, documentId }),
    // The progress stays where it was when the upload failed.
    markFailed: (id: string) => patch(id, { status: 'upload_failure' }),
    remove: (id: string) => update(({ queue }) => ({ queue: queue.filter((item) => item.id !== id) })),
  }
}

export const selectionSlice = (
  update: Update<{ recordIds: ReadonlySet<string>; openDetailId: string | null }>,
) => ({
  recordIds: new Set() as ReadonlySet<string>,
  openDetailId: null as string | null,
  // The maximum limits adding only. With a maximum of 3 and three records selected, a fourth is
  // ignored, but each of the three can still be taken out.
  toggleRecord: (id: string, maximum = Infinity) =>
    update(({ recordIds }) => {
      if (recordIds.has(id)) return { recordIds: without(recordIds, id) }
      return recordIds.size < maximum ? { recordIds: new Set(recordIds).add(id) } : null
    }),
  // An empty selection stays the same object, so that clearing it twice notifies nobody the second
  // time.
  clearSelection: () => update(({ recordIds }) => (recordIds.size > 0 ? { recordIds: new Set() } : null)),
  openDetail: (openDetailId: string | null) => update(() => ({ openDetailId })),
})

/** Dates are epoch milliseconds. */
export interface PopoverFilters {
  documentDateFrom: number | null
  documentDateTo: number | null
  uploadDateFrom: number | null
  uploadDateTo: number | null
  documentDatePreset: DatePreset
  uploadDatePreset: DatePreset
  tags: readonly string[]
  caseIds: readonly string[]
  types: readonly string[]
}

/**
 * The popover doesn't govern these four fields, so clearing it leaves them as they are.
 */
interface RecordFilters extends PopoverFilters {
  type: string | null
  search: string
  sortBy: string
  sortDir: 'asc' | 'desc'
}

/**
 * The stores share these arrays, so a filter must be replaced and never changed in place.
 */
export const POPOVER_FILTER_DEFAULTS: PopoverFilters = {
  documentDateFrom: null,
  documentDateTo: null,
  uploadDateFrom: null,
  uploadDateTo: null,
  documentDatePreset: 'anytime',
  uploadDatePreset: 'anytime',
  tags: [],
  caseIds: [],
  types: [],
}

export const RECORD_FILTER_DEFAULTS: RecordFilters = {
  ...POPOVER_FILTER_DEFAULTS,
  type: null,
  search: '',
  sortBy: 'date',
  sortDir: 'desc',
}

export const filtersSlice = (update: Update<RecordFilters>) => ({
  ...RECORD_FILTER_DEFAULTS,
  setType: (type: string | null) => update(() => ({ type })),
  setSearch: (search: string) => update(() => ({ search })),
  setSortBy: (sortBy: string) => update(() => ({ sortBy })),
  setSortDir: (sortDir: RecordFilters['sortDir']) => update(() => ({ sortDir })),
  // Merges only the given fields: passing just `tags` leaves the dates and the other filters
  // alone.
  applyPopoverFilters: (fields: Partial<PopoverFilters>) => update(() => fields),
  clearPopoverFilters: () => update(() => POPOVER_FILTER_DEFAULTS),
  // Also resets type, search and sorting, which `clearPopoverFilters` keeps.
  reset: () => update(() => RECORD_FILTER_DEFAULTS),
})

type SyncStatus = 'online' | 'offline' | 'syncing'

export const syncSlice = (update: Update<{ status: SyncStatus; pendingSyncCount: number }>) => ({
  status: 'online' as SyncStatus,
  pendingSyncCount: 0,
  setStatus: (status: SyncStatus) => update(() => ({ status })),
  incrementPending: () => update((state) => ({ pendingSyncCount: state.pendingSyncCount + 1 })),
  // Stops at zero, so that a surplus decrement doesn't swallow the next increment: 0 stays 0, and
  // then becomes 1.
  decrementPending: () => update((state) => ({ pendingSyncCount: Math.max(0, state.pendingSyncCount - 1) })),
})
