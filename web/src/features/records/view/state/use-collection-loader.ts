import { useEffect, useMemo } from 'react'
import { messageOf } from '@common/error-text.ts'
import type { CollectionGroup, PatientScope } from '../../client'
import { getRecordsClient, onRecordsChanged, useSdk, type RecordsViewStore } from '../../kit'
import { filterKey, toCollectionFilter } from './filters'
import { LOAD_FAILED } from './use-record-loader'

/** Fills the store's collection: the records and care contexts that pass the filter, for the sidebar. */
class CollectionLoader {
  private readonly scope: PatientScope
  private readonly store: RecordsViewStore
  /** Request counters, one per kind. A response to any but the latest request is dropped. */
  private latestLoad = 0
  private latestRegroup = 0

  constructor(scope: PatientScope, store: RecordsViewStore) {
    this.scope = scope
    this.store = store
  }

  /** Loads, and subscribes to the cache and the filter until the returned function is called. */
  start(): () => void {
    void this.load()
    const subscriptions = [
      onRecordsChanged('documents:changed', () => this.regroup()),
      onRecordsChanged('cases:changed', () => this.regroup()),
      this.store.subscribe(({ filters }, before) => {
        if (filters !== before.filters && filterKey(filters) !== filterKey(before.filters))
          void this.regroup()
      }),
    ]
    return () => {
      for (const unsubscribe of subscriptions) unsubscribe()
      this.latestLoad++
      this.latestRegroup++
    }
  }

  async load(): Promise<void> {
    const load = ++this.latestLoad
    const { filters, collection } = this.store.getState()
    const show = (groups: CollectionGroup[], status: 'stale' | 'fresh') => {
      if (load !== this.latestLoad) return
      if (filterKey(filters) === filterKey(this.store.getState().filters)) collection.setGroups(groups)
      else void this.regroup()
      collection.setStatus(status)
    }
    collection.setStatus('loading')
    try {
      // An empty cache says nothing yet.
      const onStale = (groups: CollectionGroup[]) => groups.length > 0 && show(groups, 'stale')
      const filter = toCollectionFilter(filters)
      show(await getRecordsClient().groupCollectionItems({ ...this.scope, filter, onStale }), 'fresh')
    } catch (error) {
      // The records may have loaded even though the care contexts have not.
      if (load === this.latestLoad) await this.regroup()
      if (load === this.latestLoad) collection.setError(messageOf(error, LOAD_FAILED))
    }
  }

  private async regroup(): Promise<void> {
    const regroup = ++this.latestRegroup
    const { filters, collection } = this.store.getState()
    try {
      const filter = toCollectionFilter(filters)
      const groups = await getRecordsClient().groupCollectionItems({ ...this.scope, filter, localOnly: true })
      if (regroup === this.latestRegroup) collection.setGroups(groups)
    } catch {
      // The list stays as it is.
    }
  }
}

export function useCollectionLoader(): Pick<CollectionLoader, 'load'> {
  const { bid, patientId, linkedPatientIds, store } = useSdk()
  const loader = useMemo(
    () => new CollectionLoader({ bid, patientId, linkedPatientIds }, store),
    [bid, patientId, linkedPatientIds, store],
  )
  useEffect(() => loader.start(), [loader])
  return loader
}
