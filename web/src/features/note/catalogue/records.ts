import { isRecord } from '@common/is-record.ts'

/** An entry as the catalogue sent it. Any field may be missing or of another type. */
export type CatalogueRecord = Record<string, unknown>

export const recordsOf = (list: unknown): CatalogueRecord[] =>
  Array.isArray(list) ? list.filter(isRecord) : []

export const recordOf = (value: unknown): CatalogueRecord => (isRecord(value) ? value : {})

export const fieldText = (value: unknown): string =>
  typeof value === 'string' || typeof value === 'number' ? String(value) : ''
