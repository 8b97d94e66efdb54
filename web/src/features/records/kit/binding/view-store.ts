/*
 * Joins the slices into one zustand store for one patient. Each slice gets an updater bound to its
 * own name, so its actions can read and change only that part. An action passes a change to the
 * updater, which merges the returned fields into the slice.
 */
import { createStore, type StoreApi } from 'zustand'
import {
  casesSlice,
  collectionSlice,
  detailsSlice,
  filtersSlice,
  recordsSlice,
  selectionSlice,
  syncSlice,
  uploadQueueSlice,
} from './store-slices'

/**
 * The types follow from the slice builders. A new slice needs an entry here and one in the store
 * below.
 */
interface Slices {
  records: ReturnType<typeof recordsSlice>
  cases: ReturnType<typeof casesSlice>
  collection: ReturnType<typeof collectionSlice>
  details: ReturnType<typeof detailsSlice>
  uploadQueue: ReturnType<typeof uploadQueueSlice>
  selection: ReturnType<typeof selectionSlice>
  filters: ReturnType<typeof filtersSlice>
  sync: ReturnType<typeof syncSlice>
}

export interface RecordsViewState extends Slices {
  bid: string
  patientId: string
}

export type RecordsViewStore = StoreApi<RecordsViewState>

/** The state of one patient's records view. Each slice holds its own actions: `getState().records.setAll(…)`. */
export const createRecordsViewStore = (bid: string, patientId: string): RecordsViewStore =>
  createStore<RecordsViewState>((set) => {
    const updater =
      <Name extends keyof Slices>(name: Name) =>
      (change: (slice: Slices[Name]) => object | null) =>
        set((state) => {
          const fields = change(state[name])
          // Returning the same state makes zustand skip its listeners. Otherwise the spread keeps
          // the slice's actions, and the other slices keep their identity.
          return fields ? { [name]: { ...state[name], ...fields } } : state
        })
    return {
      bid,
      patientId,
      records: recordsSlice(updater('records')),
      cases: casesSlice(updater('cases')),
      collection: collectionSlice(updater('collection')),
      details: detailsSlice(updater('details')),
      uploadQueue: uploadQueueSlice(updater('uploadQueue')),
      selection: selectionSlice(updater('selection')),
      filters: filtersSlice(updater('filters')),
      sync: syncSlice(updater('sync')),
    }
  })
