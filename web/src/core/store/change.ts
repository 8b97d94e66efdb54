import type { AppStore } from './state'

/** Applies a patch to the store. One that changes nothing leaves the state as it was and notifies nobody. */
export type Change = (patch: Partial<AppStore> | ((state: AppStore) => Partial<AppStore>)) => void

/** The record with the patch merged into it, or the record itself when the patch changes nothing. */
export function merged<T extends object>(record: T, patch: Partial<T>): T {
  const keys = Object.keys(patch) as (keyof T)[]
  return keys.every((key) => key in record && Object.is(record[key], patch[key]))
    ? record
    : { ...record, ...patch }
}
