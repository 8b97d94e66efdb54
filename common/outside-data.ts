/** Readers for the services' answers, in which any field may be missing or of another type. */
import { isRecord } from './is-record.ts'

export type OutsideRecord = Record<string, unknown>

export const recordsOf = (list: unknown): OutsideRecord[] =>
  Array.isArray(list) ? list.filter(isRecord) : []

export const recordOf = (value: unknown): OutsideRecord => (isRecord(value) ? value : {})

export const fieldText = (value: unknown): string =>
  typeof value === 'string' || typeof value === 'number' ? String(value) : ''

export function fieldNumber(value: unknown): number | undefined {
  const text = fieldText(value).trim()
  return text && Number.isFinite(Number(text)) ? Number(text) : undefined
}

export const textsOf = (list: unknown): string[] =>
  Array.isArray(list) ? list.map(fieldText).filter(Boolean) : []

type NamedEntry = OutsideRecord & { id: string; name: string }

/** The entries that have an id; the name may be empty. For lists that are written back, where none may get lost. */
export const identifiedEntriesOf = (list: unknown): NamedEntry[] =>
  recordsOf(list)
    .map((entry) => ({ ...entry, id: fieldText(entry['id']), name: fieldText(entry['name']) }))
    .filter(({ id }) => id)

/** The entries that have an id and a name. Undefined when there is no list, which doesn't mean an empty one. */
export const namedEntriesOf = (list: unknown): NamedEntry[] | undefined =>
  Array.isArray(list) ? identifiedEntriesOf(list).filter(({ name }) => name) : undefined
